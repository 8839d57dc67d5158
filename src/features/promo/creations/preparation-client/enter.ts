import { newKey, sendOnce, type Outcome } from '@/api/send-once'
import { isObjectRecord } from '@/lib/object-record'
import { decodePromoCreation, type PromoCreationRecord } from '../creation-record'
import { invalidPromoData, PromoServiceError } from '../promo-service-error'
import { PROMO_CREATIONS_PATH, type PreparationClientCore } from './client-core'

const hasEnded = ({ state }: PromoCreationRecord): boolean => state === 'abandoned' || state === 'revoking'

/** Finds a production, or creates it, once: the key of a creation is written down before it is sent. */
export function createEntering(core: PreparationClientCore) {
  const { source, wanted, ownerId, request, read, remember, adopt, record } = core
  /**
   * The last key, if the server may still be at work on a try that it has refused. The next try goes under it once more. It isn't
   * stored: a stored key would be sent again before anybody looks for productions from other phones.
   */
  let refusedKey: string | undefined

  const create = (operationKey: string, origin: string, expectedInitialPoints?: number | null): Promise<unknown> =>
    request(PROMO_CREATIONS_PATH, {
      method: 'POST',
      body: {
        work_id: source.workId,
        version_id: source.versionId,
        origin,
        operation_key: operationKey,
        ...(expectedInitialPoints !== undefined && { expected_initial_points: expectedInitialPoints }),
        points_policy: 'per-stage-v1',
      },
    })

  /** Null: none was created under this key. Any other 404 says that the story can't be had just now. */
  async function findByKey(key: string): Promise<Outcome<unknown> | null> {
    try {
      return { kind: 'done', data: await request(`${PROMO_CREATIONS_PATH}/by-operation/${key}`) }
    } catch (error) {
      const { status, serverCode } = error as PromoServiceError
      return status === 404 && serverCode === 'promo_review_not_found' ? null : { kind: 'open', error }
    }
  }

  async function findOpen(): Promise<PromoCreationRecord | undefined> {
    const reply = await request(PROMO_CREATIONS_PATH)
    if (!isObjectRecord(reply) || !Array.isArray(reply.items) || reply.items.length > 100) throw invalidPromoData()
    const creations = reply.items.map(decodePromoCreation)
    if (creations.some((creation) => creation.owner_id !== ownerId)) throw invalidPromoData()
    return creations.find(
      (creation) =>
        creation.work_id === source.workId && creation.version_id === source.versionId && !hasEnded(creation),
    )
  }

  /** One that has ended, or is gone, is only shown to those who ask for it by its name. */
  async function readRecorded(): Promise<PromoCreationRecord | undefined> {
    if (!record().productionId) return undefined
    const isNamed = Boolean(wanted.productionId || wanted.createKey)
    try {
      const creation = await read(false)
      if (isNamed || !hasEnded(creation)) return creation
    } catch (error) {
      if (isNamed || (error as PromoServiceError).status !== 404) throw error
    }
    core.forget()
    return undefined
  }

  async function createRecorded(expectedInitialPoints?: number | null): Promise<PromoCreationRecord> {
    const key = record().createKey ?? core.findCreateKey() ?? newKey(refusedKey)
    if (!record().createKey) remember({ createKey: key })
    const { origin } = record().source
    const send = () => create(key, origin, expectedInitialPoints)
    const outcome = await sendOnce({ key, send, ask: () => findByKey(key) })
    const mayArrive = outcome.kind === 'refused' && outcome.isUnheardOf && key !== refusedKey
    refusedKey = mayArrive ? key : undefined
    if (outcome.kind === 'done') return adopt(outcome.data)
    if (outcome.kind === 'refused') remember({ createKey: null })
    throw outcome.error
  }

  /** Null when there is none and none is to be made. */
  return async function enter(
    isCreating = true,
    expectedInitialPoints?: number | null,
  ): Promise<PromoCreationRecord | null> {
    const restoreError = core.restoreError()
    if (restoreError) throw restoreError
    const recorded = await readRecorded()
    if (recorded) return recorded
    const key = wanted.createKey ?? (isCreating ? null : record().createKey)
    if (key) {
      const found = await findByKey(key)
      if (found?.kind === 'done') return adopt(found.data)
      if (found) throw found.error
      return isCreating ? adopt(await create(key, source.origin, expectedInitialPoints)) : null
    }
    const open = record().createKey ? undefined : await findOpen()
    if (open) {
      refusedKey = undefined
      remember({ productionId: open.id })
      return read()
    }
    return isCreating ? createRecorded(expectedInitialPoints) : null
  }
}
