/*
 * Gathers what the flow, its sheets, the asset facts, the candidates and the persons know into one
 * computed object for the screen of the assets. The small functions before it settle the questions
 * that need more than one source, such as whether an order is still unclear and which message
 * wins. They run inside the computed, so the reactive state that they read brings it up to date as
 * well.
 */
import { computed } from 'vue'
import { promoObjectImageNames } from '../asset-stage/image-names'
import type { AssetStageFacts } from '../asset-stage/stage-facts'
import { previousPlace } from '../asset-stage/steps'
import type { FlowParts } from './flow-parts'

/** What the screen of the assets shows. */
export function createStageView(parts: FlowParts, objectStatus: () => string) {
  const { core, sheets, facts, objects, persons } = parts
  const { flow } = core

  // One of the three is enough to hold the screen up. `pending` further down adds restoring to it,
  // while `operationPending` leaves that out.
  const isOperationPending = (): boolean => flow.isPreparationPending || facts.isHeldUp || parts.review.isActing()
  const heldAction = (): string | undefined => flow.workbench?.pending()?.action
  /** A drawing was ordered, and nobody knows whether the server has it. */
  const isDrawingHeld = (): boolean => objects.pending && ['generate', 'resume'].includes(heldAction() ?? '')

  /** Somebody was ordered, and the server doesn't say that it draws them. */
  function isPersonHeld(): boolean {
    // The order is found again by its operation key. With nobody in `generatingPeople`, the
    // readback alone decides.
    const key = persons.generationInput?.operation_key
    return persons.generationReadback && !persons.generatingPeople.some((person) => person.key === key)
  }

  // A person goes before a drawing: with both held up, the label speaks of the person.
  function recoverLabel(): string | undefined {
    if (isPersonHeld()) return persons.resuming ? '核对中…' : persons.generationRecoveryLabel
    return isDrawingHeld() ? '继续生成' : undefined
  }

  function statusText(): string {
    // The first message that isn't empty wins, in this order: page, objects, workbench.
    const known = [flow.pageError, objects.error, flow.workbenchError].find(Boolean)
    if (known) return known
    // Once a workspace is there, reading again no longer brings up this text.
    if (parts.entry.isReading() && !flow.workspace) return '正在读取已有资产…'
    // A missing production counts like one without requirements: both give the waiting text.
    return flow.production?.requirements ? '' : '正在等待故事资产需求，可保存后稍后继续'
  }

  return computed((): AssetStageFacts => ({
    title: flow.production?.title ?? '',
    tab: flow.tab,
    itemRef: flow.itemRef,
    furthestTab: flow.furthestTab,
    requirements: facts.visible,
    known: flow.production?.requirements != null,
    charactersPreparing: facts.charactersPreparing,
    coverage: facts.coverage,
    choices: facts.choices,
    confirmedRoles: facts.confirmedRoles,
    defaultChoice: facts.defaultChoice,
    defaultStatus: facts.defaultStatus,
    choice: (facts.current && facts.choices[facts.current.id]) ?? null,

    tiles: objects.tiles,
    listState: objects.listState,
    more: objects.cursor !== null,
    moreState: objects.moreState,
    activeGeneration: objects.activeGeneration,
    cardConfirmation: objects.cardState,
    confirmingChoice: objects.cardChoice,
    objectImageNames: promoObjectImageNames(facts.items, flow.workspace?.operations ?? []),
    backgroundGenerating: sheets.isCandidateInBackground,
    feedbackKey: sheets.confirmations,
    automaticObjectAssets: flow.workspace?.capabilities.automatic_object_assets === true,
    objectPreparationStatus: objectStatus(),

    busy: facts.isBusy,
    handoffPhase: flow.handoffPhase,
    nextDisabled: facts.nextDisabled,
    previousAvailable: previousPlace(facts.visible, flow) !== null,
    operationPending: isOperationPending(),
    pending: isOperationPending() || facts.isRestoring,
    usePending: facts.hasOpenOperation && heldAction() === 'use',
    personPending: persons.isHoldingUp,
    personGenerationRecovery: isPersonHeld(),
    paused: objects.recoveryPaused || objects.retryUnverifiedUse || isDrawingHeld(),
    ...withLabel(recoverLabel()),
    previewOpen: facts.isCandidateOpen,

    loading: parts.entry.isReading() && !flow.workspace,
    status: statusText(),
    loadError: flow.loadError || (flow.stage === 'unplaced' && flow.hasFailed ? flow.pageError : ''),
  }))
}

/**
 * Leaves the key out when there is no label, instead of setting it to undefined.
 */
const withLabel = (label: string | undefined) => (label === undefined ? {} : { recoverLabel: label })
