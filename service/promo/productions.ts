/*
 * Finds, creates and guards somebody's promo productions. The code here reaches them through
 * productionsOf, which adds samples on an account's first visit and settles each production to the
 * current time, so creation and the request wrappers work on up-to-date state. The wrappers nest:
 * inCreation supplies the call, inProduction adds the production and the promo state, and
 * inWorkbench lets it through only once the story's needs are known.
 */
import { ownerIdOf, works } from '../catalogue/works'
import { inCreation, type CreationCall } from '../creation/creation-call'
import { requirePoints } from '../creation/creation-points'
import { describeVersions } from '../creation/stories/inbox'
import { manuscriptsOf } from '../creation/stories/manuscripts'
import { Refusal } from '../replies'
import type { Handler } from '../router'
import { thingOf } from './casting'
import { newProduction } from './new-production'
import { libraryOf } from './library'
import { now, promosIn, type LibraryAsset, type Production, type PromoWorld } from './promo-world'
import { addSampleProductions, type Source } from './samples'
import { isPrepared, settle } from './settle'

/** What somebody has told and adopted, and the stories that they have in the catalogue. */
function sourcesOf({ creation, account }: Pick<CreationCall, 'creation' | 'account'>): Source[] {
  const told = manuscriptsOf(creation, account.userId).map((manuscript): Source => {
    const { versionId } = describeVersions(manuscript)
    return { workId: manuscript.assetId, versionId: versionId ?? '', title: manuscript.title }
  })
  const listed = works.filter((work) => work.kind === 'novel' && ownerIdOf(work) === account.userId)
  // A manuscript without a version carries '' from above and is dropped here. A catalogue novel
  // gets a version id built from its release: 'r7' becomes 'r7-v1'.
  return [
    ...told.filter(({ versionId }) => versionId),
    ...listed.map(({ releaseId, title }) => ({ workId: releaseId, versionId: `${releaseId}-v1`, title })),
  ]
}

/** All of somebody's as they stand by now, the newest first. */
export function productionsOf(call: Pick<CreationCall, 'creation' | 'account'>): Production[] {
  const promos = promosIn(call.creation)
  const { userId } = call.account
  // The mark is set even if no samples come of it, so this runs once per account, with the stories
  // there are at that moment.
  if (!promos.ownersWithSamples.has(userId)) {
    promos.ownersWithSamples.add(userId)
    addSampleProductions(promos, userId, sourcesOf(call))
  }
  // The filter makes a new array, so the reversal below leaves the shared list in its order of
  // insertion.
  const own = promos.productions.filter(({ ownerId }) => ownerId === userId)
  for (const production of own) settle(call.creation, production)
  return own.reverse()
}

const POINTS_POLICY = 'per-stage-v1'

/**
 * createProduction compares a request with these same two values.
 */
export function describePolicy({ initialPoints }: PromoWorld) {
  return { points_policy: POINTS_POLICY, initial_points: initialPoints }
}

/** The same key brings the same production, in any state. */
export function createProduction(call: CreationCall): Production {
  const { creation, account, body } = call
  const { operation_key: operationKey } = body
  if (typeof operationKey !== 'string' || !operationKey) throw new Refusal(400, 'validation_error', 'operation_key')
  // This comes before the checks of source, policy and points, so a repeated request still gets
  // its production after the initial points have changed. The rest of the body is not compared.
  // Only the caller's own productions are searched, so two people can use the same key.
  const known = productionsOf(call).find((production) => production.operationKey === operationKey)
  if (known) return known
  const promos = promosIn(creation)
  const source = sourcesOf(call).find((one) => one.workId === body.work_id && one.versionId === body.version_id)
  if (!source) throw new Refusal(404, 'promo_review_source_missing', '故事版本不可用')
  const { initialPoints } = promos
  const expected = body.expected_initial_points
  // The expected points may be left out, but if sent they must equal the current ones: after a
  // change from 1000 to 9000, a request that still says 1000 gets a 409.
  if (body.points_policy !== POINTS_POLICY || (expected !== undefined && expected !== initialPoints)) {
    throw new Refusal(409, 'promo_review_points_policy_changed')
  }
  // null counts as 0 points. A refusal here comes before the push, so the list gains no entry.
  requirePoints(creation, account.userId, { requiredPoints: initialPoints ?? 0, comparison: 'gte', mode: 'resume' })
  const origin = body.origin === 'mine' ? 'mine' : 'create'
  const production = newProduction(promos, { ownerId: account.userId, ...source, operationKey, origin })
  promos.productions.push(production)
  return production
}

export type ProductionCall = CreationCall & { promos: PromoWorld; production: Production }

/** For requests about one production of the signed-in person. */
export const inProduction = (handler: Handler<ProductionCall>) =>
  inCreation((call) => {
    const id = decodeURIComponent(call.params.productionId ?? '')
    // Somebody else's production gives the same 404 as an id that doesn't exist.
    const production = productionsOf(call).find((one) => one.id === id)
    if (!production) throw new Refusal(404, 'promo_review_not_found', '制作不存在')
    return handler({ ...call, promos: promosIn(call.creation), production })
  })

/** What their owner has that would do for a requirement. */
export function candidatesFor({ promos, production }: ProductionCall, requirementId: unknown): LibraryAsset[] {
  // For an unknown requirement there is no thing, so no kind matches and the list is empty instead
  // of the request failing.
  const thing = thingOf(production, requirementId)
  return libraryOf(promos, production.ownerId).filter(
    ({ kind, theme }) => kind === thing?.kind && theme === thing.theme,
  )
}

export const ROOT = '/api/v2/promo-creations/:productionId/asset-workbench'
export const missing = (): Refusal => new Refusal(404, 'promo_workbench_not_found')

/** For its assets. There are none before it is known what the story needs. */
export const inWorkbench = (handler: Handler<ProductionCall>) =>
  inProduction((call) => {
    // A production that is not admitted yet, or is halted at assembly, stays a 404 here for as
    // long as that lasts.
    if (!isPrepared(call.production, now(call.promos))) throw missing()
    return handler(call)
  })
