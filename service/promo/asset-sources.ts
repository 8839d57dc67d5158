/*
 * Turns what a command says about an asset into the asset itself and ties it to a requirement.
 * findAsset looks among drawn pictures, proposals in review and the owner's library, and refuses
 * when it finds nothing. bind then writes the choice into production.bindings with a revision that
 * counts up, by which a batch can tell whether something was chosen in the meantime.
 */
import * as v from 'valibot'
import { sourceResult, sourceReview } from '@/features/promo/workbench/commands/intent'
import { versionRef } from '@/features/promo/workbench/records/fields'
import { Refusal } from '../replies'
import { thingOf } from './casting'
import { assetOf, keepInLibrary, libraryOf } from './library'
import type { ChosenAsset, Production, PromoWorld } from './promo-world'
import { findReview } from './reviews'

/** Where an asset comes from, as every wish names it. */
const sourceSchema = v.looseObject({
  requirement_id: v.string(),
  source_result: v.nullish(sourceResult),
  source_review: v.nullish(sourceReview),
  library_version: v.nullish(versionRef),
})

export const notAdmitted = (): Refusal => new Refusal(422, 'promo_workbench_not_admitted', '候选已变化')

export function findAsset(promos: PromoWorld, production: Production, query: unknown): ChosenAsset {
  const order = v.safeParse(sourceSchema, query)
  const thing = order.success && thingOf(production, order.output.requirement_id)
  if (!thing) throw notAdmitted()
  const { source_result: result, source_review: reviewed, library_version: version } = order.output
  const proposed = reviewed && findReview(promos, production, reviewed)?.picture
  // A named result goes before a review. If its picture isn't found, the search goes on in the
  // library and not with the review.
  const picture = result ? findResult(production, result) : proposed
  if (picture) {
    // kept goes along with the asset so that bind can put it into the library. Assets from the
    // library come without it.
    const kept = assetOf(thing, picture)
    return { origin: 'new_result', libraryVersion: kept.version, media: kept.media, kept }
  }
  const kept = libraryOf(promos, production.ownerId).find((asset) => asset.version.ref === version?.ref)
  if (!kept) throw notAdmitted()
  return { origin: 'library', libraryVersion: kept.version, media: kept.media }
}

interface Result {
  operation_key: string
  candidate_key: string
}

/** The picture that a candidate shows. */
export function findResult(production: Production, { operation_key: key, candidate_key: candidate }: Result) {
  const generation = production.generations.find(({ operationKey }) => operationKey === key)
  const portraits = production.persons.generations.flatMap(({ jobs }) => jobs)
  // Portraits are asked only if no generation has the key. The empty list drops jobs with other
  // keys, so candidates are counted among the matching ones.
  const pictures = generation?.pictures ?? portraits.flatMap((job) => (job.operationKey === key ? job.picture : []))
  // Names count from one: "candidate-2" is index 1. A number past the end, or none at all, gives
  // undefined.
  return pictures[Number(candidate.replace('candidate-', '')) - 1]
}

export const revisionOf = ({ bindings }: Production, requirementId: string): number =>
  bindings.get(requirementId)?.revision ?? 0

/** A new choice replaces the one before, and counts as a new one also when it is the same. */
export function bind(promos: PromoWorld, production: Production, requirementId: string, asset: ChosenAsset): void {
  if (asset.kept) keepInLibrary(promos, production.ownerId, asset.kept)
  // Without a binding the revision is 0, so the first choice gets 1, and the same asset chosen
  // again gets 2.
  const revision = revisionOf(production, requirementId) + 1
  production.bindings.set(requirementId, { ...asset, revision })
}
