/**
 * Lets callers wait for the end of the app's start or for a page to be ready. Every wait is a
 * condition in one shared list, which finish() and pageReady() look through again after they have
 * changed the state. The start only moves forward, and before begin() it holds nobody up. A
 * condition that is already met gives a resolved promise and never enters the list.
 */
export interface StartupGate {
  /** The launch bootstrap runs from here on. Only the first call counts. */
  begin(): void
  finish(): void
  isPending(): boolean
  whenFinished(): Promise<void>
  pageReady(route: string, page: object): void
  pageUnloaded(route: string, page: object): void
  whenFirstPageReady(): Promise<void>
  whenPageReady(route: string): Promise<void>
}

/** Tells whether the app is still starting and which pages are ready, for those who have to wait for either. */
export function createStartupGate(): StartupGate {
  let phase: 'idle' | 'pending' | 'finished' = 'idle'
  // Stays true when pages unload, unlike the map below: it tells that some page has been ready
  // once.
  let hasReadyPage = false
  const readyPages = new Map<string, object>()
  let waiters: { isMet: () => boolean; resolve: () => void }[] = []

  function when(isMet: () => boolean): Promise<void> {
    if (isMet()) return Promise.resolve()
    return new Promise((resolve) => waiters.push({ isMet, resolve }))
  }

  function releaseWaiters(): void {
    // Each condition is asked once, and the met waiters leave the list before they are resolved.
    // What follows their promises runs later, so a page may have gone again by then.
    const met = waiters.filter((waiter) => waiter.isMet())
    waiters = waiters.filter((waiter) => !met.includes(waiter))
    for (const waiter of met) waiter.resolve()
  }

  return {
    begin() {
      if (phase === 'idle') phase = 'pending'
    },
    finish() {
      phase = 'finished'
      releaseWaiters()
    },
    isPending: () => phase === 'pending',
    whenFinished: () => when(() => phase !== 'pending'),
    pageReady(route, page) {
      if (!route) return
      hasReadyPage = true
      readyPages.set(route, page)
      releaseWaiters()
    },
    pageUnloaded(route, page) {
      // A second page of the same route may have taken the place already. The older one's
      // unloading must not remove it.
      if (readyPages.get(route) === page) readyPages.delete(route)
    },
    whenFirstPageReady: () => when(() => hasReadyPage),
    whenPageReady: (route) => when(() => readyPages.has(route)),
  }
}

const startupGate = createStartupGate()

export function getStartupGate(): StartupGate {
  return startupGate
}
