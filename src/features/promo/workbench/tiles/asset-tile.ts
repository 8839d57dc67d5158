import type { PromoCandidatePage, PromoUseView } from '../records/asset-use'
import type { PromoCharacterRequest } from '../records/character-request'
import { isSameVersion, type PromoMediaRef, type PromoRequirementKind, type PromoVersionRef } from '../records/fields'
import type { PromoOperation } from '../records/operation'
import type { PromoSelectedAsset } from '../records/promo-workspace'
import type { PromoAssetKind } from './stage-requirement'

export type PromoLibraryCandidate = PromoCandidatePage['items'][number]
export type PromoGenerationCandidate = PromoOperation['candidates'][number]

/** The picture that a story brings along itself. */
export interface PromoStoryCandidate {
  package_ref: string
  item_ref: string
  subject_digest: string
  subject: { kind: PromoRequirementKind; definition: string; media: PromoMediaRef[] }
}

/** One picture that can be chosen for a requirement, wherever it comes from. */
export interface PromoAssetTile {
  /** Unique among the tiles of one requirement. */
  key: string
  requirementId: string
  name: string
  /** "restored": rebuilt from what was kept of an earlier choice. */
  origin: 'character' | 'library' | 'result' | 'review' | 'restored'
  state: 'ready' | 'waiting' | 'failed'
  /** Empty until it was read. */
  thumbnail: string
  thumbnailFailed?: boolean
  /** Larger than the thumbnail. */
  displayImage?: string
  media: PromoMediaRef[]
  character?: PromoCharacterRequest
  library?: PromoLibraryCandidate
  selection?: PromoSelectedAsset
  generation?: PromoOperation
  /** Missing while nothing was drawn yet. */
  result?: PromoGenerationCandidate
  review?: PromoStoryCandidate
  /** What an earlier choice was about to confirm. */
  frozenView?: PromoUseView
}

export const tileLibraryVersion = ({ library, selection }: PromoAssetTile): PromoVersionRef | undefined =>
  library?.library_version ?? selection?.library_version

export const resultTileKey = (
  operationKey: string,
  { candidate_set_ref: set, candidate_key: candidate }: PromoGenerationCandidate,
): string => `result-${operationKey}-${set}-${candidate}`

type MediumContent = Pick<PromoMediaRef, 'sha256' | 'byte_count'>

export const mediaContentKey = (medium: MediumContent, kind: PromoAssetKind): string =>
  [kind, medium.sha256, medium.byte_count].join(':')

export const mediaVersionKey = (
  medium: MediumContent & Pick<PromoMediaRef, 'media_version_ref'>,
  kind: PromoAssetKind,
): string => `${medium.media_version_ref}:${mediaContentKey(medium, kind)}`

const isSameMedium = (one: PromoMediaRef, other: PromoMediaRef | undefined): boolean =>
  one.media_version_ref === other?.media_version_ref &&
  one.sha256 === other.sha256 &&
  one.byte_count === other.byte_count &&
  (one.role ?? 'main') === (other.role ?? 'main')

type TileMedia = Pick<PromoAssetTile, 'requirementId' | 'media'>

/** Both show the same pictures, in the same order. */
export const sameTileMedia = (one: TileMedia, other: TileMedia): boolean =>
  one.requirementId === other.requirementId &&
  one.media.length > 0 &&
  one.media.length === other.media.length &&
  one.media.every((medium, at) => isSameMedium(medium, other.media[at]))

/** Takes over what was read already of the same pictures. */
export const fillTileImages = (tile: PromoAssetTile, known: PromoAssetTile): PromoAssetTile =>
  sameTileMedia(tile, known)
    ? { ...tile, thumbnail: tile.thumbnail || known.thumbnail, displayImage: tile.displayImage || known.displayImage }
    : tile

/** Keeps pictures that were read already when a list is built anew. */
export const carryTileImages = (tile: PromoAssetTile, earlier: PromoAssetTile | null | undefined): PromoAssetTile =>
  earlier && isSameVersion(tileLibraryVersion(tile), tileLibraryVersion(earlier)) ? fillTileImages(tile, earlier) : tile
