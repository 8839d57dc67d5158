/** Kept over retries, so that the server counts a flower once. */
export function createLiveCommandClientId(premiereId: string, kind: string): string {
  const tail = Math.random().toString(36).slice(2, 10)
  return `premiere-live:${premiereId}:${kind}:${Date.now()}:${tail}`
}
