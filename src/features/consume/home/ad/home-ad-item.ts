/*
 * Runs the feed's side of an ad session. `open` prepares the window and sends `mount`; `event`
 * then acts on the answers: `mounted` shows the window and leads to `activate`, `loaded` ends the
 * load limit, and `exit` leaves the session waiting for `completeExit`. Answers count only if they
 * carry the current session's number, so late ones from an earlier ad are dropped.
 */
import type { Box } from '@/platform/element-box'
import { writeLog } from '@/platform/log'
import { hideNativeWindow, type NativeWindow } from '@/platform/native-windows'
import type { CarrierEvent, HomeAdCommand, MountCommand } from './home-ad-messages'

const LOAD_LIMIT_MS = 10_000

export type ScheduleAction = (action: () => void, delayMs: number) => () => void

export interface HomeAdItemSetup {
  host: () => NativeWindow | null
  prepare: (box: Box) => NativeWindow | null
  send: (command: HomeAdCommand) => void
  /** The viewer has swiped off the ad. The window stays until `completeExit`. */
  exit: (direction: -1 | 1, session: number) => void
  failed: (reason: string) => void
  schedule: ScheduleAction
}

interface AdSession {
  readonly session: number
  readonly hasNext: boolean
  isExiting: boolean
  stopWaiting: () => void
}

/**
 * Counts across all items made by this module, so two of them never share a session number.
 */
let sessionCount = 0

/** Shows one ad at a time in the window over the slot: from its mounting until the viewer has left it. */
export function createHomeAdItem({ host, prepare, send, exit, failed, schedule }: HomeAdItemSetup) {
  let current: AdSession | null = null
  let isDisposed = false

  function open(box: Box, { hasNext, neighbors }: Pick<MountCommand, 'hasNext' | 'neighbors'>): void {
    // The former session ends first, even if the new box then proves unusable.
    release()
    if (isDisposed) return
    const { left, top, width, height } = box
    const isOnScreen = left >= 0 && top >= 0 && width > 0 && height > 0
    if (!isOnScreen || ![left, top, width, height].every(Number.isFinite)) return fail('invalid-rect')
    try {
      if (!prepare(box)) return fail('native-host-missing')
      sessionCount += 1
      const stopWaiting = schedule(() => fail('load-timeout'), LOAD_LIMIT_MS)
      // Set before `send`, because `event` ignores answers while there is no session, and `fail`
      // needs it to stop the timer if sending throws.
      current = { session: sessionCount, hasNext, isExiting: false, stopWaiting }
      send({ type: 'mount', session: sessionCount, left, top, width, height, hasNext, neighbors })
    } catch (error) {
      writeInfo(`mount exception=${describe(error)}`)
      fail('mount-failed')
    }
  }

  function fail(reason: string): void {
    try {
      // The `finally` reports the failure even if hiding the window or sending `release` throws.
      release()
    } finally {
      failed(reason)
    }
  }

  function release(): void {
    const ended = current
    // Cleared before the steps below, so a nested call finds no session and cannot send `release`
    // twice.
    current = null
    ended?.stopWaiting()
    const window = host()
    if (window) hideNativeWindow(window.id)
    if (ended) send({ type: 'release', session: ended.session })
  }

  function show(own: AdSession): void {
    try {
      host()?.show(() => {
        // The window may report that it is shown after this session has ended, and then nothing
        // may be activated.
        if (current === own) send({ type: 'activate', session: own.session })
      })
    } catch {
      fail('show-failed')
    }
  }

  function event({ type, session, direction }: CarrierEvent): void {
    // Once the viewer is leaving, a late error or a second exit must not disturb the way back to
    // the feed.
    if (!current || current.session !== session || current.isExiting) return
    if (type === 'mounted') show(current)
    else if (type === 'loaded') current.stopWaiting()
    else if (type === 'error') fail('native-error')
    else if (type === 'exit' && (direction === -1 || direction === 1)) {
      current.isExiting = true
      current.stopWaiting()
      // With no work behind the ad, a direction of 1 turns into -1, so the viewer goes back to the
      // work before it.
      exit(current.hasNext ? direction : -1, session)
    }
  }

  return {
    open,
    event,
    release,
    /** The feed shows where the viewer has gone. Tells whether this ended the session. */
    completeExit(session: number): boolean {
      if (!current?.isExiting || current.session !== session) return false
      release()
      return true
    },
    dispose(): void {
      release()
      isDisposed = true
    },
  }
}

/** Addresses stay out of the log: they may carry keys. */
function describe(error: unknown): string {
  if (!(error instanceof Error)) return 'native-exception'
  return error.message.replace(/https?:\/\/\S*/gi, '<url>').slice(0, 160)
}

function writeInfo(text: string): void {
  writeLog({ level: 'info', source: 'features/consume/home/ad/home-ad-item', message: `[home-ad-item] ${text}` })
}
