import * as v from 'valibot'
import { isAccessRefused } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { notifyWorkListsChanged } from '@/features/create/works/work-lists-changed'
import { decodeOrNull, filledTrimmed, positiveInteger } from '@/lib/decode'
import { newPremiereKey, type DraftLine } from './draft-line'
import { isOutcomeOpen, type CeremonyDraft, type DraftEvent } from './draft-rules'
import { fetchMyPremieres, type MyPremiereItem } from './my-premieres'
import { fetchPremiereCeremonySubmission } from './premiere-application-api'
import { PREMIERE_COPY } from './premiere-copy'
import {
  resultOfFailedSending,
  UNANSWERED,
  type AcceptedApplication,
  type PremiereApplicationResult,
  type RefusedApplication,
} from './submission-results'

export const isOwnerSignedIn = ({ accountId }: Pick<DraftLine, 'accountId'>): boolean =>
  getAccountState().getAccountId() === accountId

/**
 * "first": nothing was sent under this key before. "changed": it was, and refused. "repeated": the very same was sent, and
 * may have arrived.
 */
type Attempt = 'first' | 'changed' | 'repeated'

const deliveries = new WeakMap<DraftLine, Promise<PremiereApplicationResult | null>>()

/**
 * Sends what was written down to be sent, and finds out what became of it. Two calls at the same time share one answer. The
 * server makes one premiere for a key, however often it is asked. Null: there is nothing to send any more, or it belongs to
 * somebody else than the person who is signed in now.
 */
export function deliverApplication(line: DraftLine, attempt: Attempt): Promise<PremiereApplicationResult | null> {
  const running = deliveries.get(line)
  if (running) return running
  const delivery = deliver(line, attempt).finally(() => deliveries.delete(line))
  deliveries.set(line, delivery)
  return delivery
}

async function deliver(line: DraftLine, attempt: Attempt): Promise<PremiereApplicationResult | null> {
  const isOpen = (): boolean => isOwnerSignedIn(line) && line.draft.value !== null && isOutcomeOpen(line.draft.value)
  const draft = line.draft.value
  if (!draft || !isOpen()) return null
  let result = await send(draft, attempt)
  if (result.kind === 'success' && attempt !== 'first' && isOpen()) result = await refuseIfOver(result)
  if (result.kind !== 'success' && attempt === 'repeated') result = (await findPremiere(draft, isOpen)) ?? result
  if (!isOpen()) return null
  if (result.kind === 'success') notifyWorkListsChanged('premieres', 'dramas')
  // What can't be written stays as it was: the next visit asks again.
  else await line.tell(eventOf(result), isOpen).catch(() => null)
  return result
}

function eventOf(result: Exclude<PremiereApplicationResult, AcceptedApplication>): DraftEvent {
  if (result === PREMIERE_OVER) return { type: 'premiere-over', newKey: newPremiereKey() }
  return { type: result.kind === 'unknown' ? 'unanswered' : 'refused' }
}

const answerSchema = v.object({
  premiereId: filledTrimmed,
  state: v.picklist(['booking', 'scheduled']),
  revision: positiveInteger,
})

async function send(draft: CeremonyDraft, attempt: Attempt): Promise<PremiereApplicationResult> {
  const { dramaId, selectedSlotId: slotId, idempotencyKey, price } = draft
  const ceremony = {
    schemaVersion: 1,
    creatorWords: draft.creatorWords.trim(),
    curtainThanks: draft.curtainThanks.trim(),
    sampleAssetId: draft.voiceMode === 'standard' ? null : draft.sampleAssetId,
    ...(price?.maximumPoints && { billingPolicyVersion: price.policyVersion, maximumPoints: price.maximumPoints }),
  }
  try {
    const { data } = await getConsumerApiClient().request('/api/v1/premieres', {
      method: 'POST',
      headers: { 'Idempotency-Key': idempotencyKey },
      body: JSON.stringify({ dramaId, slotId, ceremony }),
    })
    const answer = decodeOrNull(answerSchema, data)
    if (!answer) return UNANSWERED
    return { kind: 'success', premiereId: answer.premiereId, submittedAt: new Date().toISOString() }
  } catch (error) {
    // Who may not send it now may have done so before. Their premieres tell.
    const isDoubtful = attempt === 'repeated' && isAccessRefused(error) && !(await fetchMyPremieres('all')).ok
    return isDoubtful ? UNANSWERED : resultOfFailedSending(error)
  }
}

const PREMIERE_OVER: RefusedApplication = { kind: 'slot_full', message: PREMIERE_COPY.canReselect }
const isOver = ({ status }: MyPremiereItem): boolean => status === 'cancelled' || status === 'ended'

/** The server repeats its first answer for ever, also when that premiere has found too few supporters. */
async function refuseIfOver(accepted: AcceptedApplication): Promise<PremiereApplicationResult> {
  const list = await fetchMyPremieres('all')
  if (!list.ok) return UNANSWERED
  const premiere = list.data.items.find(({ id }) => id === accepted.premiereId)
  return premiere && isOver(premiere) ? PREMIERE_OVER : accepted
}

/** There may be a premiere although the answer to its application can't be had any more. */
async function findPremiere({ dramaId }: CeremonyDraft, counts: () => boolean): Promise<AcceptedApplication | null> {
  const list = counts() ? await fetchMyPremieres('all') : null
  const candidates = list?.ok ? list.data.items.filter((one) => one.dramaId === dramaId && !isOver(one)) : []
  for (const { id: premiereId } of candidates) {
    const submission = counts() ? await fetchPremiereCeremonySubmission({ premiereId }) : null
    if (submission?.ok && submission.data.dramaId === dramaId) {
      return { kind: 'success', premiereId, submittedAt: submission.data.submittedAt }
    }
  }
  return null
}
