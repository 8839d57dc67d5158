import type { ContractCard } from '../../chat/writing/contract-card'
import type { CompletedStory } from './outcome/completed-story'
import type { ShownShortfall } from './points/points-shortage'

/** How the writing of a story has ended. */
export interface WritingNoticeView {
  readonly title: string
  readonly state: 'done' | 'failed' | 'unknown'
  readonly activity: string
  readonly metadata: string
  readonly canPreview: boolean
  readonly retryable: boolean
  /** An interview has led to the story, so it has no contract here: it is ordered again from its outline. */
  readonly hasOutline: boolean
  readonly busy: boolean
  /** How the recovery of the reply before stands. */
  readonly retryRecoveryState: string
}

export interface WritingWindowView {
  readonly visible: boolean
  readonly phase: 'progress' | 'success'
  readonly state?: 'running' | 'done' | 'failed'
  readonly flightVisible: boolean
  readonly launchMode: boolean
  readonly productMode: boolean
  readonly activityLabel: string
}

/** All that the page shows of a story that is written in the background. What is null isn't shown. */
export interface WritingView {
  readonly contract: ContractCard | null
  readonly contractBusy: boolean
  readonly readinessHint: string | null
  readonly completed: CompletedStory | null
  /** A finished story has its place among the words of the chat; all other news stands at their end. */
  readonly manuscript: { readonly key: string; readonly timestamp: number } | null
  readonly notice: WritingNoticeView | null
  readonly window: WritingWindowView
  readonly shortfall: ShownShortfall | null
}

export interface WritingOperations {
  confirmContract(): void
  dismissContract(): void
  /** Opens the finished story, or the list of all. */
  openStory(): void
  openOutline(): void
  /** Asks for a new contract after a writing has failed. */
  retryWriting(): void
  /** Finds out how the reply before ended. */
  confirmReply(): void
  /** Somebody has seen that their story is complete. */
  completedPresented(assetId: string): void
  closeWindow(): void
  buyPoints(): void
  closeShortfall(): void
}
