const SHORTEST_MS = 5000
const LONGEST_MS = 60_000

interface StatusPollOptions {
  /** The tab is in front, and something of it that is on the screen may move on. */
  isWanted(): boolean
  /** Looks once. "busy": the tab is being read anyway. */
  look(): Promise<'done' | 'failed' | 'busy'>
}

/** Looks again and again, and less often while that fails. */
export function createStatusPoll({ isWanted, look }: StatusPollOptions) {
  let delayMs = SHORTEST_MS
  let timer: ReturnType<typeof setTimeout> | undefined
  let round = 0

  function stop(): void {
    round += 1
    clearTimeout(timer)
  }

  function start(): void {
    stop()
    if (isWanted()) timer = setTimeout(() => void run(round), delayMs)
  }

  async function run(own: number): Promise<void> {
    const outcome = await look()
    if (own !== round) return
    if (outcome !== 'busy') delayMs = outcome === 'done' ? SHORTEST_MS : Math.min(LONGEST_MS, delayMs * 2)
    start()
  }

  return {
    start,
    stop,
    restart(): void {
      delayMs = SHORTEST_MS
      start()
    },
  }
}
