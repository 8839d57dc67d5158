/** What the tabs of one browser share. */
export interface BrowserTabs {
  read(key: string): string | null
  write(key: string, text: string): void
  remove(key: string): void
  /** Posts records to the other tabs, never to this one. */
  openChannel(name: string, listener: (message: unknown) => void): { post(message: object): void; close(): void }
  /** Runs the action while no other tab runs one under this name, and says whether one had to end first. */
  withLock<T>(name: string, action: (hasWaited: boolean) => Promise<T>): Promise<T>
}

/** Nothing where one of the three is missing. Locks exist on secure pages only. */
export function findBrowserTabs(): BrowserTabs | undefined {
  if (typeof window === 'undefined' || !('BroadcastChannel' in window)) return undefined
  try {
    const { localStorage, navigator } = window
    const { locks } = navigator as { locks?: LockManager }
    if (!locks) return undefined
    return {
      read: (key) => localStorage.getItem(key),
      write: (key, text) => localStorage.setItem(key, text),
      remove: (key) => localStorage.removeItem(key),
      async withLock(name, action) {
        const run = async (lock: Lock | null) => (lock ? { result: await action(false) } : undefined)
        const atOnce = await locks.request(name, { ifAvailable: true }, run)
        return atOnce ? atOnce.result : locks.request(name, () => action(true))
      },
      openChannel(name, listener) {
        const channel = new BroadcastChannel(name)
        channel.onmessage = ({ data }) => listener(data)
        return { post: (message) => channel.postMessage(message), close: () => channel.close() }
      },
    }
  } catch {
    // Storage is switched off in this browser.
    return undefined
  }
}
