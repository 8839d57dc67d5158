/**
 * Decides once per turn, after all who listen, and again after as many milliseconds as the decision says. Within a listener
 * a decision would come too early: it could end a film that an older command then starts again.
 */
export function createDecisionLoop(decide: () => number | null) {
  let isAsked = false
  let timer: ReturnType<typeof setTimeout> | undefined

  function run(): void {
    isAsked = false
    clearTimeout(timer)
    const waitMs = decide()
    if (waitMs !== null) timer = setTimeout(run, waitMs)
  }

  return {
    ask(): void {
      if (isAsked) return
      isAsked = true
      queueMicrotask(() => isAsked && run())
    },
    stop(): void {
      isAsked = false
      clearTimeout(timer)
    },
  }
}
