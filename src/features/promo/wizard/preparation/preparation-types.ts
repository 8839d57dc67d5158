import type { PromoAssetWorkbenchApi } from '../../workbench/api/create-asset-workbench-api'
import type { PromoCandidatePage, PromoUseView } from '../../workbench/records/asset-use'
import type { PromoCharacterRequest } from '../../workbench/records/character-request'
import type { PromoMediaRef } from '../../workbench/records/fields'
import type { PromoWorkspace } from '../../workbench/records/promo-workspace'
import type { PromoAssetTile, PromoStoryCandidate } from '../../workbench/tiles/asset-tile'
import type { PromoStageRequirement } from '../../workbench/tiles/stage-requirement'

/** A small picture, or one that fills the screen. */
export type PromoRenditionSize = true | 'preview'

export interface PromoPreparationDependencies {
  api: Pick<
    PromoAssetWorkbenchApi,
    | 'assertCurrent'
    | 'pending'
    | 'inputDraft'
    | 'rememberGeneratedChoice'
    | 'candidates'
    | 'candidateImage'
    | 'resultImage'
    | 'useViewImage'
    | 'prepareSnapshot'
    | 'lookupView'
  >
  /** The page still works with this production. */
  current(): boolean
  /** Something that is shown has changed. */
  changed(): void
  /** The production may not be seen any more. */
  invalidated(failure: unknown): void
  reviewImage(item: PromoStoryCandidate, medium: PromoMediaRef, size: PromoRenditionSize): Promise<string>
  characterImage(request: PromoCharacterRequest, role: string): Promise<string>
}

/** What the page knows of a production. */
export interface PromoPreparationState {
  workspace: PromoWorkspace
  requirements: readonly PromoStageRequirement[]
  characters: readonly PromoCharacterRequest[]
  reviews: readonly PromoStoryCandidate[]
  /** Rises with every entry, for servers that don't say when the library has changed. */
  entryRevision?: number
  /** First pages that came with the entry, by requirement. */
  seedPages?: ReadonlyMap<string, PromoCandidatePage>
}

/** The row of pictures for one requirement. */
export interface PromoCandidateDisplay {
  state: 'loading' | 'ready' | 'failed'
  tiles: PromoAssetTile[]
  /** What the server has taken for it. */
  selected: PromoAssetTile | null
  /** There may be further ones. */
  more: boolean
  moreState: null | 'loading' | 'failed'
  error: unknown
}

export interface PromoPanelImage {
  key: string
  label: string
  url: string
}

/** One candidate as it is confirmed. */
export interface PromoConfirmationPanel {
  tile: PromoAssetTile
  view: PromoUseView | null
  images: PromoPanelImage[]
  definition: string
  /** "browse": it can only be looked at. */
  mode: 'confirm' | 'blocked' | 'browse'
  /** A code of the server, "view-not-ready", "pending-original", or a failure. */
  issue: unknown
  /** The stamp of the requirement for which it was made. Under any other it is out of date. */
  fingerprint: string
}

/** Prepares the panel of one tile. */
export interface PanelJob {
  identity: string
  isPriority: boolean
  /** Somebody has asked again for what can be confirmed, and is told what went wrong. */
  isRetry: boolean
  promise: Promise<PromoConfirmationPanel | 'binding-changed' | null>
}

export type PromoPanelState = 'loading' | 'ready' | 'waiting' | 'failed'

/** All that was prepared for one requirement. It is replaced as soon as anything changes that it depends on. */
export interface PromoPreparationContext {
  readonly requirement: PromoStageRequirement
  /** Differs when anything differs that the preparation depends on. */
  readonly stamp: string
  state: PromoPanelState
  displayState: PromoCandidateDisplay
  /** An earlier display can be shown until this one is ready. */
  readonly retainedDisplay: boolean
  /** By the keys of their tiles. */
  previews: Map<string, PromoConfirmationPanel>
  error: unknown
  page: PromoCandidatePage | null
  usedCursors: ReadonlySet<string>
  /** How often views that the server still prepares were asked for again. */
  attempts: number
  jobs: Map<string, PanelJob>
  /** The panels that are being prepared together. */
  request?: Promise<void>
  displayRequest?: { isBackground: boolean; promise: Promise<boolean> }
}
