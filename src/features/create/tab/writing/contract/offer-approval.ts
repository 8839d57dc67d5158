import { computed, shallowRef, watch } from 'vue'
import { showToast } from '@/platform/messages'
import { fetchNativeHandoff } from '../../../chat/support/writing-contract-calls'
import { decodeAttempt } from '../../../chat/writing/generation-attempt'
import type { OneAtATime } from '../../story/one-at-a-time'
import { usePolling } from '../../story/use-polling'
import type { FollowWriting } from '../generation/followed-writing'
import { startedTaskOf } from '../generation/started-task'
import type { WritingScope } from '../writing-scope'
import { approveOffer, type WritingOffer } from './offer-calls'
import type { WritingOffers } from './writing-offers'

const CHECK_PAUSE_MS = 10_000
const CHECK_TIMEOUT_MS = 120_000
const NOT_KNOWN = '批准结果暂时无法核实，请先核对原请求或“我的故事”，不要重复确认'
const STILL_OPEN = '已核对，这份契约仍待确认'
const REFUSED = '暂时无法开始写作，请稍后重试'

interface ApprovalParts {
  offers: WritingOffers
  work: OneAtATime
  follow: FollowWriting
  showShortfall(requiredPoints: number): void
  /** Shows in the chat that somebody has said yes. */
  showApproval(): void
}

/** The yes to an offer. It is sent once. When its answer was lost, the page looks how it went, and repeats nothing. */
export function createOfferApproval(scope: WritingScope, parts: ApprovalParts) {
  const { offers, work, follow } = parts
  /** The offer whose approval nobody has heard of. */
  const unheard = shallowRef<WritingOffer | null>(null)
  /** Its teller knows that nobody knows. */
  let told: WritingOffer | undefined
  const isUnverified = computed(() => unheard.value !== null && unheard.value === offers.offer.value)

  function captureOffer(offer: WritingOffer): () => boolean {
    const isSameStory = scope.capture(offer.storyId)
    return () => isSameStory() && offers.offer.value === offer
  }

  function begin(
    offer: WritingOffer,
    started: Omit<Parameters<FollowWriting>[0], 'storyId' | 'nativeHandoffId'>,
  ): void {
    const { storyId, nativeHandoffId } = offer
    unheard.value = null
    offers.markApproved(offer)
    follow({ storyId, nativeHandoffId, ...started })
    if (!decodeAttempt(started.handoff?.attempt)?.dshTaskId) parts.showApproval()
  }

  /** Looks what became of the yes. "gone": nobody waits for that any more. */
  async function look(offer: WritingOffer): Promise<'begun' | 'open' | 'unknown' | 'gone'> {
    const isCurrent = captureOffer(offer)
    const read = await fetchNativeHandoff(offer.nativeHandoffId, { timeoutMs: CHECK_TIMEOUT_MS })
    if (!isCurrent()) return 'gone'
    if (!read.ok || read.data.offerId !== offer.offerId) return 'unknown'
    const taskId = startedTaskOf(read.data, offer.storyId)
    if (taskId) begin(offer, { taskId, handoff: read.data })
    if (taskId) return 'begun'
    return read.data.status === 'awaiting_approval' && !read.data.attempt ? 'open' : 'unknown'
  }

  const mayCheck = (): boolean =>
    scope.isFollowing() && isUnverified.value && unheard.value?.storyId === scope.storyId() && !work.isBusy.value
  async function check(): Promise<void> {
    const offer = unheard.value
    if (!offer || !mayCheck()) return
    const found = await look(offer)
    if (found === 'open') {
      unheard.value = null
      showToast({ text: STILL_OPEN, isFailure: true })
    } else if (found === 'unknown' && told !== offer) {
      told = offer
      showToast({ text: NOT_KNOWN })
    }
  }
  usePolling({ pauseMs: CHECK_PAUSE_MS, isNeeded: mayCheck, read: check })
  watch(mayCheck, (isNeeded) => void (isNeeded && check()))

  async function send(offer: WritingOffer): Promise<void> {
    const isCurrent = captureOffer(offer)
    const { nativeHandoffId, offerId, storyId } = offer
    const outcome = await approveOffer({ nativeHandoffId, offerId, clientRequestId: offers.approvalId() })
    // An answer that nobody was there to hear is looked up at the next visit.
    if (!isCurrent() || (!outcome.ok && outcome.kind === 'unknown')) unheard.value = offer
    else if (outcome.ok) {
      const { taskId, status, attempt } = outcome.data
      begin(offer, { taskId, handoff: { nativeHandoffId, storyId, offerId, status, attempt } })
    } else if (outcome.kind === 'points') parts.showShortfall(offer.maximumPoints)
    else if (outcome.kind === 'outdated') await offers.renew()
    // A second yes, as on another phone, finds the story that the first one has begun.
    else if (['open', 'unknown'].includes(await look(offer))) showToast({ text: REFUSED, isFailure: true })
  }

  return {
    isUnverified,
    async approve(offer: WritingOffer): Promise<void> {
      if (offer.status !== 'awaiting_approval' || isUnverified.value || work.isBusy.value || !scope.isActive()) return
      const end = work.begin()
      await send(offer).finally(end)
    },
  }
}
