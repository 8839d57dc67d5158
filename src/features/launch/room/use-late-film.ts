import { ref, watch, type Ref } from 'vue'

const LATE_MS = 5000

export const FILM_IS_LATE = '正片加载较慢，正在重试'

/** Whether a film that is on hasn't been seen for so long that people want to know why. */
export function useLateFilm(isMissing: () => boolean): Readonly<Ref<boolean>> {
  const isLate = ref(false)
  watch(
    isMissing,
    (missing, _before, onCleanup) => {
      isLate.value = false
      if (!missing) return
      const timer = setTimeout(() => (isLate.value = true), LATE_MS)
      onCleanup(() => clearTimeout(timer))
    },
    { immediate: true },
  )
  return isLate
}
