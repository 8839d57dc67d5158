import { afterAll, beforeAll, beforeEach, vi } from 'vitest'
import { copies, losses } from '@/api/own-changes'
import './patience'

// Posed servers know at once of every change, and are never still at work when their answer was lost.
beforeAll(() => {
  copies.lagMs = 0
  losses.atWorkMs = 0
})

// What a file still loads at its end is broken off, and then missing for all that the same worker runs later.
afterAll(() => vi.dynamicImportSettled())

// The files that a worker runs share one window and one set of modules. Each finds them as if the app had just been
// installed, also if the file before it has left something open. The local service's tests have no window.
if (typeof window !== 'undefined') {
  const { enableAutoUnmount } = await import('@vue/test-utils')
  const { getConsumerSession } = await import('@/api/consumer-auth')
  const { getAccountState } = await import('@/features/account/account-state')
  const { takePendingDeepLink } = await import('@/features/account/pending-deep-link')
  const { createSmsCooldowns, smsWaits } = await import('@/features/account/sms-cooldowns')
  const { restoreLoginIdentity } = await import('@/features/account/session-guard')
  const { createMinorModeState, minorMode } = await import('@/features/minor-mode/minor-mode-state')
  const { archiveWork } = await import('@/features/create/chat/voice/archive/archive-work')
  const { forgetRecordsInMemory } = await import('@/features/create/chat/record-store/namespaced-store')
  const { messages } = await import('@/platform/messages/message-state')
  const { forgetServerTime } = await import('@/platform/clock')
  const { emitAppVisibility, isAppVisible } = await import('@/platform/app-visibility')
  const { setPermissionForeground } = await import('@/platform/permissions')
  const { tellFirstPicture } = await import('@/platform/first-picture')
  const shared = globalThis as { unmountAll?: () => void }
  if (!shared.unmountAll) enableAutoUnmount((unmountAll) => (shared.unmountAll = unmountAll))
  let stopRestoring: () => void
  // A page host listens as long as its window lives. It would tell the pages of the next file to appear.
  const { addEventListener } = document
  const lookouts: EventListenerOrEventListenerObject[] = []
  document.addEventListener = (...given: Parameters<typeof addEventListener>) => {
    if (given[0] === 'visibilitychange') lookouts.push(given[1])
    addEventListener.apply(document, given)
  }
  // What a file still waits for at its end would go on in the next one, and set timers of that one's posed clock.
  const { setTimeout, setInterval } = globalThis
  const timers: NodeJS.Timeout[] = []
  const noted =
    (begin: (...given: never[]) => unknown) =>
    (...given: never[]) => {
      const timer = begin(...given) as NodeJS.Timeout
      timers.push(timer)
      return timer
    }
  Object.assign(globalThis, { setTimeout: noted(setTimeout), setInterval: noted(setInterval) })
  // Nothing moves in this window.
  document.getAnimations = () => []

  beforeEach(() => {
    // A posed time counts from the start of a posed clock.
    forgetServerTime()
    // The next failure would wait until this one was read.
    messages.hideToast()
  })

  beforeAll(() => {
    getConsumerSession().clearSession({ notify: false })
    getAccountState().logout()
    // Some stores sign in again the person whom the session still names, from their first use on. Here it is always so, whether a
    // file before has used them or not.
    stopRestoring = getAccountState().subscribe(restoreLoginIdentity)
    Object.assign(minorMode.state, createMinorModeState().state)
    // Codes that were asked for at a posed time would hold up others for days.
    smsWaits.byPhone = createSmsCooldowns()
    takePendingDeepLink()
    tellFirstPicture()
    setPermissionForeground(true)
    if (!isAppVisible()) emitAppVisibility('visible')
    window.localStorage.clear()
    window.sessionStorage.clear()
    // Else the chat of the file before is looked for, which this file's back end has never had.
    forgetRecordsInMemory()
    // A run that was to start by a posed clock never does, and holds up the next.
    Object.assign(archiveWork, { nextRun: undefined, startingRun: undefined, transfers: new Map(), passes: new Map() })
  })

  afterAll(() => {
    stopRestoring()
    for (const lookout of lookouts) document.removeEventListener('visibilitychange', lookout)
    document.addEventListener = addEventListener
    vi.useRealTimers()
    Object.assign(globalThis, { setTimeout, setInterval })
    for (const timer of timers) clearTimeout(timer)
    // Else the next file's modules are still loaded as for a browser, for instance.
    vi.unstubAllGlobals()
    // Vue complains of those that a test has closed itself.
    const warn = vi.spyOn(console, 'warn').mockReturnValue()
    shared.unmountAll?.()
    warn.mockRestore()
    delete window.tavloShell
    document.body.replaceChildren()
  })
}
