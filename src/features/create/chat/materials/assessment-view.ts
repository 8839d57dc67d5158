import type { MaterialDimension, MaterialRichness } from './material-assessment'

/** What an assessment of the material comes to. */
export type MaterialAssessmentOutcome =
  | 'idle'
  | 'requesting'
  | 'idempotent_replay'
  | 'request_failed'
  | 'system_retry'
  | 'system_wait'
  | 'needs_key_confirmation'
  | 'ineligible'
  | 'optional_deepen'
  | 'ready_for_card'

/** How well one side of the story is covered. */
export interface DimensionView {
  key: MaterialDimension
  label: string
  coverage: MaterialRichness | ''
  rawEvidence: string
  evidence: string
  rawGaps: string
  gaps: string
  suggestedFollowUps: string
  verdictText: string
}
