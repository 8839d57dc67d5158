/*
 * Turns the refs of a writing room and its conversation into one flat, reactive object for
 * display, and the room's actions into plain handlers. Neither function keeps state of its own: a
 * handler changes the room or the conversation, and the computed values follow from there. The
 * contract card, the notice and the completed story are weighed against each other here, so that
 * the same news isn't shown twice.
 */
import { computed, proxyRefs } from 'vue'
import type { ConversationRoom } from '../conversation/conversation-room'
import type { WritingRoom } from './writing-room'
import type { WritingNoticeView, WritingOperations, WritingView, WritingWindowView } from './writing-view-types'

export function useWritingView(
  { contract, generation, outcome, retry, completed, shortage, isRetryBusy }: WritingRoom,
  { conversation }: ConversationRoom,
): WritingView {
  const { followed, state, float } = generation

  /** Once the chat tells how the writing has ended, a contract that was agreed to has nothing more to say. */
  const card = computed(() => {
    const hasEnded = ['done', 'failed'].includes(outcome.outcome.value?.state ?? '')
    const isOver = outcome.manuscript.value ?? (contract.isAgreed.value && hasEnded)
    // Only a card that can no longer be confirmed gives way. With an agreed contract and the state
    // 'unknown' it stays, unless there is a manuscript.
    return contract.card.value?.confirmDisabled && isOver ? null : contract.card.value
  })
  const notice = computed((): WritingNoticeView | null => {
    const now = outcome.outcome.value
    // The card of a story that has just got its name leads to it, too.
    const isOnCard = completed.story.value?.storyId === now?.storyId && !outcome.manuscript.value
    // With neither an outcome nor a completed story both ids are undefined and count as equal, but
    // null is due then anyway.
    if (!now || isOnCard) return null
    const retryable = now.state === 'failed' && retry.isPossible.value
    const { isBackendTurnPending, turnRecoveryState, creationTask } = conversation
    // A pending reply holds up the retry until its recovery has failed. It makes only a retryable
    // notice busy, so a finished story can still be opened meanwhile.
    const isReplyOpen = isBackendTurnPending.value && turnRecoveryState.value !== 'failed'
    return {
      state: now.state,
      title: outcome.story.value?.title || now.title,
      activity: now.activity,
      retryable,
      hasOutline: creationTask.value?.storyId === now.storyId,
      metadata: outcome.metadata.value,
      canPreview: Boolean(outcome.story.value ?? now.assetId ?? now.creationTaskId),
      busy: outcome.isOpening.value || (retryable && (isRetryBusy.value || isReplyOpen)),
      retryRecoveryState: isBackendTurnPending.value ? turnRecoveryState.value : 'idle',
    }
  })
  const window = computed((): WritingWindowView => ({
    visible: float.isOpen.value,
    phase: float.phase.value,
    flightVisible: float.isFlying.value,
    state: state.value === 'unknown' ? undefined : state.value,
    launchMode: followed.value?.isLaunch === true,
    productMode: followed.value?.creationTaskId !== undefined,
    activityLabel: generation.activityLabel.value,
  }))

  // Reading a property unwraps its ref. Destructuring the result would copy the present values and
  // lose their updates.
  return proxyRefs({
    contract: card,
    contractBusy: contract.isBusy,
    readinessHint: contract.hint,
    completed: completed.story,
    manuscript: outcome.manuscript,
    notice,
    window,
    shortfall: shortage.shortfall,
  })
}

/**
 * Methods passed on by reference lose their object, so they must work without `this`.
 */
export const writingOperations = (
  { contract, generation, outcome, retry, completed, shortage }: WritingRoom,
  { conversation }: ConversationRoom,
): WritingOperations => ({
  confirmContract: contract.confirm,
  dismissContract: contract.dismiss,
  openStory: () => void outcome.open(),
  openOutline: outcome.openOutline,
  retryWriting: () => void retry.retry(),
  confirmReply: () => conversation.retryPendingTurn(),
  completedPresented: completed.acknowledge,
  closeWindow: generation.float.close,
  buyPoints: shortage.purchase,
  closeShortfall: shortage.decline,
})
