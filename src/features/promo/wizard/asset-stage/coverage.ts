import type { PromoCoverageItem, PromoWorkspace } from '../../workbench/records/promo-workspace'
import type { PromoStageRequirement } from '../../workbench/tiles/stage-requirement'

/** By the ids of the requirements. */
export type StageCoverage = Readonly<Record<string, PromoCoverageItem['state'] | undefined>>

const isSettled = (state: PromoCoverageItem['state'] | undefined): boolean =>
  state === 'registered_bindable' || state === 'not_required'

interface CoverageFacts {
  workspace: PromoWorkspace | null
  /** What the person library knows of its characters. */
  persons: StageCoverage
  /** Its picture is being confirmed by itself. */
  isBeingConfirmed(requirementId: string): boolean
  isChosen(requirementId: string): boolean
  /** What was chosen on this phone, and not sent yet. */
  staged: ReadonlySet<string>
}

const withPersons = ({ workspace, persons }: Pick<CoverageFacts, 'workspace' | 'persons'>): StageCoverage => ({
  ...Object.fromEntries(workspace?.coverage.items.map((item) => [item.requirement_id, item.state]) ?? []),
  ...persons,
})

/** How far each requirement is, as the creator has left it. */
export function shownCoverage(facts: CoverageFacts): StageCoverage {
  const stateOf = ([id, state]: [string, StageCoverage[string]]): StageCoverage[string] => {
    if (state === 'not_required') return state
    if (facts.isBeingConfirmed(id)) return 'confirmed_pending_registration'
    return facts.isChosen(id) ? 'registered_bindable' : state
  }
  const shown = Object.entries(withPersons(facts)).map((entry) => [entry[0], stateOf(entry)] as const)
  const staged = [...facts.staged].map((id) => [id, 'registered_bindable'] as const)
  return Object.fromEntries([...shown, ...staged])
}

/** The server has a choice for everything that it needs one for. */
export function isAllBound(facts: Pick<CoverageFacts, 'workspace' | 'persons'>): boolean {
  const coverage = withPersons(facts)
  return (
    facts.workspace?.coverage.items.every((item) => !item.required || isSettled(coverage[item.requirement_id])) ?? false
  )
}

interface StepFacts {
  items: readonly PromoStageRequirement[]
  tab: number
  current: PromoStageRequirement | null
  coverage: StageCoverage
  /** The characters that somebody was chosen for. */
  confirmedRoles: readonly string[]
  isBeingConfirmed(requirementId: string): boolean
  charactersPreparing: string
}

/** The asset on show still needs a choice. */
export function isStepIncomplete({ current, coverage, ...facts }: StepFacts): boolean {
  if (!current) return facts.tab === 0 && facts.charactersPreparing !== ''
  const isOpen = (item: PromoStageRequirement): boolean =>
    item.separate && item.required !== false && !isSettled(coverage[item.id])
  if (current.kind !== 'character') return isOpen(current) && !facts.isBeingConfirmed(current.id)
  const ages = facts.items.filter((item) => item.kind === 'character' && item.entityRef === current.entityRef)
  return !facts.confirmedRoles.includes(current.entityRef) && ages.some(isOpen)
}

interface ReadinessFacts {
  visible: readonly PromoStageRequirement[]
  workspace: PromoWorkspace
  coverage: StageCoverage
  staged: ReadonlySet<string>
  /** Other persons were chosen since the assets were handed over last. */
  hasNewBindings: boolean
  isAllBound: boolean
}

/** All assets can be confirmed together. */
export function isConfirmationReady({ visible, workspace, coverage, staged, ...facts }: ReadinessFacts): boolean {
  const { requirements, capabilities, handoff_input: input } = workspace
  const { items, state, handoff } = workspace.coverage
  const isChosen = ({ required, requirement_id: id }: PromoCoverageItem): boolean =>
    !required || staged.has(id) || isSettled(coverage[id])
  if (capabilities.asset_confirmation_snapshot) {
    const characters = new Set(visible.filter(({ kind }) => kind === 'character').map((item) => item.entityRef))
    const ofCharacters = requirements.filter(
      (one) => one.kind.startsWith('character_') && characters.has(one.entity_ref),
    )
    const ids = new Set([...visible.map(({ id }) => id), ...ofCharacters.map((one) => one.requirement_id)])
    return items.filter((item) => ids.has(item.requirement_id)).every(isChosen)
  }
  if (staged.size > 0) return items.every(isChosen)
  if (facts.hasNewBindings) return facts.isAllBound
  return input !== null || (state === 'ready' && handoff !== null)
}

interface NextFacts {
  hasWorkspace: boolean
  isBlocked: boolean
  /** All assets were sent, and the server hasn't said yet what became of them. */
  hasPendingSnapshot: boolean
  isStepIncomplete: boolean
  hasNextStep: boolean
  /** Something is under way that must end before all assets are confirmed. */
  isWaiting: boolean
  isConfirmationReady(): boolean
}

export function isNextDisabled(facts: NextFacts): boolean {
  if (!facts.hasWorkspace || facts.isBlocked) return true
  if (facts.hasPendingSnapshot) return false
  if (facts.isStepIncomplete) return true
  return !facts.hasNextStep && (facts.isWaiting || !facts.isConfirmationReady())
}
