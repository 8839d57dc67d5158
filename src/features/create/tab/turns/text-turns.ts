import { computed, shallowRef, watch } from 'vue'
import { showScopedToast } from '@/components/toast/scoped-toast'
import { LOAD_STATE_COPY } from '@/lib/load-state-copy'
import { showToast } from '@/platform/messages'
import { readNetworkType } from '@/platform/network'
import type { SendOptions } from '../../chat/conversation/conversation-types'
import type { TurnStatus } from '../../chat/messages/display-message'
import { useComposerDraftSync } from '../../chat/records/use-composer-draft-sync'
import type { ConversationRoom } from '../conversation/conversation-room'
import type { Visit } from '../visit/visit'
import { createComposerText, type ComposerText } from './composer-text'
import { readDraftContext } from './draft-context'

export const NOT_NOW = '上一轮还在处理，请稍后继续'
const NOT_CONNECTED = '暂时没连上，请稍后重试'

export interface TextTurn {
  readonly text: string
  /** Names the input that the text belongs to. */
  readonly token: number
  isCurrent(): boolean
  /** What else it says than its words. */
  readonly added?: SendOptions
  /** Somebody else has its words now: they leave the composer, if they were written there. */
  letGo(): void
}

/** Takes a text that means something else than a word to the interviewer. Nothing when it isn't meant. */
export type TextTaker = (turn: TextTurn) => Promise<boolean> | undefined

export interface TextTurnOptions {
  composer?: ComposerText
  /** Asked one after the other; what none of them takes is said to the interviewer. */
  takers?: readonly TextTaker[]
  /** Adds what the text answers or belongs to. Null when it can't be sent. */
  prepare?: (turn: TextTurn) => Promise<SendOptions | null>
  /** What was prepared has been sent, or hasn't. */
  onEnd?: (turn: TextTurn, isSent: boolean) => void
  /** Says whether the question that a text answers is on the screen. */
  confirmRendered?: (chatId: string, deliveryId: string) => Promise<boolean>
  /** Other rooms that need the composer to wait. */
  isInputHeld?: () => boolean
  isSendingHeld?: () => boolean
}

export type TextTurns = ReturnType<typeof createTextTurns>

/** A busy row that offers something else only asks what became of its text, which may take minutes. */
const isOnItsWay = ({ kind, busy, action }: Partial<TurnStatus> = {}): boolean =>
  kind === 'sending' || (busy === true && action === 'resend')

/** The way of a typed text from the composer to the conversation. */
export function createTextTurns(visit: Visit, room: ConversationRoom, options: TextTurnOptions = {}) {
  const { conversation } = room
  const { composer = createComposerText(), takers = [] } = options
  /** Numbers the send that is under way. */
  const sending = shallowRef<number | null>(null)
  let lastSend = 0

  const isAwaitingReply = (): boolean =>
    conversation.isAIThinking.value && conversation.turnRecoveryState.value !== 'failed'

  /** Words are taken also while others are on their way, or being answered. Only sending waits then. */
  const inputLocked = computed(() => !visit.userId.value || Boolean(options.isInputHeld?.()))
  /** A text of this talk is on its way, also when it is sent again, or its writer has left and come back since. */
  const isLeaving = (): boolean => conversation.messages.value.some(({ status }) => isOnItsWay(status))
  const isBusy = (): boolean => sending.value !== null || isAwaitingReply() || isLeaving()
  /** The words on the screen are of an earlier visit, and nobody knows yet what has been said since. */
  const isOnlyReadable = (): boolean =>
    !room.isSettled.value && room.rows.value.length > 0 && !conversation.hasLocalInput.value
  const sendLocked = computed(
    () => inputLocked.value || isBusy() || isOnlyReadable() || Boolean(options.isSendingHeld?.()),
  )

  const stopKeepingDrafts = useComposerDraftSync(() => readDraftContext(visit, room), composer)

  async function say(turn: TextTurn): Promise<boolean> {
    // The composer lets go of the text in the moment in which the conversation has written it down, and never before.
    const stopWatching = watch(conversation.sendRevision, turn.letGo, { flush: 'sync' })
    try {
      const added = options.prepare ? await options.prepare(turn) : {}
      const isSent = added !== null && (await hand(turn, added))
      options.onEnd?.(turn, isSent)
      return isSent
    } finally {
      stopWatching()
    }
  }

  async function hand(turn: TextTurn, added: SendOptions): Promise<boolean> {
    const isSent = await conversation.send(turn.text, { ...added, ...turn.added, foregroundToken: turn.token })
    if (isSent) room.keepSnapshot()
    else if (room.error.value && turn.isCurrent()) showToast({ text: '还没连上，请稍后再发一次' })
    return isSent
  }

  /** The words of buttons were never in the composer, and others may stand there. */
  function releaseOf(text: string): () => void {
    let isWritten = composer.draft.value.trim() === text
    return () => {
      if (isWritten) composer.letGo(text)
      isWritten = false
    }
  }

  async function send(written: string, revision = composer.draftRevision.value, added?: SendOptions): Promise<boolean> {
    const text = written.trim()
    const isStale = revision !== composer.draftRevision.value
    if (!visit.activity.active || !text || sendLocked.value || isStale) return false
    const token = conversation.beginInputIntent()
    const isCurrent = (): boolean => visit.activity.active && conversation.isInputIntentCurrent(token)
    const turn: TextTurn = { text, token, isCurrent, added, letGo: releaseOf(text) }
    const own = ++lastSend
    sending.value = own
    const take = async (): Promise<boolean> => {
      for (const taker of takers) {
        const taken = taker(turn)
        if (taken) return taken
      }
      return say(turn)
    }
    try {
      return await conversation.withInputDeadline(token, take, false)
    } finally {
      if (sending.value === own) sending.value = null
    }
  }

  return {
    composer,
    isAwaitingReply,
    inputLocked,
    sendLocked,
    send,
    updateDraft(text: string): void {
      if (!inputLocked.value) composer.replaceDraft(text)
    },
    /** Sends a text again that the server never had. */
    async resend(clientRequestId: string): Promise<void> {
      if (!visit.activity.active) return
      if (sendLocked.value) return void showToast({ text: NOT_NOW })
      const isSameVisit = visit.captureVisit()
      const row = conversation.messages.value.find(({ status }) => status?.requestId === clientRequestId)
      if (await conversation.resendPendingTurn(clientRequestId, options.confirmRendered)) return
      const { status } = conversation.messages.value.find(({ id }) => id === row?.id) ?? {}
      // It can't be sent any more. Beside it stands only a mark, which would tell why at the next tap.
      if (status?.kind === 'not-sent' && !status.action) return showScopedToast(status.label, isSameVisit)
      // Every other reason stands with the text itself.
      if (status?.action !== 'resend' || status.errorCode || !isSameVisit()) return
      const isOffline = (await readNetworkType()) === 'none'
      showScopedToast(isOffline ? LOAD_STATE_COPY.offline.body : NOT_CONNECTED, isSameVisit)
    },
    /** The page turns to something else. What is on its way goes on without it. */
    forgetSends: (): void => void (sending.value = null),
    stopKeepingDrafts,
  }
}
