/*
 * Keeps the reactive state of a premiere's danmaku and of the field in which somebody writes one.
 * `attach` follows a premiere and clears the draft if the owner is a new one; `submit` shows the
 * words as pending, sends them and settles the result. The channel holds the flying items and
 * reports them back, and changes reach the state through `publish`. Two values guard against late
 * answers: `owner` decides whether a result may touch the draft, `visit` whether a toast may still
 * appear.
 */
import { shallowRef } from 'vue'
import { isWorthRetrying } from '@/api/api-client-error'
import { showScopedToast } from '@/components/toast/scoped-toast'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { hasConsumerSession } from '@/features/account/session-guard'
import { reopenAfterWelcome } from '@/features/consume/danmaku/composer-after-welcome'
import { createDanmakuClientMessageId } from '@/features/consume/danmaku/danmaku-client-message-id'
import { claimDanmakuLoginIntent, stashDanmakuLoginIntent } from '@/features/consume/danmaku/danmaku-login-intent'
import { getDanmakuPreferenceStore } from '@/features/consume/danmaku/danmaku-preference'
import { withQuery } from '@/lib/query'
import { whileSame } from '@/lib/while-same'
import { createPremiereDanmakuSend, createPremiereDanmakuSession } from './danmaku-channel'
import type { PremiereDanmakuReceipt } from './event-decode'
import type { PremiereDanmakuState } from './live-controller-types'
import type { LiveRole } from './live-session'
import { PREMIERE_SCENE_PAGES } from './scenes'
import { createUnansweredIds } from './unanswered-ids'

const RETURN_PAGES: Readonly<Record<LiveRole, string>> = {
  viewer: '/pages/launch/conference-room',
  creator: PREMIERE_SCENE_PAGES['live-creator'],
}
/**
 * Stashing and claiming a draft must use the same key, or the words are not found after the
 * sign-in.
 */
const scopeKeyOf = (premiereId: string): string => `premiere:${premiereId}`

type EventSource = Parameters<ReturnType<typeof createPremiereDanmakuSession>['attach']>[0]

/**
 * The danmaku of a premiere, and what somebody writes. Their words stay until they are sent, also when the field was closed.
 */
export function createPremiereDanmaku(role: LiveRole) {
  const preference = getDanmakuPreferenceStore()
  // Until the preference has been loaded nothing counts as visible, even if `enabled` is already
  // true.
  const isVisible = (): boolean => preference.getSnapshot().enabled && preference.getSnapshot().hydrated
  const send = createPremiereDanmakuSend()
  const state = shallowRef<PremiereDanmakuState>({
    available: false,
    enabled: true,
    hydrated: true,
    composerOpen: false,
    draft: '',
    sending: false,
    clockAdvancing: false,
    items: [],
  })
  /** Followed just now; empty for none. */
  let premiereId = ''
  /** The person and the premiere that the draft belongs to. */
  let owner = ''
  // Moves on with every attach and detach, so a running send can tell that its visit is over.
  let visit = 0
  let isInteractive = false
  const unanswered = createUnansweredIds()

  const channel = createPremiereDanmakuSession({
    isVisible,
    onActiveChange: (items) => publish({ items }),
  })

  function publish(change: Partial<PremiereDanmakuState> = {}): void {
    const { enabled, hydrated } = preference.getSnapshot()
    // A `shallowRef` notices only a new object, so the state is replaced as a whole. The last
    // three come after `change` and can't be overridden by it.
    state.value = { ...state.value, ...change, available: premiereId !== '', enabled, hydrated }
  }

  function attach(source: EventSource, id: string): void {
    premiereId = id
    visit += 1
    // Signed out, the missing user id becomes null: `[null,"p1"]` differs from the key of anybody
    // signed in.
    const nextOwner = JSON.stringify([getConsumerLoginIdentity()?.userId, id])
    if (nextOwner !== owner) {
      owner = nextOwner
      unanswered.forget()
      // `sending` is reset here because the answer to the former owner's send no longer reaches
      // `settle`.
      publish({ draft: '', sending: false, composerOpen: false })
    }
    channel.attach(source, id)
    void preference.hydrate()
    publish()
    restoreDraft()
  }

  function detach(): void {
    premiereId = ''
    // Draft and `sending` stay as they are: the same owner may come back while the request is
    // still running.
    visit += 1
    channel.detach()
    publish({ composerOpen: false, clockAdvancing: false })
  }

  /** Who signed in to send their words finds them in the open field, once there is a film to write over. */
  function restoreDraft(): void {
    // Asked before the claim, so a stash is left alone until the field can really open.
    if (!premiereId || !isInteractive || !hasConsumerSession()) return
    const intent = claimDanmakuLoginIntent(scopeKeyOf(premiereId))
    if (intent) publish({ composerOpen: true, draft: intent.draft })
  }

  function setInteractive(value: boolean): void {
    isInteractive = value
    if (value) return restoreDraft()
    channel.clearActive()
    publish({ composerOpen: false })
  }

  /** With `keepsTypedDraft` the content was picked, and the typed words wait for their own turn. */
  async function submit(content: string, keepsTypedDraft = false): Promise<void> {
    // One send at a time: a second call during a running one does nothing.
    if (!premiereId || state.value.sending) return
    // Half-written words are worth more than a picked phrase, so they are stashed first; the
    // phrase is taken only if the draft is empty.
    if (!hasConsumerSession()) return askToSignIn((keepsTypedDraft && state.value.draft) || content)
    // Gives the kept id if the same words failed before, otherwise a new one.
    const clientMessageId = unanswered.take(content, createDanmakuClientMessageId)
    // Both must be taken before the await, since `attach` and `detach` can run during it.
    const isSameOwner = whileSame(() => owner)
    const isSameVisit = whileSame(() => visit)
    publish({ sending: true, ...(!keepsTypedDraft && { draft: content }) })
    channel.addOwnPending(clientMessageId, content)
    const receipt = await send({ premiereId, clientMessageId, content }).catch((error: unknown) => {
      // After a change of owner `forget` has emptied the ids, and a late failure must not add one
      // again.
      if (isSameOwner() && isWorthRetrying(error)) unanswered.keep(content, clientMessageId)
      return null
    })
    // Back from an absence, the same owner gets the draft settled but no toast, as the visit is
    // another.
    if (isSameOwner()) settle(clientMessageId, receipt, keepsTypedDraft)
    if (isSameVisit()) showScopedToast(receipt ? '弹幕已发送' : '弹幕发送失败', isSameVisit)
  }

  function settle(clientMessageId: string, receipt: PremiereDanmakuReceipt | null, keepsTypedDraft: boolean): void {
    channel.settleOwnSend(clientMessageId, receipt)
    // After a failure the draft and the field stay as they are, ready for another try.
    if (!receipt) return publish({ sending: false })
    publish({ sending: false, composerOpen: false, ...(!keepsTypedDraft && { draft: '' }) })
  }

  function askToSignIn(draft: string): Promise<void> {
    const returnRoute = withQuery(RETURN_PAGES[role], { premiereId, role })
    return stashDanmakuLoginIntent({ scopeKey: scopeKeyOf(premiereId), draft, returnRoute })
  }

  const compose = (): void => {
    if (premiereId && preference.getSnapshot().enabled) publish({ composerOpen: true })
  }
  const closeComposer = (): void => publish({ composerOpen: false })

  const removers = [
    preference.subscribe(() => {
      // Those in flight are dropped, so switching danmaku on again doesn't bring them back.
      if (!isVisible()) channel.clearActive()
      publish()
    }),
    reopenAfterWelcome({
      isOpen: () => state.value.composerOpen,
      isPageShown: () => premiereId !== '',
      open: compose,
      close: closeComposer,
    }),
  ]

  return {
    state,
    attach,
    detach,
    /** Danmaku fly, and can be written, only over a clip. */
    setInteractive,
    /** What was said about the clip before doesn't fly over this one. */
    beginClip: channel.beginClip,
    setClockAdvancing(clockAdvancing: boolean): void {
      // Repeated calls with the same value wake no watcher.
      if (clockAdvancing !== state.value.clockAdvancing) publish({ clockAdvancing })
    },
    submit,
    enable: () => void (premiereId && preference.setEnabled(true)),
    disable(): void {
      preference.setEnabled(false)
      closeComposer()
    },
    compose,
    closeComposer,
    // A successful send empties the draft, so words typed meanwhile would be lost.
    updateDraft: (draft: string) => void (state.value.sending || publish({ draft })),
    expired: channel.removeActive,
    dispose(): void {
      // Detaching first ends the visit, so a send still running shows no toast.
      detach()
      removers.forEach((remove) => remove())
    },
  }
}
