/*
 * Decides whether a text ends or arranges the interview, carries that out, and shows how far it
 * has come. The handoff is the main way; where the server doesn't support it, a structured
 * interview falls back to the export in `finish`. The state of the handoff feeds the history, the
 * waiting label, the view and the meaning of the next text. A text goes to `taker` first, and only
 * one that it leaves alone is an ordinary turn, for which `invitationFor` may add the architect's
 * invitation.
 */
import { computed, shallowRef, watch } from 'vue'
import { showScopedToast } from '@/components/toast/scoped-toast'
import { classifyInterviewFinishReply } from '../../chat/interview/classify-finish-reply'
import { isM1FinishText } from '../../chat/interview/finish-phrases'
import { mergeHandoffHistory, type M2Command, type M2Handoff } from '../../chat/interview/m2-handoff'
import { useM1FinishIntent } from '../../chat/interview/use-m1-finish-intent'
import { useM2Handoff, type HandoffContext } from '../../chat/interview/use-m2-handoff'
import { isStructuredInterviewVersion } from '../../chat/history/interview-version'
import type { ChatDisplayMessage } from '../../chat/messages/display-message'
import type { ConversationRoom } from '../conversation/conversation-room'
import type { ComposerText } from '../turns/composer-text'
import type { TextTurn } from '../turns/text-turns'
import type { Visit } from '../visit/visit'
import { createInvitation } from './architect-invitation'
import { createInterviewAnswers } from './interview-answers'
import { describeExport, describeHandoff, handoffLabel, type InterviewEndAction } from './interview-end-view'
import { followOrganizing } from './organizing'
import { isStructuredInterview } from './structured-interview'

/**
 * The handoff is followed through all three presets, not just the interview, since its state is
 * still needed when the curator works and when the architect is invited.
 */
const LED_PRESETS = ['story-interview', 'story-curator', 'novel-architect']

interface EndParts {
  composer: ComposerText
  /** Somebody speaks, or is being answered. */
  isTalking(): boolean
}

interface History {
  chatId: string | null
  entries: NonNullable<M2Handoff['history']>
}

const NOTHING: History['entries'] = []

export type InterviewEnd = ReturnType<typeof createInterviewEnd>

/** The end of an interview: from the wish to finish it until what was told is arranged to a story. */
export function createInterviewEnd(visit: Visit, room: ConversationRoom, { composer, isTalking }: EndParts) {
  const { conversation } = room
  const { messages, currentChatId, activePreset, m1Export } = conversation

  // Null means that there is nothing to follow: another kind of chat, no owner or chat yet, or a
  // page that is covered. The refs are read on each call, so a change of chat or visibility
  // changes the context too.
  function readContext(): HandoffContext | null {
    const ownerId = conversation.principalUserId.value
    const chatId = currentChatId.value
    const isLed =
      isStructuredInterviewVersion(conversation.interviewPresetVersion.value) &&
      LED_PRESETS.includes(activePreset.value)
    if (!isLed || !ownerId || !chatId || !visit.activity.active) return null
    return { ownerId, chatId, m2Available: conversation.m2Available.value ?? undefined }
  }

  const handoff = useM2Handoff(readContext)
  // Becomes true only once the handoff has turned out to be unsupported, so the two ways don't
  // both work on one interview.
  const isExported = computed(() => isStructuredInterview(conversation) && handoff.unsupported.value)
  const finish = useM1FinishIntent(() => (isExported.value ? readContext() : null), conversation.rememberM1Export)
  const organizing = followOrganizing(room, handoff)
  const label = computed(() => handoffLabel(handoff, organizing.isSilent.value))

  /** Stays while the page is covered, although the handoff forgets everything then. */
  const told = shallowRef<History>({ chatId: null, entries: NOTHING })
  // A null state leaves `told` alone, which is what keeps the history while the page is covered.
  // It runs in sync, so the entries are stored under the chat that is open at the moment the state
  // changes.
  watch(
    handoff.state,
    (state) => {
      const next = { chatId: currentChatId.value, entries: state?.history ?? NOTHING }
      // The comparison by content keeps the old object when a poll brings the same history again;
      // otherwise each read would wake the watchers of `history` and rebuild the rows.
      if (state && JSON.stringify(next) !== JSON.stringify(told.value)) told.value = next
    },
    { flush: 'sync' },
  )
  // Entries of another chat are never shown, even before the new chat's handoff is read. The
  // shared `NOTHING` also keeps the value identical from one empty chat to the next.
  const history = computed(() => (told.value.chatId === currentChatId.value ? told.value.entries : NOTHING))
  const withHistory = (rows: readonly ChatDisplayMessage[]): readonly ChatDisplayMessage[] =>
    history.value.length > 0 ? mergeHandoffHistory(rows, history.value) : rows

  /** Stands where the next reply will be. */
  const thinkingRow = computed(() => ({
    id: `m2-processing-${currentChatId.value ?? ''}`,
    role: 'assistant' as const,
    content: '',
    showThinking: true,
    timestamp: (withHistory(messages.value).at(-1)?.timestamp ?? 0) + 1,
  }))

  // Highest `seq` among the user's rows; a row without one counts as 0. User 3, assistant 4, user
  // 5 gives 5, and a chat without user rows gives 0. The view compares it with the cutoff of the
  // export to see whether something was told after it.
  const lastToldSeq = computed(() =>
    messages.value.reduce((last, { role, seq = 0 }) => (role === 'user' ? Math.max(last, seq) : last), 0),
  )
  // Only a rise matters. A fall, as when a chat with fewer rows is opened, tells nothing new about
  // the export.
  watch(lastToldSeq, (seq, before) => {
    if (isExported.value && seq > before) void finish.refresh()
  })
  // The string stands for the last row and for whether a reply is being made, so replaced arrays
  // with the same end don't cause a read.
  watch(
    () => JSON.stringify([messages.value.at(-1)?.id, messages.value.at(-1)?.seq, conversation.isAIThinking.value]),
    () => {
      // Waits for the reply to be over, as a turn may have moved the interview on. Without a state
      // there is nothing to bring up to date.
      if (handoff.state.value && !conversation.isAIThinking.value) void handoff.refresh(false)
    },
  )

  const answers = createInterviewAnswers(visit, {
    composer,
    history: () => history.value,
    rows: () => withHistory(room.rows.value),
  })

  // While a confirmation is pending the command may still succeed, so the toast is kept for one
  // that has plainly not been done. The visit is captured before the call, because afterwards it
  // could be another one.
  async function act(command: M2Command): Promise<boolean> {
    const isSameVisit = visit.captureVisit()
    const isDone = await handoff.act(command)
    if (!isDone && !handoff.confirmationPending.value) {
      showScopedToast('操作没有完成，请确认当前进度后重试', isSameVisit)
    }
    return isDone
  }

  // False leaves the text in the composer, as `answers.take` lets go of it only on success.
  async function startExport(turn: TextTurn): Promise<boolean> {
    if (!conversation.isBackendTurnPending.value) return finish.start()
    showScopedToast('上一轮还在处理，请稍后继续', turn.isCurrent)
    return false
  }

  // The order matters: whether the curator is silent, and whether there is a project, is judged by
  // the state just read. Only then are their words worth fetching.
  async function refresh(): Promise<void> {
    await handoff.refresh()
    if (organizing.isSilent.value && handoff.state.value?.projectId) await conversation.refreshLatest()
  }

  // Null when there is nothing to say or press, so that no empty block is shown.
  const view = computed(() => {
    // Only the interview itself says that its end can't be read.
    if (!handoff.state.value && !isStructuredInterview(conversation)) return null
    const found = isExported.value
      ? describeExport(finish, m1Export.value, lastToldSeq.value)
      : describeHandoff({ handoff, isLong: organizing.isSilentForLong.value, isTalking: isTalking() })
    return found.line || found.note || found.actions.length > 0 ? found : null
  })

  return {
    label,
    view,
    /** Nothing can be said while the server works on what was told. */
    isHolding: (): boolean => label.value !== '',
    /** The server hasn't said yet how far the interview is, and so what a text will mean. One can write meanwhile. */
    isBeingRead: (): boolean => handoff.checking.value && !handoff.state.value && !handoff.readFailed.value,
    /** What the text answers, if it is no word to the interviewer. */
    taker(turn: TextTurn): Promise<boolean> | undefined {
      // The handoff is asked before the export, and a turn with something `added` can't be a
      // command. With neither match the result is undefined, not a promise of false, and that
      // tells the caller to send the text as a normal turn.
      const { value: state } = handoff.state
      const latestId = withHistory(messages.value).at(-1)?.id
      const command = state && !turn.added ? classifyInterviewFinishReply(turn.text, state, latestId) : undefined
      if (command) return answers.take(turn, () => act(command))
      const isWish = isExported.value && currentChatId.value !== null && isM1FinishText(turn.text)
      return isWish ? answers.take(turn, () => startExport(turn)) : undefined
    },
    invitationFor: createInvitation(conversation, handoff, composer),
    // The thinking row comes last, and only while `label` has words. A row that already thinks
    // without content stands for it, so two never appear together.
    addRows(rows: readonly ChatDisplayMessage[]): readonly ChatDisplayMessage[] {
      const merged = withHistory(rows)
      const isThinking = merged.some(({ showThinking, content }) => showThinking && !content.trim())
      return label.value && !isThinking ? [...merged, thinkingRow.value] : merged
    },
    // The state is read again at the press. A retry whose state is no longer `failed` does
    // nothing, and `authorizationId` is left out when there is none.
    run(kind: InterviewEndAction['kind']): void {
      const { status, authorizationId } = handoff.state.value ?? {}
      if (kind === 'refresh') void refresh()
      else if (kind === 'check') void finish.check()
      else if (status === 'failed') void act({ action: 'retry', ...(authorizationId && { authorizationId }) })
    },
  }
}
