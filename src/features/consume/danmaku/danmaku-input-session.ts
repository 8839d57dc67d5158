/*
 * Drives the native text field for one owner and passes its actions to a listener. Opening
 * registers the callback once and gives the field a new session number; updating and closing act
 * on that number and do nothing without one. The number also sorts out late actions of an earlier
 * opening. Calls into the native module run through `attempt`, so an error ends in `onFailure` and
 * not at the caller.
 */
import type { DanmakuInputAction, DanmakuInputModule } from '@/platform/danmaku-input'
import { readFontScalePreference } from '@/platform/font-scale'

interface InputState {
  readonly draft: string
  readonly enabled: boolean
  readonly sending: boolean
}

interface SessionListener {
  onAction(action: DanmakuInputAction, text: string): void
  /** The text field can't be used any more. */
  onFailure(): void
}

/** Keeps the phone's own text field open for one screen, at most once at a time. */
export function createDanmakuInputSession(input: DanmakuInputModule, owner: string, listener: SessionListener) {
  let isPrepared = false
  // Only grows, so no two openings share a session number.
  let count = 0
  let session: string | undefined

  function attempt(call: () => void): void {
    try {
      call()
    } catch {
      listener.onFailure()
    }
  }

  // The flag is set after the native call, so if that throws, the next opening tries to register
  // again.
  function prepare(): void {
    if (isPrepared) return
    input.prepareDanmakuInput(owner, (from, action, text = '') => {
      // What an earlier opening still has to say is old.
      if (session !== undefined && from === session) listener.onAction(action, text)
    })
    isPrepared = true
  }

  return {
    isOpen: () => session !== undefined,
    open: ({ draft, enabled, sending }: InputState): void =>
      attempt(() => {
        prepare()
        count += 1
        // Set before the field is shown, so an action reported during that call already finds its
        // session.
        session = String(count)
        input.showDanmakuInput(owner, session, draft, enabled, sending, readFontScalePreference().multiplier)
      }),
    update: ({ enabled, sending }: InputState): void =>
      attempt(() => {
        if (session === undefined) return
        input.updateDanmakuInput(owner, session, enabled, sending, readFontScalePreference().multiplier)
      }),
    close: (isImmediate: boolean): void =>
      attempt(() => {
        // The session is cleared before the field is hidden. Actions that arrive while it closes
        // are ignored, and `isOpen` is false even if the native call throws.
        const closed = session
        session = undefined
        if (closed !== undefined) input.hideDanmakuInput(owner, closed, isImmediate)
      }),
    release: (): void =>
      attempt(() => {
        session = undefined
        if (isPrepared) input.releaseDanmakuInput(owner)
      }),
  }
}
