/*
 * Works out what the asset step can show and permit from the shared flow and the parts that hold
 * persons, objects, staged choices and reviews. The computeds build on one another: requirements
 * give the visible and current items, these give coverage and the first asset, and from them come
 * the flags that block, hold up or allow the next step. It keeps no state of its own, so a change
 * in any reactive source shows at the next read. The result is unwrapped, so other parts read
 * facts.current without .value.
 */
import { computed, proxyRefs, type ComputedRef } from 'vue'
import { promoPreparationStatus } from '../../creations/preparation'
import type { PromoStageRequirement } from '../../workbench/tiles/stage-requirement'
import {
  isAllBound,
  isConfirmationReady,
  isNextDisabled,
  isStepIncomplete,
  shownCoverage,
} from '../asset-stage/coverage'
import { firstAssetOf, firstAssetStatus, firstAssetTile, isFirstAssetStillDrawn } from '../asset-stage/first-asset'
import {
  buildPromoStageRequirements,
  charactersPreparingMessage,
  visibleStageRequirements,
} from '../asset-stage/requirements'
import { shownChoices } from '../asset-stage/shown-choices'
import { nextPlace } from '../asset-stage/steps'
import { isRoundTimedOut } from './billing-texts'
import type { FlowBase } from './flow-base'

export type AssetFacts = ReturnType<typeof createAssetFacts>

/** Everything about the assets that follows from what the parts of the wizard know. */
export function createAssetFacts(parts: FlowBase) {
  const { core, sheets } = parts
  const { flow } = core
  const first = () => flow.production?.first_assets
  const operations = () => flow.workspace?.operations ?? []

  const items = computed(() => (flow.production ? buildPromoStageRequirements(flow.production, flow.workspace) : []))
  const visible = computed(() => visibleStageRequirements(items.value, flow.workspace))
  // Null while the flow's itemRef matches no requirement. The object below is then null as well,
  // because it falls through to this same value.
  const current = computed(() => items.value.find(({ itemRef }) => itemRef === flow.itemRef) ?? null)
  /** A prop or a scene. */
  const object = computed(() => (current.value?.kind === 'character' ? null : current.value))
  const charactersPreparing = computed(() =>
    flow.production ? charactersPreparingMessage(flow.production, flow.workspace) : '',
  )

  // The first half of the comma expression only registers the staged choices as a dependency; the
  // value is what revisedRequirements returns. Without that read, a new choice would trigger a
  // fresh result only if the call itself touched reactive state.
  const staged = computed(() => (parts.staging.staged.choices, parts.staging.revisedRequirements()))
  // A role counts once, whether its person is selected, staged or both: selected roles a and b
  // with staged persons for b and c give a, b, c.
  const confirmedRoles = computed(() => [
    ...new Set([
      ...Object.keys(parts.persons.selectedPersons),
      ...parts.staging.staged.choices.flatMap((choice) => (choice.kind === 'person' ? [choice.roleId] : [])),
    ]),
  ])
  const persons = () => parts.persons.coverage
  // Any status other than null counts, whatever it says.
  const isBeingConfirmed = (id: string): boolean => parts.objects.statusForCard(id) !== null
  const coverage = computed(() =>
    shownCoverage({
      workspace: flow.workspace,
      persons: persons(),
      staged: staged.value,
      isBeingConfirmed,
      isChosen: (id) => parts.objects.choices.some(({ requirementId }) => requirementId === id),
    }),
  )
  // Object choices are keyed by requirement id here; if two shared an id, the later one would win.
  const choices = computed(() =>
    shownChoices({
      items: items.value,
      staged: parts.staging.staged.choices,
      objects: Object.fromEntries(parts.objects.choices.map((tile) => [tile.requirementId, tile])),
      restoredTiles: parts.staging.staged.tiles,
      restoredPersons: parts.staging.staged.images,
      persons: parts.persons.selectedTiles,
    }),
  )

  // Null without a current item. Both the server's operations and the persons' initial candidate
  // go into the answer, so it can change while the item stays the same.
  const firstAsset = computed(() => {
    const facts = { firstAssets: first(), operations: operations() }
    return (
      current.value && firstAssetOf(current.value, { ...facts, hasInitialCandidate: parts.persons.hasInitialCandidate })
    )
  })
  // A generated choice from the display context comes first, and the tile of the first asset
  // stands in only when there is none. For a character the context is asked for with null.
  const defaultChoice = computed(
    () =>
      parts.displays.contextOf(object.value)?.generatedChoice ?? firstAssetTile(firstAsset.value, parts.objects.tiles),
  )
  const isStillDrawn = computed(() =>
    isFirstAssetStillDrawn(firstAsset.value, operations(), parts.persons.initialCandidateWaiting !== ''),
  )

  const hasOpenOperation = (): boolean =>
    parts.objects.pending || parts.persons.pending || parts.review.review.isPending
  /** A person who is being drawn is waited for only when all assets are to be confirmed. */
  const isHeldUp = (): boolean => parts.objects.pending || parts.persons.isHoldingUp || parts.review.review.isPending
  // True from the start until the uses are restored, and again during each later check.
  const isRestoring = (): boolean => parts.uses.isChecking() || !parts.uses.isRestored()

  // Reading the entry blocks only while there is no workspace, and a running production only while
  // there is no production. Later refreshes therefore leave the assets usable. Any handoff phase
  // except idle blocks too.
  const isBlocked = computed(
    () =>
      (parts.entry.isReading() && !flow.workspace) ||
      parts.objects.busy ||
      parts.persons.busy ||
      parts.persons.resuming ||
      parts.persons.restarting ||
      (parts.production.isRunning() && !flow.production) ||
      flow.handoffPhase !== 'idle',
  )
  const isBusy = computed(() => isBlocked.value || parts.production.isAwaited() || parts.review.isActing())
  // A preview can exist without being open: sending a candidate to the background keeps the
  // preview but frees the assets beneath it.
  const isCandidateOpen = computed(() => parts.objects.preview !== null && !sheets.isCandidateInBackground)
  const isPersonOpen = computed(() => parts.persons.preview !== null && !sheets.isFormOpen && !sheets.isPersonHidden)
  // Decides whether the assets can be worked on at all. It leaves out isBusy, so an action that
  // must not overlap with running work has to test both, as create in the form does. The unplaced
  // stage counts like the assets stage.
  const isInteractive = computed(
    () =>
      flow.isActive &&
      flow.isPresented &&
      flow.production !== null &&
      promoPreparationStatus(flow.production) === 'ready' &&
      !flow.production.final_delivery &&
      !isRoundTimedOut(flow.production) &&
      (flow.stage === 'assets' || flow.stage === 'unplaced') &&
      ![flow.hasBackedToIntro, flow.isRecovering, sheets.isFormOpen, sheets.overlay !== ''].includes(true) &&
      !isCandidateOpen.value &&
      !isPersonOpen.value,
  )

  const hasCharacters = computed(() => visible.value.some(({ kind }) => kind === 'character'))
  // Takes all items rather than the visible ones, together with the tab and the current item,
  // since the step is judged and not just the item on screen.
  const isIncomplete = computed(() =>
    isStepIncomplete({
      items: items.value,
      tab: flow.tab,
      current: current.value,
      coverage: coverage.value,
      isBeingConfirmed,
      confirmedRoles: confirmedRoles.value,
      charactersPreparing: charactersPreparing.value,
    }),
  )
  /** Something has to end before all assets can be confirmed. */
  const isConfirmationHeldUp = (): boolean =>
    parts.objects.hasCardWork ||
    hasOpenOperation() ||
    (hasCharacters.value && !parts.persons.restored) ||
    flow.isPreparationPending ||
    isRestoring() ||
    parts.review.isActing()

  /** All assets were sent together, from this phone or another, and nobody knows yet what became of them. */
  const isBatchPending = computed(
    () => flow.workspace?.asset_confirmation_pending !== undefined || parts.staging.staged.isSent,
  )

  // A missing next place means that this is the last step, where going on confirms all assets.
  // That is why the wait for open work and the readiness test are handed over besides the
  // completeness of the step.
  const nextDisabled = computed(() => {
    const { workspace } = flow
    return isNextDisabled({
      hasWorkspace: workspace !== null,
      isBlocked: isBlocked.value,
      isStepIncomplete: isIncomplete.value,
      hasPendingSnapshot: isBatchPending.value,
      hasNextStep: nextPlace(visible.value, flow) !== null,
      isWaiting: isConfirmationHeldUp(),
      // Passed as a function, so the comparison runs only if isNextDisabled asks for it. Without a
      // workspace the answer is false.
      isConfirmationReady: () =>
        workspace !== null &&
        isConfirmationReady({
          visible: visible.value,
          workspace,
          coverage: coverage.value,
          staged: staged.value,
          hasNewBindings: parts.bindings.isNew(),
          isAllBound: isAllBound({ workspace, persons: persons() }),
        }),
    })
  })

  return readable({
    items,
    visible,
    current,
    object,
    coverage,
    choices,
    confirmedRoles,
    charactersPreparing,
    hasCharacters,
    defaultChoice,
    isStillDrawn,
    firstAsset,
    isBlocked,
    isBusy,
    isInteractive,
    isCandidateOpen,
    isPersonOpen,
    defaultStatus: computed(() => firstAssetStatus(firstAsset.value, first())),
    nextDisabled,
    isBatchPending,
    hasOpenOperation: computed(hasOpenOperation),
    isHeldUp: computed(isHeldUp),
    isRestoring: computed(isRestoring),
    isAllBound: computed(() => isAllBound({ workspace: flow.workspace, persons: persons() })),
    /** Of a character whose ages are told apart. */
    requiredPeriods: computed(() => periodsOf(items.value, current.value)),
  })
}

/**
 * Accepts computed refs only, which is why the plain helper functions are wrapped in computed
 * before they are returned.
 */
const readable = <Members extends Record<string, ComputedRef>>(members: Members) => proxyRefs(members)

/**
 * Distinct variants of all items that share the current character's entityRef, in order of first
 * appearance: young, old, young gives young, old. Anything but a character gives an empty list.
 */
const periodsOf = (items: readonly PromoStageRequirement[], current: PromoStageRequirement | null): string[] =>
  current?.kind === 'character'
    ? [...new Set(items.filter(({ entityRef }) => entityRef === current.entityRef).map(({ variant }) => variant))]
    : []
