/*
 * Creates the parts around the assets and hands each its view of the others. The join functions
 * pass mostly small functions instead of values, so a part sees the present production, workbench
 * and selection with each call. Some fields are read while joining, though: the lifecycle must be
 * there before joinDisplays, and navigation, facts, persons, objects, staging and pictures before
 * joinInspection. Failures of access flow back through noteFailure or invalidate.
 */
import { showToast } from '@/platform/messages'
import { isAccessDenied } from '../../workbench/workbench-error'
import type { PromoItem } from '../../creations/creation-record'
import {
  canAcceptPromoItem,
  canSendPromoFeedback,
  promoPreparationStatus,
  promoRequirementRows,
} from '../../creations/preparation'
import type { PromoAssetWorkbenchApi } from '../../workbench/api/create-asset-workbench-api'
import { createStageInspection } from '../asset-stage/stage-inspection'
import { createStageNavigation } from '../asset-stage/stage-navigation'
import { usePromoAssetWorkbench } from '../object-assets/use-promo-asset-workbench'
import { createPromoCharacterReviewApi } from '../preparation/character-review-api'
import { createPromoAssetPreparation } from '../preparation/create-asset-preparation'
import { createFlowBindings } from './bindings'
import { createCharacterReview } from './character-review'
import { createFlowDisplays } from './entry-display'
import type { FlowParts } from './flow-parts'

/**
 * A recovery counts as not ready even if the production itself is prepared.
 */
const isReady = ({ core: { flow } }: FlowParts): boolean =>
  flow.production !== null && promoPreparationStatus(flow.production) === 'ready' && !flow.isRecovering

/** What is prepared before it is shown, and the looks that the creator was asked about. */
export function joinDisplays(parts: FlowParts): void {
  const { core, noteFailure } = parts
  // Taken out of the record at once, so the lifecycle has to be assigned before this function
  // runs.
  const { invalidate } = parts.lifecycle
  const { flow } = core

  parts.bindings = createFlowBindings({ flow, isAllBound: () => parts.facts.isAllBound })
  parts.review = createCharacterReview({
    core,
    flow,
    // Looks are reviewed only while the wizard is active and its production is ready.
    isOpen: () => flow.isActive && isReady(parts),
    createApi: (productionId, ownerId) => createPromoCharacterReviewApi(productionId, ownerId, invalidate),
  })

  /** A picture that the story itself has brought. */
  async function readReviewImage(...[item, medium, size]: Parameters<NonNullable<typeof flow.client>['image']>) {
    // Kept for the comparison after the wait, when flow.client may be another one.
    const { client } = flow
    if (!client) throw new Error('inactive')
    try {
      // The await has to stay inside the try: a bare return of the promise would let a rejection
      // pass the catch.
      return await client.image(item, medium, size)
    } catch (error) {
      // A refusal that reaches us from a replaced client says nothing about the present one, so it
      // doesn't invalidate the flow.
      if (isAccessDenied(error) && flow.client === client) invalidate()
      throw error
    }
  }

  const createPreparation = (workbench: PromoAssetWorkbenchApi, changed: () => void) =>
    createPromoAssetPreparation({
      api: workbench,
      changed,
      invalidated: noteFailure,
      reviewImage: readReviewImage,
      // Ties the preparation to its own workbench. Once the flow has another, this one no longer
      // counts as current.
      current: () => flow.isActive && flow.workbench === workbench,
      characterImage: (request, role) => parts.review.image(request, role),
    })

  parts.displays = createFlowDisplays({
    core,
    flow,
    createPreparation,
    people: () => parts.assets.onDisplay,
    requirements: () => parts.facts.visible,
    current: () => parts.facts.current,
    // Characters are left out of the first list because their looks come from the review in the
    // second. Rows without an item are dropped from the third.
    observed: () => ({
      requirements: parts.facts.items.filter(({ kind }) => kind !== 'character'),
      characters: parts.review.review.items,
      reviews: flow.production ? promoRequirementRows(flow.production).flatMap(({ item }) => item ?? []) : [],
    }),
    areCharactersUnclear: () => parts.facts.charactersPreparing !== '',
    areUsesRestored: () => parts.uses.isRestored(),
    isReading: () => parts.entry.isReading(),
    isStageBusy: () => parts.facts.isBusy,
    goToVideo: (facts, isPreparing) => parts.advance.goToVideo(facts, isPreparing),
  })
}

/** The way from asset to asset. */
export function joinNavigation(parts: FlowParts): void {
  const { core, noteFailure } = parts
  const { flow } = core
  // Looked up with each call, since there may be no preparation yet and a kept reference would go
  // stale.
  const preparation = () => parts.displays.displays.preparation

  parts.navigation = createStageNavigation({
    selection: flow,
    items: () => parts.facts.visible,
    draft: () => flow.production?.draft,
    isUsable: () => parts.facts.isInteractive && !parts.facts.isBusy,
    isNextDisabled: () => parts.facts.nextDisabled,
    capture: () => core.capture(),
    persons: {
      isReady: () => parts.persons.entryReady,
      prepare: () => parts.persons.prepareDisplay(),
      prepareRole: (entityRef, isCurrent) => parts.persons.prepareRoleDisplay(entityRef, isCurrent),
    },
    objects: {
      // Without a preparation nothing is ready, so the asset isn't taken for one that can be
      // shown.
      isReady: (id) => preparation()?.displayReady([id]) ?? false,
      hasEarlierDisplay: (id) => preparation()?.hasCachedDisplay(id) ?? false,
      isConfirming: () => parts.objects.cardState !== null,
      prepare: async (id) => preparation()?.prepareDisplay([id]),
    },
    noteDenied: noteFailure,
    moved() {
      // After a look at another asset, the one that a link asked for isn't opened again.
      parts.opening = { ...parts.opening, characterRequestRef: '', wantsCharacters: false }
      parts.displays.prefetch()
      parts.displays.readLostPictures()
    },
    confirmAll: () => void parts.batch.confirmAll(),
  })
}

/** The props and scenes, one at a time. */
export function joinObjects(parts: FlowParts): void {
  const { core, sheets, noteFailure } = parts
  const { flow } = core
  // The review item of the selected asset. Null without a production, without a matching row, or
  // when the row has no item yet.
  const reviewItem = (): PromoItem | null => {
    const row = flow.production && promoRequirementRows(flow.production).find(({ itemRef }) => itemRef === flow.itemRef)
    return row?.item ?? null
  }
  // Asked by the view and once more by feedback itself, as the production may have changed while
  // the creator was typing.
  const mayComment = (): boolean => {
    const item = reviewItem()
    return flow.production !== null && item !== null && canSendPromoFeedback(flow.production, item)
  }

  parts.objects = usePromoAssetWorkbench({
    controller: () => flow.workbench,
    workspace: () => flow.workspace,
    requirement: () => parts.facts.object,
    active: () => flow.isActive && flow.production !== null && !flow.isRecovering,
    prepared: () => parts.displays.displays.preparation,
    preparedVersion: () => parts.displays.displays.version,
    readRound: () => parts.entry.readRound(),
    characters: () => parts.review.review.items,
    restoring: () => parts.facts.isRestoring,
    characterPending: () => parts.review.review.isPending,

    // Gives a tile only for a choice that is staged. A choice that facts knows from elsewhere
    // yields null.
    stagedTile() {
      const { object, choices } = parts.facts
      return object && parts.staging.choiceOf(object) ? choices[object.id] : null
    },
    stageConfirmation: (choice, tile) => parts.staging.stage(choice, tile),
    canAcceptReview({ item_ref: ref }) {
      const { production } = flow
      // Looked up anew in the present production. An item that is no longer there can't be
      // accepted.
      const item = production?.items.find((one) => one.item_ref === ref)
      return production !== null && item !== undefined && canAcceptPromoItem(production, item)
    },
    reviewAllowed: mayComment,
    async feedback(text) {
      // Stored before the checks, so the text is kept even when the comment can't be sent.
      flow.comment = text
      const item = reviewItem()
      if (!item || !mayComment() || flow.isPreparationPending) return false
      const outcome = await parts.production.run((client) => client.feedback(item.item_ref, text), { restores: true })
      // Any other outcome leaves the sheet open and shows no word of success.
      if (outcome !== 'done') return false
      sheets.overlay = ''
      showToast({ text: '修改意见已提交' })
      return true
    },
    characterFeedback: (request, text) => parts.review.feedback(request, text),

    publishGeneration(operation, mustReadAgain) {
      // The workspace gets the operation first, so that polling settles on the new state. It
      // settles only if the result is used at once or must be read again.
      parts.workspace.publish(operation)
      if (operation.use_on_success || mustReadAgain) parts.polling.settled()
    },
    confirmed: () => void (sheets.confirmations += 1),
    handedOff: () => void parts.advance.finishHandoff(),
    changed: () => parts.entry.read({ isSilent: true, isFresh: true }),
    progress: () => parts.workspace.reload(),
    invalidated: noteFailure,
  })
}

/** What opens when somebody taps on an asset. */
export function joinInspection(parts: FlowParts): void {
  // These are read while joining, unlike the fields that the other functions look up later, so
  // they must all be assigned by now.
  const { sheets, facts, persons, objects, staging, pictures } = parts
  parts.inspection = createStageInspection({
    navigation: parts.navigation,
    isUsable: () => facts.isInteractive && !facts.isBusy,
    selected: () => facts.current,
    choiceOf: (item) => facts.choices[item.id] ?? null,
    defaultChoice: () => facts.defaultChoice,
    display(requirementId) {
      const item = facts.items.find(({ id }) => id === requirementId) ?? null
      const context = parts.displays.contextOf(item)
      // Settled means that the display is ready and no order for an object is pending. Without a
      // context the answer is passed on as it is.
      const isSettled = context?.displayState.state === 'ready' && !objects.pending
      return context && { ...context, isSettled }
    },
    persons: {
      originalImage: (item, isCurrent) => persons.confirmedOriginalImage(item, isCurrent),
      stagedId: (roleId) => staging.personOf(roleId)?.personId,
      hasSelected: (roleId) => roleId in persons.selectedPersons,
      inspectSelected: (age) => persons.inspectSelected(age),
      open(personId) {
        // Not awaited, so the check below sees only what the call has set before its first wait.
        void persons.openLibraryItem(personId)
        // No sheet has opened that would say why.
        if (!persons.preview && persons.error) showToast({ text: persons.error })
      },
      showPreview: () => void (sheets.isPersonHidden = false),
    },
    openTile(tile) {
      // Comes before the tile opens, so that a regeneration nobody is looking at has ended by
      // then.
      parts.regeneration.endUnseen()
      void objects.open(tile)
    },
    openCreateSheet: () => void parts.form.create(),
    previewImages: pictures.open,
  })
}
