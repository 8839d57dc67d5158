import { computed, shallowRef } from 'vue'
import {
  forgetContractDismissed,
  isContractDismissed,
  rememberContractDismissed,
} from '../../../chat/writing/owner-notes'
import { isWriteIntent } from '../../../chat/writing/write-intent'
import type { GenerationState } from '../../../stories/generation/generation-notice-texts'
import type { ConversationRoom } from '../../conversation/conversation-room'
import { BEFORE_GOING_ON } from '../../story/input-guard'
import type { OneAtATime } from '../../story/one-at-a-time'
import { BEGUN, refused, type StepResult } from '../../story/step-result'
import type { FollowWriting } from '../generation/followed-writing'
import type { WritingScope } from '../writing-scope'
import type { WritingStory } from '../writing-scope'
import { createContractRequests } from './contract-requests'
import { offeredContractCard, offeredReadinessHint, type OfferStanding } from './contract-view'
import { createOfferApproval } from './offer-approval'
import type { WritingOffer } from './offer-calls'
import { createPlainContract } from './plain-contract'
import { createRefusedYes } from './refused-yes'
import { createWritingOffers } from './writing-offers'

const NOT_OFFERED = '契约已有变化，请查看后再确认。'
const PUT_AWAY = '想写的时候，告诉我“开始写”就好。'

interface ContractParts {
  story: WritingStory
  /** One yes at a time, for both ways of writing a story. */
  work: OneAtATime
  isAllowed(): boolean
  isOnlyReading(): boolean
  isGenerated(storyId: string): boolean
  isBeingWritten(storyId: string): boolean
  /** Nobody knows yet whether the story is being written that was ordered on another page. */
  isUnheard(storyId: string): boolean
  /** Writes the story of the plain contract. */
  write(storyId: string): Promise<unknown>
  readInbox(): Promise<unknown>
  follow: FollowWriting
  /** Nothing when this hand-off isn't the one that is followed. */
  standingOf(storyId: string, nativeHandoffId: string): GenerationState | undefined
  onOffered(storyId: string, nativeHandoffId: string): void
  showShortfall(requiredPoints?: number): void
  closeShortfall(): void
}

export type WritingContract = ReturnType<typeof createWritingContract>

/** What a story will be written by, for its teller to say yes to. */
export function createWritingContract(scope: WritingScope, room: ConversationRoom, parts: ContractParts) {
  const { story, work, isAllowed } = parts
  const offers = createWritingOffers(scope, parts)
  const requests = createContractRequests(scope, room, { ...parts, offers })
  const approval = createOfferApproval(scope, {
    ...parts,
    offers,
    showApproval: () => void room.conversation.refreshLatest({ writingActionsOnly: true }).catch(() => undefined),
  })
  const plain = createPlainContract(scope, parts)
  /** The phone's notes can't be watched; their changes can. */
  const noteRevision = shallowRef(0)

  const isNative = computed(() => story.isNativeStory(scope.storyId()))
  /** An offer for another story has nothing to do with the card that is seen. */
  const offer = computed(() => (offers.offer.value?.storyId === scope.storyId() ? offers.offer.value : null))

  function standingOf({ storyId, nativeHandoffId, status }: WritingOffer): OfferStanding {
    const followed = parts.standingOf(storyId, nativeHandoffId)
    if (followed || status !== 'awaiting_approval') return followed ?? 'running'
    return approval.isUnverified.value || parts.isUnheard(storyId) ? 'unverified' : 'offered'
  }
  const standing = computed(() => offer.value && standingOf(offer.value))
  const isWritten = computed(() => parts.isBeingWritten(scope.storyId()) || parts.isGenerated(scope.storyId()))
  /** Somebody has ordered the story without this offer, as on another page. One yes is enough. */
  const isTaken = computed(() => standing.value === 'offered' && isWritten.value && !work.isBusy.value)

  const offeredCard = computed(() => {
    const place = { ownerId: scope.ownerId(), storyId: scope.storyId(), isInTalk: scope.isInTalk }
    if (!standing.value || isTaken.value) return null
    return offeredContractCard(offer.value, story.project.value, place, standing.value)
  })
  /** Also when its teller has put it away. */
  const found = computed(() => {
    if (!isAllowed()) return null
    return isNative.value ? offeredCard.value : plain.card.value
  })
  const isPutAway = computed(
    () =>
      noteRevision.value >= 0 && found.value !== null && isContractDismissed(scope.ownerId(), found.value.fingerprint),
  )
  const card = computed(() => (isPutAway.value ? null : found.value))
  const hint = computed(() => {
    if (!isAllowed() || card.value) return null
    if (found.value) return found.value.confirmDisabled ? null : PUT_AWAY
    if (!isNative.value) return plain.hint.value
    return offeredReadinessHint(story.project.value, offers.notice.value, offer.value !== null)
  })
  const isActive = computed(() => isAllowed() && (isNative.value ? card.value !== null : plain.isOffered.value))

  async function sayYes(): Promise<void> {
    if (!card.value || card.value.confirmDisabled) return
    if (!isNative.value) await parts.write(card.value.storyId)
    else if (offer.value) await approval.approve(offer.value)
  }
  async function giveYes(): Promise<StepResult> {
    if (!card.value || card.value.confirmDisabled) return refused(card.value?.subtitle ?? NOT_OFFERED)
    refusedYes.withdraw()
    // The story is on its way for a while, and nothing else waits for that.
    void sayYes()
    return BEGUN
  }
  const refusedYes = createRefusedYes(scope, {
    card: () => card.value,
    mayAnswer: () => !card.value?.confirmDisabled && !work.isBusy.value && !parts.isOnlyReading(),
    readInbox: parts.readInbox,
    isWritten: () => isWritten.value,
    requestId: () => (isNative.value ? offers.approvalId() : undefined),
    async sayYes(requestId) {
      parts.closeShortfall()
      if (requestId) offers.keepApprovalId(requestId)
      await sayYes()
    },
  })

  function changeNote(change: typeof rememberContractDismissed): void {
    if (!found.value || found.value.confirmDisabled) return
    change(scope.ownerId(), found.value.fingerprint)
    noteRevision.value += 1
  }

  return {
    card,
    hint,
    isActive,
    isBusy: work.isBusy,
    /** A story that is led by the talk has got new assets. */
    ask: requests.ask,
    offer,
    isTaken,
    /** The yes to the offer has arrived. */
    isAgreed: computed(() => standing.value !== null && !['offered', 'unverified'].includes(standing.value)),
    /** What a story may cost; empty while that isn't known. */
    costHint: plain.costHint,
    prepare: offers.prepare,
    reassess: plain.reassess,
    confirm(): void {
      if (work.isBusy.value) return
      // What the talk leads is written from all that was said in it.
      if (isNative.value) void giveYes()
      else void story.guard.request({ key: 'write_story', message: BEFORE_GOING_ON, run: giveYes })
    },
    refusedYes,
    dismiss(): void {
      if (!card.value || work.isBusy.value) return
      refusedYes.withdraw()
      changeNote(rememberContractDismissed)
    },
    /** Somebody who asks for the story gets back the card that was put away. */
    hear(text: string): void {
      if (isWriteIntent(text)) changeNote(forgetContractDismissed)
    },
    begin: plain.quote,
    rest: plain.rest,
    forget: offers.letGo,
  }
}
