/** Browsers have locks, which tell whether a window is open. Delete `navigator.locks` afterwards. */
export function poseWindowLocks(isOpen: (windowName: string) => boolean): void {
  const request = async (name: string, _options: unknown, take?: (lock: object | null) => unknown): Promise<unknown> =>
    take?.(isOpen(name.replace(/^.*:/, '')) ? null : {})
  Object.defineProperty(navigator, 'locks', { configurable: true, value: { request } })
}
