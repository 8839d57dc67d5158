import * as v from 'valibot'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { newKey, sendOnce, type Outcome } from '@/api/send-once'
import { getAccountState } from '@/features/account/account-state'
import { notifyWorkListsChanged } from '@/features/create/works/work-lists-changed'
import { decode, filledTrimmed, positiveInteger } from '@/lib/decode'
import type { CeremonySubmission } from './ceremony-submission'
import type { PremiereState } from '../wire-rules'
import { newPremiereKey, type DraftLine } from './draft-line'
import { isOutcomeOpen, type CeremonyDraft, type DraftEvent } from './draft-rules'
import { fetchMyPremieres, type MyPremiereItem } from './my-premieres'
import { fetchPremiereCeremonySubmission } from './premiere-application-api'
import { PREMIERE_COPY } from './premiere-copy'
import {
  refusedApplication,
  UNANSWERED,
  type AcceptedApplication,
  type PremiereApplicationResult,
  type RefusedApplication,
  type UnconfirmedApplication,
} from './submission-results'

export const isOwnerSignedIn = ({ accountId }: Pick<DraftLine, 'accountId'>): boolean =>
  getAccountState().getAccountId() === accountId

const deliveries = new WeakMap<DraftLine, Promise<PremiereApplicationResult | null>>()

/**
 * Sends what was written down to be sent, and finds out what became of it. Two calls at the same time share one answer. The
 * server makes one premiere for a key, however often it is asked. `isNew`: nothing was sent under this key before. Null: there
 * is nothing to send any more, or it belongs to somebody else than the person who is signed in now.
 */
export function deliverApplication(line: DraftLine, isNew = false): Promise<PremiereApplicationResult | null> {
  const running = deliveries.get(line)
  if (running) return running
  const delivery = deliver(line, isNew).finally(() => deliveries.delete(line))
  deliveries.set(line, delivery)
  return delivery
}

async function deliver(line: DraftLine, isNew: boolean): Promise<PremiereApplicationResult | null> {
  const isOpen = (): boolean => isOwnerSignedIn(line) && line.draft.value !== null && isOutcomeOpen(line.draft.value)
  const draft = line.draft.value
  if (!draft || !isOpen()) return null
  const { idempotencyKey: key } = draft
  if (isNew) newKey(key)
  const outcome = await sendOnce<PremiereApplicationResult>({
    key,
    ask: () => findPremiere(draft, isOpen),
    async send() {
      const accepted = await send(draft)
      return isNew || !isOpen() ? accepted : refuseIfOver(accepted)
    },
  })
  if (!isOpen()) return null
  const result = resultOf(outcome)
  if (result.kind === 'success') notifyWorkListsChanged('premieres', 'dramas')
  // What can't be written stays as it was: the next visit asks again.
  else await line.tell(eventOf(result), isOpen).catch(() => null)
  return result
}

function resultOf(outcome: Outcome<PremiereApplicationResult>): PremiereApplicationResult {
  if (outcome.kind === 'done') return outcome.data
  return outcome.kind === 'refused' ? refusedApplication(outcome.error) : UNANSWERED
}

/** A refused one keeps its key: an earlier try may still be on its way to the server. */
function eventOf(result: UnconfirmedApplication): DraftEvent {
  if (result === PREMIERE_OVER) return { type: 'premiere-over', newKey: newPremiereKey() }
  return { type: result.kind === 'unknown' ? 'unanswered' : 'refused' }
}

/** What has only been asked for may be in a new state first, but neither begun nor over. */
const BEGUN: readonly string[] = ['live', 'ended', 'cancelled'] satisfies PremiereState[]
const answerSchema = v.object({
  premiereId: filledTrimmed,
  state: v.pipe(
    filledTrimmed,
    v.check((state) => !BEGUN.includes(state)),
  ),
  revision: positiveInteger,
})

async function send(draft: CeremonyDraft): Promise<AcceptedApplication> {
  const { dramaId, selectedSlotId: slotId, idempotencyKey, price } = draft
  const ceremony = {
    schemaVersion: 1,
    creatorWords: draft.creatorWords.trim(),
    curtainThanks: draft.curtainThanks.trim(),
    sampleAssetId: draft.voiceMode === 'standard' ? null : draft.sampleAssetId,
    ...(price?.maximumPoints && { billingPolicyVersion: price.policyVersion, maximumPoints: price.maximumPoints }),
  }
  const { data } = await getConsumerApiClient().request('/api/v1/premieres', {
    method: 'POST',
    headers: { 'Idempotency-Key': idempotencyKey },
    body: JSON.stringify({ dramaId, slotId, ceremony }),
  })
  const { premiereId } = decode(answerSchema, data)
  return { kind: 'success', premiereId, submittedAt: new Date().toISOString() }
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

/** The premiere that has come of an application. Null when there is none. */
async function findPremiere(draft: CeremonyDraft, counts: () => boolean): Promise<Outcome<AcceptedApplication> | null> {
  const list = counts() ? await fetchMyPremieres('all') : null
  if (!list?.ok) return { kind: 'open' }
  for (const { id: premiereId } of list.data.items.filter((one) => one.dramaId === draft.dramaId && !isOver(one))) {
    const found = counts() ? await fetchPremiereCeremonySubmission({ premiereId }) : null
    if (found?.ok && isOf(found.data, draft)) {
      return { kind: 'done', data: { kind: 'success', premiereId, submittedAt: found.data.submittedAt } }
    }
    if (!found?.ok && found?.status !== 404) return { kind: 'open' }
  }
  return null
}

/** Another phone may have applied for the same drama, and an earlier application may have been refused. */
const isOf = ({ creatorWords, curtainThanks, submittedAt }: CeremonySubmission, draft: CeremonyDraft): boolean =>
  creatorWords === draft.creatorWords.trim() &&
  curtainThanks === draft.curtainThanks.trim() &&
  Date.parse(submittedAt) >= Date.parse(draft.firstSentAt ?? submittedAt)
