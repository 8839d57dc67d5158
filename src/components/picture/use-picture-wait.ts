import { computed, onScopeDispose, shallowReactive, watch } from 'vue'

/** Waits for the pictures that a card shows together. One that hasn't answered in time counts as broken. */
export function usePictureWait(sources: () => readonly string[], limitMs = 10_000) {
  const answers = shallowReactive(new Map<string, 'loaded' | 'failed'>())
  const missing = computed(() => sources().filter((source) => source && !answers.has(source)))
  let timer: ReturnType<typeof setTimeout> | undefined

  watch(
    () => missing.value.join('\n'),
    (isWaited) => {
      clearTimeout(timer)
      if (!isWaited) return
      timer = setTimeout(() => missing.value.forEach((source) => answers.set(source, 'failed')), limitMs)
    },
    { immediate: true },
  )
  onScopeDispose(() => clearTimeout(timer))

  return {
    isWaiting: computed(() => missing.value.length > 0),
    hasFailed: (source: string): boolean => answers.get(source) === 'failed',
    load: (source: string): void => void answers.set(source, 'loaded'),
    fail: (source: string): void => void answers.set(source, 'failed'),
    /** Those that failed are tried anew. */
    retry(): void {
      for (const [source, answer] of answers) if (answer === 'failed') answers.delete(source)
    },
  }
}
