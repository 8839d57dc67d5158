import { isAccessRefused, isRefusal } from '@/api/api-client-error'
import { isObjectRecord } from '@/lib/object-record'
import { createUuid } from '@/platform/random'
import { decodePromoCreation, type PromoCreationRecord } from '../creation-record'
import { invalidPromoData, PromoServiceError } from '../promo-service-error'
import { PROMO_CREATIONS_PATH, type PreparationClientCore } from './client-core'

const hasEnded = ({ state }: PromoCreationRecord): boolean => state === 'abandoned' || state === 'revoking'

/** Finds a production, or creates it, once: the key of a creation is written down before it is sent. */
export function createEntering(core: PreparationClientCore) {
  const { source, wanted, ownerId, request, read, remember, accept, adopt, record } = core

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

  async function findByKey(key: string): Promise<unknown> {
    try {
      return await request(`${PROMO_CREATIONS_PATH}/by-operation/${key}`)
    } catch (error) {
      const { status, serverCode } = error as PromoServiceError
      if (status === 404 && serverCode === 'promo_review_not_found') return undefined
      throw error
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
    const earlierKey = record().createKey ?? core.findCreateKey()
    const createKey = earlierKey ?? createUuid()
    if (!record().createKey) remember({ createKey })
    try {
      const creation = accept(await create(createKey, record().source.origin, expectedInitialPoints))
      remember({ productionId: creation.id })
      return creation
    } catch (error) {
      if (!isRefusal(error)) throw error
      // Who may not create one now may have done so with an earlier try.
      const found = earlierKey !== null && isAccessRefused(error) ? await findByKey(createKey) : undefined
      if (found) return adopt(found)
      remember({ createKey: null })
      throw error
    }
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
      if (found === undefined && !isCreating) return null
      return adopt(found ?? (await create(key, source.origin, expectedInitialPoints)))
    }
    const open = record().createKey ? undefined : await findOpen()
    if (open) {
      remember({ productionId: open.id })
      return read()
    }
    return isCreating ? createRecorded(expectedInitialPoints) : null
  }
}
