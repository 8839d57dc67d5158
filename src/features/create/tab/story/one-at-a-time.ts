import { computed, shallowRef } from 'vue'

export type OneAtATime = ReturnType<typeof createOneAtATime>

/** Lets one thing run at a time. What has gone stale no longer keeps others waiting. */
export function createOneAtATime() {
  const running = shallowRef<{ isCurrent(): boolean } | null>(null)
  return {
    isBusy: computed(() => running.value !== null),
    /** Gives the call that ends it. */
    begin(isCurrent: () => boolean = () => true): () => void {
      const own = { isCurrent }
      running.value = own
      return () => {
        if (running.value === own) running.value = null
      }
    },
    releaseStale(): void {
      if (running.value && !running.value.isCurrent()) running.value = null
    },
  }
}
