import type { PromoOperation } from '../../workbench/records/operation'
import type { PromoAssetTile } from '../../workbench/tiles/asset-tile'
import type { PromoStageRequirement } from '../../workbench/tiles/stage-requirement'
import type { StageCoverage } from './coverage'
import type { PromoObjectImageNames } from './image-names'
import type { StageChoices } from './shown-choices'

/** All that the screen of the assets is given. */
export interface AssetStageFacts {
  title: string
  tab: number
  itemRef: string | null
  furthestTab: number
  requirements: readonly PromoStageRequirement[]
  /** The server has said what the video needs. */
  known: boolean
  /** What holds up the characters. */
  charactersPreparing: string
  coverage: StageCoverage
  /** The characters that somebody was chosen for. */
  confirmedRoles: readonly string[]
  choices: StageChoices
  /** Of the asset on the screen. */
  choice: PromoAssetTile | null
  /** The picture that the server has prepared, and what there is to say of it. */
  defaultChoice: PromoAssetTile | null
  defaultStatus: string
  /** The first picture becomes the choice by itself, and this is how far that is. */
  cardConfirmation: 'pending' | 'blocked' | 'retry' | null
  confirmingChoice: PromoAssetTile | null

  tiles: readonly PromoAssetTile[]
  listState: 'loading' | 'ready' | 'failed'
  more: boolean
  moreState: null | 'loading' | 'failed'
  objectImageNames: PromoObjectImageNames
  activeGeneration: PromoOperation | null
  backgroundGenerating?: boolean

  automaticObjectAssets?: boolean
  objectPreparationStatus?: string

  busy?: boolean
  handoffPhase?: 'idle' | 'checking' | 'confirming'
  /** Something must be settled before anything new can begin. */
  pending?: boolean
  operationPending?: boolean
  personPending?: boolean
  usePending?: boolean
  /** What is pending waits for somebody to ask for it. */
  paused?: boolean
  personGenerationRecovery?: boolean
  recoverLabel?: string
  previewOpen?: boolean

  /** Only whether there is any counts. */
  status: string
  loading?: boolean
  loadError: string
  nextDisabled?: boolean
  previousAvailable?: boolean
  /** Grows with every choice that the server has taken. */
  feedbackKey?: number
}

export const isHandingOver = ({ handoffPhase = 'idle' }: AssetStageFacts): boolean => handoffPhase !== 'idle'
export const isStageLocked = (facts: AssetStageFacts): boolean => facts.busy === true || isHandingOver(facts)
export const isStageCovered = ({ loading, loadError }: AssetStageFacts): boolean => loading === true || loadError !== ''

export const currentItem = ({ requirements, itemRef }: AssetStageFacts): PromoStageRequirement | null =>
  requirements.find((item) => item.itemRef === itemRef) ?? null

export const isItemConfirmed = (
  { coverage, confirmedRoles }: AssetStageFacts,
  { id, kind, entityRef }: PromoStageRequirement,
): boolean => coverage[id] === 'registered_bindable' && (kind !== 'character' || confirmedRoles.includes(entityRef))

export const isStageGenerating = ({ backgroundGenerating, activeGeneration }: AssetStageFacts): boolean =>
  backgroundGenerating === true || ['preparing', 'queued', 'running', 'waiting'].includes(activeGeneration?.state ?? '')

export const activeChoice = ({ cardConfirmation, confirmingChoice, choice }: AssetStageFacts): PromoAssetTile | null =>
  cardConfirmation ? confirmingChoice : choice
export const shownChoice = (facts: AssetStageFacts): PromoAssetTile | null =>
  activeChoice(facts) ?? (facts.cardConfirmation ? null : facts.defaultChoice)
