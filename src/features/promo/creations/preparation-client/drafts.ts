/*
 * Carries a creator's words and verdicts to the server in two stages. `note` writes a draft to
 * local storage, `saveDraft` puts it on the server, and for a verdict `submitPending` then posts
 * the event that the server's draft holds. Lost replies are resolved by asking whether the event's
 * operation key was applied. New words or verdicts are refused while something earlier is
 * unresolved, whereas `refresh` and `recover` work through what is left over.
 */
import { isRefusal } from '@/api/api-client-error'
import { isObjectRecord } from '@/lib/object-record'
import { createUuid } from '@/platform/random'
import { decodePromoPendingEvent, type PromoCreationRecord, type PromoEvent, type PromoItem } from '../creation-record'
import { canAcceptPromoItem, canSendPromoFeedback } from '../preparation'
import { invalidPromoData, PromoServiceError, toPromoServiceError } from '../promo-service-error'
import { isSameDraft, type PreparationClientCore } from './client-core'
import type { PromoLocalDraft } from './preparation-record'

/** What a creator says about the items of a production, saved first and then submitted. */
export function createDraftSteps(core: PreparationClientCore) {
  const { request, accept, read, remember, record, requireLatest, path } = core

  const isPending = (): boolean => {
    const { admissionPending, preparationRetryRevision, draft } = record()
    // The server's draft counts as well: an event saved there but not yet submitted blocks new
    // steps even if nothing is stored locally.
    return Boolean(admissionPending || preparationRetryRevision !== undefined || draft || core.latest()?.draft.pending)
  }

  function requireSettled(): void {
    if (isPending()) throw new PromoServiceError('请先核对上一项操作结果', 'pending')
  }

  async function findEvent({ operation_key: key }: PromoEvent) {
    const reply = await request(`${path()}/operations/${key}`)
    if (!isObjectRecord(reply) || typeof reply.applied !== 'boolean') throw invalidPromoData()
    // Accepting the production that comes along also brings the newest record up to date.
    return { isApplied: reply.applied, creation: accept(reply.production) }
  }

  // A conflict may merely mean that an earlier try got through. The server's draft is compared
  // first, then the event is looked up, and only if neither shows the creator's step is the
  // conflict reported.
  async function settleConflict(draft: PromoLocalDraft): Promise<PromoCreationRecord> {
    const creation = await read()
    const isSaved = isSameDraft(creation.draft, draft)
    const event = !isSaved && draft.pending ? await findEvent(draft.pending) : undefined
    // Comes after the lookup: if that fails, the draft stays stored and can be recovered later.
    remember({ draft: null })
    if (isSaved) return creation
    if (event?.isApplied) return event.creation
    throw new PromoServiceError('制作进度已在其他位置更新，请核对最新内容后再保存', 'conflict')
  }

  async function saveDraft(draft: PromoLocalDraft): Promise<PromoCreationRecord> {
    const { expected_revision, item_ref, comment, pending } = draft
    try {
      const body = { expected_revision, item_ref, comment, pending }
      const creation = accept(await request(`${path()}/draft`, { method: 'PUT', body }))
      remember({ draft: null })
      return creation
    } catch (error) {
      const failure = toPromoServiceError(error)
      // Conflicts are settled before the check for refusals, which might otherwise discard the
      // draft without asking the server what became of it.
      if (failure.kind === 'conflict') return settleConflict(draft)
      // The text still stands in its field.
      if (isRefusal(failure)) remember({ draft: null })
      // After a failure that is no refusal, such as a lost connection, the draft stays stored for
      // a later try.
      throw failure
    }
  }

  /** As long as the server's draft holds an event, nothing else can be done. */
  async function withdrawRefused(failure: unknown): Promise<never> {
    const { item_ref, comment } = requireLatest().draft
    // What can't be saved now is saved at the next look.
    if (isRefusal(failure)) await saveDraft(note({ item_ref, comment, pending: null })).catch(() => undefined)
    // The first failure is passed on whatever became of the withdrawal, so the creator learns why
    // the event was turned down.
    throw failure
  }

  async function submitPending(): Promise<PromoCreationRecord> {
    const { pending } = requireLatest().draft
    if (!pending) return requireLatest()
    // Asked before sending, because an earlier try may have been applied although its reply was
    // lost.
    const { isApplied, creation } = await findEvent(pending)
    if (isApplied) return creation
    if (pending.action === 'abandoned') throw new PromoServiceError('此制作有待核对操作，请先核对原操作', 'pending')
    // The lookup may have brought a newer record. If its draft holds a different event by now, the
    // one read before must not be posted.
    if (JSON.stringify(creation.draft.pending) !== JSON.stringify(pending)) {
      throw new PromoServiceError('待提交意见已变化，请重新读取', 'conflict')
    }
    const reply = await request(`${path()}/events`, { method: 'POST', body: pending }).catch(withdrawRefused)
    if (!isObjectRecord(reply)) throw invalidPromoData()
    return accept(reply.production)
  }

  function note(draft: Omit<PromoLocalDraft, 'expected_revision'>): PromoLocalDraft {
    const { id, revision } = requireLatest()
    // The revision is that of the newest record, so the server can tell when the draft was written
    // against an older state.
    const local = { ...draft, expected_revision: revision }
    remember({ productionId: id, draft: local })
    return local
  }

  async function judge(item: PromoItem, action: 'accepted' | 'feedback', comment: string) {
    const { item_ref, package_ref, subject_digest } = item
    // The operation key is made once and saved with the draft, so a repeated submission goes out
    // under the same key. Package and digest tie the verdict to exactly this content.
    const event = { operation_key: createUuid(), package_ref, action, item_ref, subject_digest, comment }
    await saveDraft(note({ item_ref, comment, pending: decodePromoPendingEvent(event) }))
    return submitPending()
  }

  const findItem = (itemRef: string): PromoItem | undefined =>
    requireLatest().items.find((item) => item.item_ref === itemRef)

  return {
    isPending,
    requireSettled,
    /** Reads the newest record. A lost draft is saved again on the way, since nothing else can be done before. */
    async refresh(): Promise<PromoCreationRecord> {
      const creation = await read()
      const { draft } = record()
      // What somebody submits is sent again only when they ask for it.
      if (!draft || draft.pending) return creation
      try {
        return await saveDraft(draft)
      } catch (error) {
        // Losing access has to be reported. Any other failure to save is swallowed, since the
        // reading itself succeeded and the draft's fate is settled above.
        if (toPromoServiceError(error).kind === 'forbidden') throw error
        return requireLatest()
      }
    },
    /** Sends again what may not have arrived. */
    async recover(): Promise<PromoCreationRecord> {
      await read()
      // Taken after the reading, which may already have dropped a draft that the server turned out
      // to have.
      const { draft } = record()
      if (draft) await saveDraft(draft)
      return submitPending()
    },
    async save(itemRef: string | null, comment: string): Promise<PromoCreationRecord> {
      requireSettled()
      return saveDraft(note({ item_ref: itemRef, comment, pending: null }))
    },
    async accept(wanted: Pick<PromoItem, 'item_ref' | 'package_ref' | 'subject_digest'>) {
      requireSettled()
      const item = findItem(wanted.item_ref)
      // The creator approves what was on the screen, so a candidate replaced under the same
      // reference must not pass.
      const isSame = item?.package_ref === wanted.package_ref && item.subject_digest === wanted.subject_digest
      if (!item || !isSame || !canAcceptPromoItem(requireLatest(), item)) {
        throw new PromoServiceError('候选已变化或已处理，请重新打开准确内容', 'conflict')
      }
      return judge(item, 'accepted', '')
    },
    async feedback(itemRef: string, comment: string): Promise<PromoCreationRecord> {
      requireSettled()
      const item = findItem(itemRef)
      // A comment of nothing but spaces counts as empty. Feedback goes to the current item under
      // this reference, without the comparison of digests made for an acceptance.
      if (!item || !comment.trim() || !canSendPromoFeedback(requireLatest(), item)) {
        throw new PromoServiceError('当前候选暂不支持提交修改意见')
      }
      return judge(item, 'feedback', comment.trim())
    },
  }
}
