import * as v from 'valibot'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { notifyWorkListsChanged } from '@/features/create/works/work-lists-changed'
import { decodeOrNull } from '@/lib/decode'
import { newPremiereKey, type DraftLine } from './draft-line'
import { isOutcomeOpen, type CeremonyDraft, type DraftEvent } from './draft-rules'
import { fetchMyPremieres, type MyPremiereItem } from './my-premieres'
import { fetchPremiereCeremonySubmission } from './premiere-application-api'
import { PREMIERE_COPY } from './premiere-copy'
import {
  failedApplication,
  resultOfFailedSending,
  UNANSWERED,
  type AcceptedApplication,
  type PremiereApplicationResult,
  type UnconfirmedApplication,
} from './submission-results'

export const isOwnerSignedIn = ({ accountId }: Pick<DraftLine, 'accountId'>): boolean =>
  getAccountState().getAccountId() === accountId

const deliveries = new WeakMap<DraftLine, Promise<PremiereApplicationResult | null>>()

/**
 * Sends what was written down to be sent, and finds out what became of it. Whoever asks meanwhile gets the same answer. Every
 * repetition is the very same request, for which the server makes one premiere. Null: there is nothing to send any more, or not for
 * whoever is signed in now.
 */
export function deliverApplication(
  line: DraftLine,
  { isFirstTry }: { isFirstTry: boolean },
): Promise<PremiereApplicationResult | null> {
  const running = deliveries.get(line)
  if (running) return running
  const delivery = deliver(line, isFirstTry).finally(() => deliveries.delete(line))
  deliveries.set(line, delivery)
  return delivery
}

async function deliver(line: DraftLine, isFirstTry: boolean): Promise<PremiereApplicationResult | null> {
  const isOpen = (): boolean => isOwnerSignedIn(line) && line.draft.value !== null && isOutcomeOpen(line.draft.value)
  const draft = line.draft.value
  if (!draft || !isOpen()) return null
  const answer = await send(draft, isFirstTry)
  const isPlain = isFirstTry && (answer.kind !== 'success' || answer.slotId === draft.selectedSlotId)
  const result = isPlain ? answer : await compareWithPremieres(answer, draft, isOpen)
  if (!isOpen()) return null
  if (result.kind === 'success') notifyWorkListsChanged('premieres', 'dramas')
  else await line.tell(eventOf(result), isOpen)
  return result
}

function eventOf(result: UnconfirmedApplication): DraftEvent {
  if (result === PREMIERE_OVER) return { type: 'premiere-over', newKey: newPremiereKey() }
  return { type: result.kind === 'unknown' ? 'unanswered' : 'refused' }
}

const answerSchema = v.object({
  premiereId: v.pipe(v.string(), v.trim(), v.nonEmpty()),
  state: v.picklist(['booking', 'scheduled']),
  revision: v.pipe(v.number(), v.safeInteger(), v.minValue(1)),
  slotId: v.fallback(v.optional(v.pipe(v.string(), v.trim())), undefined),
})
type Answer = UnconfirmedApplication | (AcceptedApplication & { slotId: string | null })

async function send(draft: CeremonyDraft, isFirstTry: boolean): Promise<Answer> {
  const { dramaId, selectedSlotId: slotId, idempotencyKey, price } = draft
  const ceremony = {
    schemaVersion: 1,
    creatorWords: draft.creatorWords.trim(),
    curtainThanks: draft.curtainThanks.trim(),
    sampleAssetId: draft.voiceMode === 'standard' ? null : draft.sampleAssetId,
    ...(price && { billingPolicyVersion: price.policyVersion, maximumPoints: price.maximumPoints }),
  }
  try {
    const { data } = await getConsumerApiClient().request('/api/v1/premieres', {
      method: 'POST',
      headers: { 'Idempotency-Key': idempotencyKey },
      body: JSON.stringify({ dramaId, slotId, ceremony }),
    })
    const answer = decodeOrNull(answerSchema, data)
    if (!answer) return UNANSWERED
    const { premiereId } = answer
    return { kind: 'success', premiereId, slotId: answer.slotId || slotId, submittedAt: new Date().toISOString() }
  } catch (error) {
    return resultOfFailedSending(error, isFirstTry)
  }
}

const PREMIERE_OVER = failedApplication(PREMIERE_COPY.canReselect)
const isOver = ({ status }: MyPremiereItem): boolean => status === 'cancelled' || status === 'ended'

/**
 * The server repeats its first answer for ever, also when that premiere found too few supporters. And a premiere may exist although
 * the answer to its application can't be had any more.
 */
async function compareWithPremieres(
  answer: Answer,
  { dramaId }: CeremonyDraft,
  counts: () => boolean,
): Promise<PremiereApplicationResult> {
  if (!counts()) return UNANSWERED
  const list = await fetchMyPremieres('all')
  if (answer.kind === 'success') {
    if (!list.ok) return UNANSWERED
    const premiere = list.data.items.find(({ id }) => id === answer.premiereId)
    return premiere && isOver(premiere) ? PREMIERE_OVER : answer
  }
  const candidates = list.ok ? list.data.items.filter((one) => one.dramaId === dramaId && !isOver(one)) : []
  for (const { id: premiereId } of candidates) {
    if (!counts()) return UNANSWERED
    const submission = await fetchPremiereCeremonySubmission({ premiereId })
    if (submission.ok && submission.data.dramaId === dramaId) {
      return { kind: 'success', premiereId, submittedAt: submission.data.submittedAt }
    }
  }
  return answer
}
