import type { PromoUseView } from '../../workbench/records/asset-use'
import { tileLibraryVersion, type PromoAssetTile } from '../../workbench/tiles/asset-tile'
import { generationStateText } from '../../workbench/tiles/generations'
import type { PromoStageRequirement } from '../../workbench/tiles/stage-requirement'
import { isPromoDependencyIssue } from '../../workbench/tiles/tile-query'
import { isSameVersion } from '../../workbench/records/fields'
import type { PromoConfirmationPanel, PromoPreparationContext } from '../preparation/preparation-types'

export interface PromoPreviewImage {
  key: string
  label: string
  /** Empty until it was read. */
  url: string
  /** It was seen. */
  loaded: boolean
  error: string
  /** It was read ahead, and is known to be a picture. */
  prepared: boolean
}

/** One candidate, as its creator looks at it. */
export interface PromoCandidatePreview {
  tile: PromoAssetTile
  requirement: PromoStageRequirement
  /** What the server would confirm. */
  view: PromoUseView | null
  images: readonly PromoPreviewImage[]
  /** "pending": the server still prepares the view. "waiting": nothing was drawn yet. */
  phase: 'loading' | 'ready' | 'failed' | 'pending' | 'waiting'
  definition: string
  message: string
  /** Another picture can be drawn after this one. */
  canModify: boolean
  readOnly: boolean
  /** It is the choice. */
  adopted: boolean
  /** Other assets must be confirmed first. */
  dependencyPending: boolean
  /** Names the panel that it was made of. */
  preparedStamp: string
}

export const previewImage = (key: string, url: string, more: Partial<PromoPreviewImage> = {}): PromoPreviewImage => ({
  key,
  url,
  label: '',
  loaded: false,
  error: '',
  prepared: false,
  ...more,
})

const hasFailed = ({ error }: PromoPreviewImage): boolean => error !== ''
const isSeen = (image: PromoPreviewImage): boolean => image.loaded && !hasFailed(image)
export const hasSeenImage = ({ images }: PromoCandidatePreview): boolean => images.some(isSeen)
export const areImagesUsable = ({ images }: PromoCandidatePreview): boolean =>
  images.every((image) => (image.prepared || image.loaded) && !hasFailed(image))

/** What one sees while there is nothing to confirm. */
export const emptyPreview = (tile: PromoAssetTile, requirement: PromoStageRequirement): PromoCandidatePreview => ({
  tile,
  requirement,
  view: null,
  images: [],
  phase: 'loading',
  definition: requirement.description,
  message: '',
  canModify: false,
  readOnly: false,
  adopted: false,
  dependencyPending: false,
  preparedStamp: '',
})

interface PreviewFacts {
  requirement: PromoStageRequirement
  context: PromoPreparationContext | null
  isChosen: boolean
  /** Pictures can be drawn after this one. */
  canDrawAfter: boolean
}

/** A choice that was made on this phone is there at once. */
export function previewOfStaged(tile: PromoAssetTile, { requirement, canDrawAfter }: PreviewFacts) {
  const image = previewImage(`local-${tile.key}`, tile.displayImage || tile.thumbnail, {
    loaded: true,
    label: tile.name,
  })
  return {
    ...emptyPreview(tile, requirement),
    images: [image],
    phase: 'ready',
    readOnly: true,
    adopted: true,
    canModify: canDrawAfter,
    definition: tile.generation?.description || requirement.description,
  } satisfies PromoCandidatePreview
}

/** Shows the small picture until there is more to see. */
export function previewOfListed(tile: PromoAssetTile, facts: PreviewFacts): PromoCandidatePreview {
  const { requirement, isChosen, canDrawAfter } = facts
  const url = tile.displayImage || tile.thumbnail
  return {
    ...emptyPreview(tile, requirement),
    images: url ? [previewImage(`display-${tile.key}`, url, { loaded: true, prepared: true, label: tile.name })] : [],
    phase: isChosen ? 'ready' : 'loading',
    definition: tile.review?.subject.definition || tile.generation?.description || requirement.description,
    readOnly: isChosen,
    adopted: isChosen,
    canModify: isChosen && canDrawAfter,
  }
}

function previewOfPanel(panel: PromoConfirmationPanel, facts: PreviewFacts): PromoCandidatePreview {
  const { requirement, context, isChosen, canDrawAfter } = facts
  const { tile, view, images, definition, mode, issue, fingerprint } = panel
  const isShownOnly = isChosen || (context?.state === 'ready' && mode === 'browse' && isPromoDependencyIssue(issue))
  const phases = { blocked: 'failed', browse: 'loading', confirm: 'ready' } as const
  return {
    ...emptyPreview(tile, requirement),
    view,
    definition,
    preparedStamp: fingerprint,
    images: images.map(({ key, url, label }) => previewImage(key, url, { label, prepared: true })),
    phase: isShownOnly ? 'ready' : phases[mode],
    readOnly: isShownOnly,
    adopted: isChosen,
    canModify: isChosen ? canDrawAfter : mode === 'confirm' && !isShownOnly,
  }
}

/** For what isn't among the tiles that can be confirmed. Null when there is nothing to show. */
export function previewOfOther(tile: PromoAssetTile, facts: PreviewFacts): PromoCandidatePreview | null {
  const { requirement, context, isChosen, canDrawAfter } = facts
  const panels = [...(context?.previews.values() ?? [])]
  const panel =
    context?.previews.get(tile.key) ??
    panels.find((one) => isSameVersion(tileLibraryVersion(one.tile), tileLibraryVersion(tile)))
  if (panel) return previewOfPanel(panel, facts)

  const { key, name: label, thumbnail } = tile
  const empty = emptyPreview(tile, requirement)
  if (isChosen && thumbnail) {
    const images = [previewImage(`selected-${key}`, thumbnail, { label, prepared: true })]
    return { ...empty, images, phase: 'ready', readOnly: true, adopted: true, canModify: canDrawAfter }
  }
  if (tile.state === 'ready') {
    const images = thumbnail ? [previewImage(key, thumbnail, { label })] : []
    return { ...empty, images, phase: context?.state === 'ready' ? 'failed' : 'loading' }
  }
  const { generation, result } = tile
  if (!generation || result) return null
  return {
    ...empty,
    phase: 'waiting',
    definition: generation.description,
    message: generationStateText(generation),
  }
}

interface PanelFacts {
  bindingRevision: number
  /** Something was chosen on this phone for the same requirement. */
  hasStaged: boolean
}

/** A candidate can be confirmed as soon as its panel is there. What was already seen counts as seen. */
export function withPanel(
  preview: PromoCandidatePreview,
  { tile, view, images, definition, mode, issue, fingerprint }: PromoConfirmationPanel,
  { bindingRevision, hasStaged }: PanelFacts,
): PromoCandidatePreview {
  const isFresh = !preview.adopted
  const dependencyPending = isFresh && isPromoDependencyIssue(issue)
  /** It is the server's choice, and would replace the one on this phone. */
  const canReturn = isFresh && issue === null && tile.selection?.binding_revision === bindingRevision && hasStaged
  const prepared = images.map(({ key, url, label }) => {
    const seen = preview.images.find((image) => image.url === url && isSeen(image))
    return previewImage(seen?.key ?? key, url, { label, prepared: true, loaded: seen !== undefined })
  })
  return {
    ...preview,
    view,
    definition,
    preparedStamp: fingerprint,
    message: '',
    dependencyPending,
    phase: mode === 'blocked' ? 'failed' : 'ready',
    canModify: mode === 'confirm',
    readOnly: mode === 'browse' && !dependencyPending && !canReturn,
    images: mode !== 'blocked' && prepared.length > 0 ? prepared : preview.images,
  }
}
