/*
 * Declares the set of wizard parts that is handed around as one object, so that a part can reach
 * its neighbours by name. The imports are types alone, which keeps this module from loading any
 * part at run time, even where parts refer to each other. A part that needs more extends the
 * interface, as the exit does with `steps` and `lifecycle`.
 */
import type { PersonLibraryController } from '../../characters/use-person-library'
import type { ImagePicker } from '@/features/images/use-image-picker'
import type { StageInspection } from '../asset-stage/stage-inspection'
import type { StageNavigation } from '../asset-stage/stage-navigation'
import type { PromoAssetWorkbench } from '../object-assets/use-promo-asset-workbench'
import type { FlowAdvance } from './advance'
import type { FlowBatch } from './batch'
import type { FlowBindings } from './bindings'
import type { FlowCharacterReview } from './character-review'
import type { FlowDisplays } from './entry-display'
import type { FlowEntry } from './entry'
import type { FlowCore } from './flow-core'
import type { PromoOpening } from './opening'
import type { FlowPictures } from './picture-viewer'
import type { FlowPointsPart } from './points'
import type { FlowPolling } from './polling'
import type { FlowProduction } from './production'
import type { FlowRecovery } from './recovery'
import type { FlowSheets } from './sheets'
import type { FlowStaging } from './staged-choices'
import type { FlowStart } from './start'
import type { FlowUses } from './uses-check'
import type { FlowVideoStart } from './video-start'
import type { FlowWorkspace } from './workspace'

/** The parts of the wizard that know no others: each is given what it needs of its neighbours. */
export interface FlowBase {
  /**
   * Has to be the same instance for all parts of one wizard: captures and busy flags compare
   * against the visit count held inside it.
   */
  core: FlowCore
  opening: PromoOpening
  sheets: FlowSheets
  /** Asks for photos. */
  picker: ImagePicker
  /** Shows pictures in full. */
  pictures: FlowPictures

  points: FlowPointsPart
  production: FlowProduction
  start: FlowStart
  workspace: FlowWorkspace
  uses: FlowUses
  recovery: FlowRecovery
  /**
   * Its retry timer can outlast a reading, so leaving the page has to stop it.
   */
  entry: FlowEntry

  bindings: FlowBindings
  review: FlowCharacterReview
  displays: FlowDisplays
  navigation: StageNavigation
  inspection: StageInspection
  objects: PromoAssetWorkbench
  persons: PersonLibraryController

  staging: FlowStaging
  batch: FlowBatch
  advance: FlowAdvance
  video: FlowVideoStart
  polling: FlowPolling

  /** For failures that nobody waits for. */
  noteFailure(error: unknown): void
}
