/** Albums and share sheets may never answer. */
export const NATIVE_ANSWER_MS = 15_000

/** What a failure says, also one of the phone's own modules. */
export function nativeErrorText(error: unknown): string {
  if (error instanceof Error) return error.message
  return typeof error === 'object' && error && 'errMsg' in error ? String(error.errMsg) : String(error)
}
