import { onMounted, onScopeDispose } from 'vue'

/** Tells once that the credits are over: when their time is up, or when the roll has come to its end. */
export function useRollEnd(isReal: boolean, remainingMs: number, onEnd: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  let isOver = !isReal

  function complete(): void {
    if (isOver) return
    isOver = true
    clearTimeout(timer)
    onEnd()
  }

  onMounted(() => {
    if (isReal) timer = setTimeout(complete, remainingMs)
  })
  onScopeDispose(() => {
    isOver = true
    clearTimeout(timer)
  })
  return complete
}
