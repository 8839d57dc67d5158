import { shallowRef, watch } from 'vue'

/** Where several buttons begin the same kind of work, the one that was tapped shows that it runs. */
export function useTappedButton<Name extends string>(isBusy: () => boolean) {
  const tapped = shallowRef<Name>()
  watch(isBusy, (is) => {
    if (!is) tapped.value = undefined
  })
  return {
    tap: (name: Name): void => void (tapped.value = name),
    isRunning: (name: Name): boolean => isBusy() && tapped.value === name,
  }
}
