import type { DirectionPreview, LoopDisplay } from '../../chat/loop/loop-display'
import type { AssetReadTarget } from '../../chat/writing/contract-card'
import type { AssetStage, CreationProject } from '../../project/creation-project'
import type { ReviewSnapshot } from '../../project/review-items'
import type { StageAdvance } from '../../project/stage-advance'

/** What became of a story's direction, at the end of the talk. */
export interface LoopPanelView {
  readonly display: LoopDisplay
  readonly direction: DirectionPreview | null
  readonly busy: boolean
  /** The background comes before the characters. */
  readonly backgroundNext: boolean
  readonly isNextOpen: boolean
}

export interface LoopPanelOperations {
  confirm(): void
  generateBackground(): void
  generateCharacters(): void
  recover(): void
  backToInterview(): void
}

/** Summaries that are confirmed one by one. */
export interface ReviewPanelView {
  readonly project: CreationProject
  readonly busy: boolean
  readonly largeAssetHint: boolean
  readonly error: string | null
  readonly retryLabel: string | null
}

export interface ReviewPanelOperations {
  confirm(snapshot: ReviewSnapshot): void
  prepare(stage: AssetStage, assetRevisionId: string): void
  select(stage: AssetStage): void
  expand(stage: AssetStage): void
  viewAll(): void
  dismissHint(): void
  retry(): void
  refresh(): void
}

/** The next step of a story. */
export interface StageAdvanceView extends Readonly<StageAdvance> {
  readonly busy: boolean
}

/** What is being made just now, or what went wrong. */
export interface StoryStandingView {
  readonly text: string
  readonly isMaking: boolean
  readonly retryLabel: string | null
  readonly busy: boolean
}

/** What an action of a card is about. */
export interface AssetActionDetails {
  chapterId?: string
  methodId?: string
  reviewedHash?: string
  /** Confirms the open chapters on the way. */
  confirmAllChapters?: true
}

export interface AssetsDrawerView {
  readonly visible: boolean
  readonly assetsView: AssetReadTarget | null
  readonly project: CreationProject | null
  /** The direction that was proposed, while there is no project. */
  readonly directionPreview: DirectionPreview | null
  readonly storyTitle: string
  readonly focusLabel: string
  readonly completedNovel: boolean
  readonly novelGenerating: boolean
  readonly busy: boolean
  readonly error: string | null
  readonly retryLabel: string | null
  readonly readinessHint: string | null
}

export interface AssetsDrawerOperations {
  close(): void
  back(): void
  viewChange(stage: AssetStage, chapterId?: string): void
  action(kind: string, stage: AssetStage, details?: AssetActionDetails): void
  retry(): void
  refresh(): void
}

/** All that the chat shows of the story in the making. A panel that is null isn't shown. */
export interface StoryView {
  readonly loop: LoopPanelView | null
  readonly review: ReviewPanelView | null
  readonly standing: StoryStandingView | null
  readonly stageAdvance: StageAdvanceView | null
  readonly assets: AssetsDrawerView
  /** Grows with each step that its teller takes. What comes of it stands at the end of the chat. */
  readonly stepsTaken: number
}

export interface StoryOperations {
  readonly loop: LoopPanelOperations
  readonly review: ReviewPanelOperations
  readonly assets: AssetsDrawerOperations
  advanceStage(): void
  /** Shows the asset that the next step is about. */
  viewStage(): void
}
