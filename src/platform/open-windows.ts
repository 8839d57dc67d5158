// Each window of a browser holds a lock under its name. The browser releases it with the window, however that has ended.

const keyOf = (name: string): string => `lumo.window:${name}`
const held = new Set<string>()

/** Locks exist on secure pages only, and not in all browsers. */
const findLocks = (): LockManager | undefined => (globalThis.navigator as { locks?: LockManager } | undefined)?.locks

/** From now on others can tell that this window is open. A duplicated tab has the same name, and waits until it is alone. */
export function holdWindowName(name: string): void {
  const locks = findLocks()
  if (!locks || held.has(name)) return
  held.add(name)
  locks.request(keyOf(name), () => new Promise(() => undefined)).catch(() => undefined)
}

/** Runs the action if the window with this name is closed, and nobody else is taking something over from it. */
export async function whenWindowIsClosed(name: string, action: () => void): Promise<void> {
  await findLocks()
    ?.request(keyOf(name), { ifAvailable: true }, (lock) => void (lock && action()))
    .catch(() => undefined)
}
