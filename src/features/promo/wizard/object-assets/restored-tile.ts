/*
 * Turns a stored confirmation back into a tile that can be shown. A tile from the list that stands
 * for the same choice and has a picture is returned as it is. Otherwise the picture of an object
 * confirmation is read again through the workbench: from its view, from a generated result or from
 * a library version. What was read is compared with the digest or fingerprint in the confirmation,
 * where one applies, before an image is fetched. Failed reads aren't caught here, so they reach
 * the caller, while null means that the choice can't be told.
 */
import type { PromoAssetWorkbenchApi } from '../../workbench/api/create-asset-workbench-api'
import type { PromoLocalConfirmation } from '../../workbench/commands/local-confirmation'
import type { PromoSourceResult } from '../../workbench/commands/intent'
import type { PromoMediaRef } from '../../workbench/records/fields'
import { digestJson, mediaFingerprintKeys } from '../../workbench/run-states'
import type { PromoAssetTile } from '../../workbench/tiles/asset-tile'

export type AssetConfirmation = Exclude<PromoLocalConfirmation, { kind: 'person' }>
type ObjectConfirmation = Extract<PromoLocalConfirmation, { kind: 'object' }>

interface Restoring {
  workbench: PromoAssetWorkbenchApi
  /** The tiles that are on the screen. */
  tiles: readonly PromoAssetTile[]
  isCurrent(): boolean
}

const fingerprint = (media: readonly PromoMediaRef[]): string => digestJson(mediaFingerprintKeys(media))

/**
 * The key alone isn't enough: a tile may keep its key while its content has changed, so the
 * review's digest or the fingerprint of the media must agree as well.
 */
const isSameChoice = (tile: PromoAssetTile, confirmation: AssetConfirmation): boolean =>
  tile.key === confirmation.tileKey &&
  (confirmation.kind === 'review'
    ? tile.review?.subject_digest === confirmation.review.subject_digest
    : fingerprint(tile.media) === confirmation.imageFingerprint)

type Picture = Pick<PromoAssetTile, 'thumbnail' | 'media'> & Partial<PromoAssetTile>

async function readSeen(viewRef: string, digest: string, { workbench, isCurrent }: Restoring): Promise<Picture | null> {
  const view = await workbench.useView(viewRef)
  const media = view.subject?.media ?? []
  const [first] = media
  // A view without media has nothing to show, and one with another digest is no longer what was
  // confirmed. Checking before the image is read also saves that request when the restore is
  // outdated.
  if (!isCurrent() || !first || view.view_digest !== digest) return null
  return { thumbnail: await workbench.useViewImage(view, first, 'preview'), media, frozenView: view }
}

async function readResult(
  source: PromoSourceResult,
  { requirementId, imageFingerprint, sourceImage }: ObjectConfirmation,
  { workbench, isCurrent }: Restoring,
): Promise<Picture | null> {
  const generation = await workbench.generation(source.operation_key, requirementId)
  const result = generation.candidates.find(
    (one) => one.candidate_set_ref === source.candidate_set_ref && one.candidate_key === source.candidate_key,
  )
  // The fingerprint is that of the generated output, while the tile's media below is the source
  // image that it was generated from. Both are needed, so a confirmation without a source image
  // ends here.
  if (!isCurrent() || !sourceImage || !result || fingerprint([result.outputs.image]) !== imageFingerprint) return null
  const thumbnail = await workbench.resultImage(requirementId, generation, result, 'preview')
  return { thumbnail, media: [sourceImage], generation, result }
}

async function readPicture(confirmation: ObjectConfirmation, restoring: Restoring): Promise<Picture | null> {
  const { submission, view, query, sourceImage, requirementId } = confirmation
  // A submission goes before a view, and either goes before the query, because both name a view
  // whose digest can be checked.
  const seen = submission ?? view
  if (seen) return readSeen(seen.view_ref, seen.view_digest, restoring)
  if (!sourceImage || !query) return null
  const { library_version: version, source_result: source } = query
  if (source) return readResult(source, confirmation, restoring)
  if (!version) return null
  const thumbnail = await restoring.workbench.candidateImage(requirementId, version, sourceImage, 'preview')
  return { thumbnail, media: [sourceImage] }
}

/** After a restart: what was chosen, with its picture. Null when that can't be told any more. */
export async function restoreConfirmedTile(
  confirmation: AssetConfirmation,
  restoring: Restoring,
): Promise<PromoAssetTile | null> {
  const listed = restoring.tiles.find((tile) => isSameChoice(tile, confirmation))
  // A listed tile without a picture is passed over, so that the reads below can still find one for
  // it.
  if (listed && (listed.thumbnail || listed.displayImage)) return listed
  if (confirmation.kind !== 'object') return null
  const picture = await readPicture(confirmation, restoring)
  // Asked again because the image reads in between take time, and the page may have moved on since
  // their own check.
  if (!picture || !restoring.isCurrent()) return null
  const { tileKey: key, requirementId, name } = confirmation
  return { key, requirementId, name, origin: 'restored', state: 'ready', ...picture }
}
