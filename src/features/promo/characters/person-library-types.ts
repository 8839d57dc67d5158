import type { PromoMediaRef, PromoVersionRef } from '../workbench/records/fields'
import type { PromoSourceResult } from '../workbench/commands/intent'
import type { PromoPictureSize } from '../workbench/controller/pictures'
import type { PromoWorkspace } from '../workbench/records/promo-workspace'
import type { PersonGenerationOutcome } from './generated-persons'
import type { PersonWorkbenchClient } from './person-client'
import type { PeriodChoice } from './person-operations'
import type {
  GenerationCandidate,
  PersonGenerationJob,
  PersonPreparation,
  PersonRecord,
  PersonUse,
  PersonUseView,
} from './person-records'

export interface PersonPreviewImage {
  key: string
  url: string
  loaded: boolean
  failed: boolean
  /** Fetches the whole picture. */
  readOriginal?(): Promise<string>
  /** Whether it still belongs to what was chosen. */
  current?(): boolean
}

export interface PersonPreviewPeriod {
  id: string
  label: string
  /** The role needs it. */
  required: boolean
  definition: string
  state: 'loading' | 'missing' | 'ready' | 'failed'
  images: PersonPreviewImage[]
  source?: { library?: PromoVersionRef; result?: PromoSourceResult; media: PromoMediaRef[] }
}

/** The person who is looked at for a role. */
export interface PersonPreview {
  personId: string
  name: string
  roleId: string
  periods: PersonPreviewPeriod[]
  /** Where it comes from: the library, a preparation, or a view of what will be confirmed. */
  person?: PersonRecord
  preparation?: PersonPreparation
  view?: PersonUseView
  /** What is being done with this person. */
  operation?: PersonUse
  /** The key of the generation that drew the person. */
  sourceGeneration?: string
  /** Shows what was chosen, and offers no choice. */
  readOnly?: true
  /** The label at which the sheet opens. */
  initialPeriod?: string
  loading: boolean
  readFailed?: boolean
  message: string
}

interface SnapshotPeriod {
  period_id: string
  label: string
  definition: string
  source: PeriodChoice
  media: { sha256: string; byte_count: string; role: string }[]
}

export type PersonSnapshotSource = { person_id: string; display_name: string; periods: SnapshotPeriod[] } & (
  | { kind: 'prepared'; preparation_ref: string }
  | {
      kind: 'library'
      composition_ref?: string
      composition_revision: number
      base_library: PromoVersionRef | null
    }
)

/** Somebody who was confirmed for a role on this phone, until all choices are sent together. */
export interface StagedPersonConfirmation {
  kind: 'person'
  operationKey: string
  roleId: string
  personId: string
  name: string
  /** How often something was chosen for each requirement when the creator looked. */
  bindingRevisions: Record<string, number>
  garmentRevisions?: Record<string, number>
  imageFingerprint: string
  /** One of these three says what was seen. */
  view?: { view_ref: string; view_digest: string }
  generation?: { operationKey: string; preparationRef: string; choices?: Record<string, PeriodChoice> }
  composition?: { revision: number; base: PromoVersionRef | null }
  snapshotSource?: PersonSnapshotSource
}

/** What is under way in the sheet. */
export interface PersonSheetAction {
  kind: 'confirm' | 'complete'
  /** The preview it began with. */
  token: number
  role: string
  person: string
  /** Empty until it has a key. */
  operation: string
}

/** One look at what the server has made of everything that is under way. */
export interface RecoveryRound {
  /** The creator has asked for it: what was interrupted is sent again. Otherwise nothing is sent. */
  isForced: boolean
  isCurrent(): boolean
  /** Only this operation matters. */
  onlyKey?: string
  /** What is paused may go on, also when only one operation matters. */
  mayResend?: boolean
  /** Only looks once more at what was drawn. */
  isRetry?: boolean
}

export type FormGenerationOutcome = PersonGenerationOutcome | 'image-unavailable' | 'selection-unavailable'

/** What the page of the wizard gives to its persons. */
export interface PersonLibraryContext {
  /** Empty before there is one. */
  productionId(): string
  owner(): string
  /** While it is true, persons may be read and changed. */
  active(): boolean
  /** Whether the assets are on the screen. Until then the wizard says what is read. */
  entryPresented(): boolean
  /** Null once the assets were shown. */
  entryScopeRevision(): string | null
  /** The character on the screen. */
  role(): { entityRef: string; name: string } | null
  workspace(): PromoWorkspace | null
  runtime(productionId: string, owner: string): PersonWorkbenchClient
  stagedPerson(roleId: string): StagedPersonConfirmation | null | undefined
  stageConfirmation(confirmation: StagedPersonConfirmation): void | Promise<void>
  bindingChanged(): void
  generationStarted(operationKey: string): void
  generationFinished(operationKey: string, outcome: FormGenerationOutcome): void
  /** Gives the data address of a picture that was drawn. With `true` it is the small cover. */
  generationImage(job: PersonGenerationJob, candidate: GenerationCandidate, size: PromoPictureSize): Promise<string>
  formOpen(): boolean
  previewHidden(): boolean
  /** Reads anew what is chosen. */
  refreshBindings(): Promise<void>
  /** Hears that the production can't be reached any more, after all persons were cleared away. */
  invalidated(failure: unknown): void
}
