import { isPointsInsufficientError } from '@/features/create/billing/points-shortfall'
import type { PromoCreationRecord } from '../../creations/creation-record'
import { promoRequirementRows } from '../../creations/preparation'
import type { PromoPreparationClient } from '../../creations/preparation-client/create-preparation-client'
import { toPromoServiceError, type PromoServiceError } from '../../creations/promo-service-error'
import { ASSET_TABS } from '../../workbench/tiles/stage-requirement'
import type { FlowCore, FlowOf } from './flow-core'

type Own = 'production' | 'isPreparationPending' | 'hasFailed' | 'pageError' | 'tab' | 'itemRef' | 'comment'
type Step = (client: PromoPreparationClient) => Promise<PromoCreationRecord | null>

interface StepOptions {
  /** Shows the asset again that its creator had last said something about. */
  restores?: boolean
  /** Nobody has asked for it: a failure is only told when something waits for an answer. */
  isSilent?: boolean
  /** How many points the step needs, null when that isn't known. */
  requiredPoints?: number | null
}

/** "nothing": there is no production, and nothing went wrong. */
export type StepOutcome = 'done' | 'nothing' | 'failed'

interface ProductionParts {
  core: FlowCore
  flow: FlowOf<Own>
  /** The server no longer tells of the production. */
  noteDenied(error: PromoServiceError): Promise<void>
  notePolicyChange(): Promise<void>
  noteShortage(required: number | null): Promise<void>
  /** A step has ended, however it went. */
  settled(): void
}

export type FlowProduction = ReturnType<typeof createFlowProduction>

/** The steps of a production that the preparation client takes, one at a time, and the record that they lead to. */
export function createFlowProduction({ core, flow, ...parts }: ProductionParts) {
  const running = core.createBusyFlag()
  /** Somebody has asked for what is running. What is read by itself keeps nobody from anything. */
  const awaited = core.createBusyFlag()
  /** The client takes one step at a time. A page that was hidden may be back before the last one is answered. */
  const lastCalls = new WeakMap<PromoPreparationClient, Promise<unknown>>()

  function apply(production: PromoCreationRecord, restores = false): void {
    flow.production = production
    flow.isPreparationPending = flow.client?.pending() ?? false
    const rows = promoRequirementRows(production)
    if (restores) {
      const draft = flow.client?.pendingDraft() ?? production.draft
      flow.itemRef = draft.item_ref
      flow.comment = draft.comment
    }
    const selected = rows.find((row) => row.itemRef === flow.itemRef)
    if (selected && restores) flow.tab = ASSET_TABS.indexOf(selected.kind)
    flow.itemRef = (selected ?? rows.find((row) => row.kind === ASSET_TABS[flow.tab]))?.itemRef ?? null
  }

  function call(client: PromoPreparationClient, step: Step, isCurrent: () => boolean) {
    const former = lastCalls.get(client) ?? Promise.resolve()
    const answer = former.then(() => (isCurrent() ? step(client) : null))
    lastCalls.set(
      client,
      answer.catch(() => undefined),
    )
    return answer
  }

  async function run(step: Step, { restores, isSilent, requiredPoints }: StepOptions = {}): Promise<StepOutcome> {
    const { client } = flow
    if (!client || (isSilent ? running : awaited).isOn()) return 'failed'
    const isCurrent = core.capture('client')
    const ends = (isSilent ? [running] : [running, awaited]).map((flag) => flag.begin())
    flow.hasFailed = false
    if (!isSilent) flow.pageError = ''
    try {
      const production = await call(client, step, isCurrent)
      if (!isCurrent()) return 'failed'
      if (!production) return 'nothing'
      apply(production, restores)
      flow.hasFailed = false
      // What they have said of a candidate is sent again only by its creator, who is shown the button with this.
      const said = client.pendingDraft()?.pending ?? production.draft.pending
      flow.pageError = said ? toPromoServiceError(null).message : ''
      return 'done'
    } catch (error) {
      if (isCurrent()) await fail(client, toPromoServiceError(error), { isSilent, requiredPoints })
      return 'failed'
    } finally {
      ends.forEach((end) => end())
      if (isCurrent()) parts.settled()
    }
  }

  async function fail(client: PromoPreparationClient, failure: PromoServiceError, options: StepOptions): Promise<void> {
    const { isSilent, requiredPoints } = options
    if (failure.serverCode === 'promo_review_points_policy_changed') return parts.notePolicyChange()
    if (requiredPoints !== undefined && isPointsInsufficientError(failure)) return parts.noteShortage(requiredPoints)
    flow.hasFailed = true
    if (failure.kind === 'forbidden') return parts.noteDenied(failure)
    const latest = client.snapshot()
    if (latest) apply(latest)
    flow.isPreparationPending = client.pending()
    if (!isSilent || flow.isPreparationPending) flow.pageError = failure.message
  }

  return {
    run,
    apply,
    isRunning: running.isOn,
    isAwaited: awaited.isOn,
    drop(): void {
      running.drop()
      awaited.drop()
    },
  }
}
