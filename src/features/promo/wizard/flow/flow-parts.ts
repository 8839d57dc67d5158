/*
 * Completes FlowBase into the one record that the join functions and the screen receive. Many
 * parts look each other up in it at the moment of a call, so parts that need one another can still
 * be created one after the other.
 */
import type { AssetFacts } from './asset-facts'
import type { FlowForm } from './asset-form'
import type { AssetSide } from './asset-side'
import type { FlowExit } from './exit'
import type { FlowBase } from './flow-base'
import type { FlowLifecycle } from './lifecycle'
import type { FormSubmission } from './form-submission'
import type { PersonRuns } from './person-runs'
import type { FlowProductionSteps } from './production-steps'
import type { FlowRegeneration } from './regeneration'

/** All parts of the wizard. They call each other only once all are there. */
export interface FlowParts extends FlowBase {
  facts: AssetFacts
  assets: AssetSide
  steps: FlowProductionSteps
  form: FlowForm
  submission: FormSubmission
  regeneration: FlowRegeneration
  personRuns: PersonRuns
  exit: FlowExit
  lifecycle: FlowLifecycle
}
