import type { PromoAssetWorkbenchApi } from '../../workbench/api/create-asset-workbench-api'
import type { PromoLocalConfirmation } from '../../workbench/commands/local-confirmation'
import type { PromoCharacterRequest } from '../../workbench/records/character-request'
import type { PromoOperation } from '../../workbench/records/operation'
import type { PromoWorkspace } from '../../workbench/records/promo-workspace'
import type { PromoAssetTile, PromoStoryCandidate } from '../../workbench/tiles/asset-tile'
import type { PromoStageRequirement } from '../../workbench/tiles/stage-requirement'
import type { PromoAssetPreparation } from '../preparation/create-asset-preparation'

/** What the page knows, and what only the page can do. All of it is asked anew whenever it is needed. */
export interface PromoAssetWorkbenchOptions {
  controller(): PromoAssetWorkbenchApi | null
  workspace(): PromoWorkspace | null
  /** The prop or scene that is looked at. */
  requirement(): PromoStageRequirement | null
  /** The page is shown, and its production can be worked on. */
  active(): boolean
  prepared(): PromoAssetPreparation | null
  /** Grows whenever something was prepared. */
  preparedVersion(): number
  /** Differs with every reading of the whole page. */
  readRound(): unknown
  characters(): readonly PromoCharacterRequest[]
  /** Choices from before aren't accounted for yet. */
  restoring(): boolean
  /** A character's look is being settled. */
  characterPending(): boolean

  /** What was chosen on this phone for the requirement, and not sent yet. */
  stagedTile(): PromoAssetTile | null | undefined
  /** Keeps a choice on this phone. Throws when that can't be. */
  stageConfirmation(confirmation: PromoLocalConfirmation, tile: PromoAssetTile): void

  canAcceptReview(item: PromoStoryCandidate): boolean
  reviewAllowed(): boolean
  /** True when the server has taken it. */
  feedback(text: string): Promise<boolean>
  characterFeedback(request: PromoCharacterRequest, text: string): Promise<boolean>

  /** Puts it among the operations of the workspace, and reads that anew where the result is used or somebody must see it. */
  publishGeneration(operation: PromoOperation, mustReadAgain: boolean): void
  /** The server has taken an asset. */
  confirmed(): void
  handedOff(): void
  /** Reads everything anew. */
  changed(): Promise<unknown>
  /** Reads the workspace anew, then has the preview look for what was drawn. */
  progress(): Promise<unknown>
  /** The production may not be seen any more. */
  invalidated(failure: unknown): void
}
