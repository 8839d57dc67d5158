import { shallowRef } from 'vue'

export type PageActivity = ReturnType<typeof createPageActivity>

/** Whether the page is in front, and since when: what was begun in an earlier epoch comes too late. */
export function createPageActivity() {
  const active = shallowRef(false)
  const epoch = shallowRef(0)
  let isOnlyReading = false

  function change(isActive: boolean): boolean {
    if (active.value === isActive) return false
    active.value = isActive
    epoch.value += 1
    return true
  }

  return {
    get active(): boolean {
      return active.value
    },
    get epoch(): number {
      return epoch.value
    },
    /** The page came back by itself after a lost connection: it reads anew and begins nothing. */
    get readOnlyReconnect(): boolean {
      return isOnlyReading
    },
    /** False when nothing has changed by it, like `hide`. */
    show(): boolean {
      if (active.value) return false
      isOnlyReading = false
      return change(true)
    },
    hide: (): boolean => change(false),
    unload(): void {
      if (!change(false)) epoch.value += 1
    },
    invalidate: (): void => void (epoch.value += 1),
    setReadOnlyReconnect(value: boolean): void {
      if (active.value) isOnlyReading = value
    },
  }
}
