/*
 * Sends the steps that set the preparation going and notes each one before it leaves, so that a
 * lost answer can be followed up. requestAdmission and retryPreparation first look for a note of
 * their own step; if there is one, they read or repeat, and otherwise they check the latest
 * production and send. A refusal removes the note, while an unclear failure leaves it standing.
 */
import { isRefusal } from '@/api/api-client-error'
import type { PromoCreationRecord } from '../creation-record'
import { PromoServiceError, toPromoServiceError } from '../promo-service-error'
import type { createDraftSteps } from './drafts'
import type { PreparationClientCore } from './client-core'

/** Starts the preparation of the assets, tries it again, and goes on after the points have run out. */
export function createPreparing(core: PreparationClientCore, { requireSettled }: ReturnType<typeof createDraftSteps>) {
  const { request, accept, reconcile, read, remember, record, requireLatest, path, repeatable, noteSent } = core

  // The path is followed by the step's name, and giveUp removes the note that the caller made for
  // it.
  async function sendStep(step: string, body: object | undefined, giveUp: () => void): Promise<PromoCreationRecord> {
    try {
      return accept(await request(`${path()}/${step}`, { method: 'POST', ...(body && { body }) }))
    } catch (error) {
      const failure = toPromoServiceError(error)
      // Only a refusal shows that the step won't happen. After a lost answer it may have, so the
      // note must stay.
      if (isRefusal(failure)) giveUp()
      throw failure
    }
  }

  async function admit(): Promise<PromoCreationRecord> {
    noteSent('admission')
    // Written before the request, so that an app closed in between still finds it.
    remember({ productionId: requireLatest().id, admissionPending: true })
    const creation = await sendStep('admission', undefined, () => remember({ admissionPending: false }))
    // An answer that doesn't yet show the admission as recorded leaves the step open.
    if (creation.admission_recorded) remember({ admissionPending: false })
    return creation
  }

  async function retry(revision: number): Promise<PromoCreationRecord> {
    noteSent('retry')
    remember({ productionId: requireLatest().id, preparationRetryRevision: revision })
    const giveUp = (): void => remember({ preparationRetryRevision: undefined })
    return reconcile(await sendStep('preparation-retry', { expected_revision: revision }, giveUp))
  }

  return {
    async requestAdmission(): Promise<PromoCreationRecord> {
      // The request may have arrived already, so the state is read instead of sending a second
      // one.
      if (record().admissionPending) return read()
      requireSettled()
      if (!requireLatest().can_request_admission) throw new PromoServiceError('当前制作暂不能开始准备')
      return admit()
    },

    async retryAdmission(): Promise<PromoCreationRecord> {
      const { admissionPending, preparationRetryRevision, draft } = record()
      const latest = requireLatest()
      // Any other open step, local or in the server's draft, has to be cleared up before the
      // admission may be repeated.
      const isAlone = admissionPending && preparationRetryRevision === undefined && !draft && !latest.draft.pending
      if (!isAlone || !latest.can_request_admission) throw new PromoServiceError('请先读取原准备请求的状态')
      return repeatable().admission ? admit() : read()
    },

    async retryPreparation(): Promise<PromoCreationRecord> {
      const { preparationRetryRevision: retried } = record()
      // The noted revision is sent again, not the latest: a retry noted at revision 4 is repeated
      // with 4 even if the production is at 5 by now.
      if (retried !== undefined) return repeatable().retry ? retry(retried) : read()
      requireSettled()
      const { assembly, revision } = requireLatest()
      if (!assembly?.can_retry) throw new PromoServiceError('当前准备无需重新检查，请先读取最新进度')
      return retry(revision)
    },

    async resumePoints(): Promise<PromoCreationRecord> {
      const { point_billing: billing } = requireLatest()
      // Only a billing round that timed out can be resumed, and the round's number goes along to
      // say which one is meant.
      if (billing?.state !== 'timed_out') return read()
      const body = { round: billing.round }
      return reconcile(accept(await request(`${path()}/points-resume`, { method: 'POST', body })))
    },
  }
}
