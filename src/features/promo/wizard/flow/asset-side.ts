/*
 * Joins the assets and persons to the rest of the wizard: it adapts the persons part to what entry
 * and display expect, restores the last seen page when a production is taken up, and answers
 * whether work on the assets is open. It holds no state of its own; each call reads the flow, the
 * facts and the other parts as they are at that moment. Actions such as closing sheets or settling
 * persons are passed on to the parts that own them.
 */
import type { PromoEntryDisplay } from '../../workbench/api/endpoints'
import type { PromoAssetWorkbenchApi } from '../../workbench/api/create-asset-workbench-api'
import { toPromoWorkbenchError } from '../../workbench/workbench-error'
import { lastPlace } from '../asset-stage/steps'
import { readAssetPage } from './asset-page'
import type { PeopleAtEntry } from './entry'
import type { PeopleOnDisplay } from './entry-display'
import type { FlowBase } from './flow-base'
import type { AssetFacts } from './asset-facts'
import { closeSheets } from './sheets'

/**
 * Start of the operation key by which isAutomaticHandoff recognises its own pending handoffs; a
 * key that begins otherwise is not counted.
 */
const AUTOMATIC = 'auto-handoff-'

export type AssetSide = ReturnType<typeof createAssetSide>

/** What the way of a production asks of its assets, and of the persons who play in it. */
export function createAssetSide(parts: FlowBase & { facts: AssetFacts }) {
  const { core, sheets } = parts
  const { flow } = core

  /** The character that is looked at, as far as anybody can tell before the assets are known. */
  function expectedRole(): string | undefined {
    const { current } = parts.facts
    if (current?.kind === 'character') return current.entityRef
    // Before the workspace brings a current item, the production's own look bindings have to do.
    // The look must match the flow's item or the draft's; if both match different looks, the
    // earlier binding decides.
    const looks = flow.production?.requirements?.bindings.filter(({ kind }) => kind === 'character_look') ?? []
    const refs = [flow.itemRef, flow.production?.draft.item_ref]
    const selected = looks.find((look) => refs.includes(look.item_ref))
    const roles = new Set(looks.map((look) => look.subject_ref))
    // Without a match, a role is named only if there is no choice to make: looks for a and a give
    // a, looks for a and b give undefined.
    return selected?.subject_ref ?? (roles.size === 1 ? [...roles][0] : undefined)
  }

  // The role for the prefetch is worked out when the entry asks for it, not when this object is
  // built, so it follows the item shown by then.
  const atEntry: PeopleAtEntry = {
    beginEntry: () => void parts.persons.beginEntry(),
    prefetch: (isCurrent) => parts.persons.prefetchEntryDisplay(isCurrent, expectedRole()),
    seedEntry: ({ persons, person_uses }) => void parts.persons.seedEntry(persons, person_uses),
    seedDisplay: ({ persons, person_entry }) => parts.persons.seedDisplay(persons, person_entry),
  }
  const onDisplay: PeopleOnDisplay = {
    hasEntry: () => parts.persons.entryReady,
    prepareDisplay: () => parts.persons.prepareDisplay(),
    prepareBindings: () => parts.persons.prepareDisplayBindings(),
    prepareInitialPreviews: (items) => parts.persons.prepareInitialPreviews(items),
    preparePanels: () => parts.persons.preparePanels(),
    hasFailed: () => parts.persons.entryError !== '',
    isGenerating: () => parts.persons.formGenerating,
  }

  /** Shows the assets as they were seen last, until the server has answered. */
  function restorePage(workbench: PromoAssetWorkbenchApi): void {
    const page = readAssetPage(workbench.restoreAssetPage())
    if (!page) return
    flow.tab = page.tab
    flow.itemRef = page.itemRef
    flow.furthestTab = page.furthestTab
    parts.production.apply(page.production)
    // A draft still pending in the client takes precedence over the stored one. Its comment is
    // taken over only if it was written for the restored item, or it would appear under another
    // asset.
    const draft = flow.client?.pendingDraft() ?? page.production.draft
    if (draft.item_ref === flow.itemRef) flow.comment = draft.comment
    // A workspace that is already there is kept, since the stored one is older and has its
    // operations emptied.
    if (!flow.workspace) parts.workspace.apply(page.workspace)
    flow.isPresented = true
  }

  return {
    atEntry,
    onDisplay,

    // The stored page is shown only for a known creation whose production has not arrived and
    // which is not recovering, so it can't replace newer data. A failure to bind or restore ends
    // up in workbenchError instead of being thrown.
    takeUp(productionId: string): void {
      try {
        const workbench = parts.workspace.bind(productionId)
        if (flow.creationId && !flow.production && !flow.isRecovering) restorePage(workbench)
      } catch (error) {
        flow.workbenchError = toPromoWorkbenchError(error).message
      }
    },
    isAutomaticHandoff(): boolean {
      const pending = flow.workbench?.pending()
      const isOwn = pending?.action === 'handoff' && pending.command.operation_key.startsWith(AUTOMATIC)
      const isSeen = flow.isPresented || flow.hasBackedToIntro
      return isOwn && isSeen && flow.workspace?.capabilities.automatic_asset_handoff === true
    },

    // On tab 0 persons are wanted even before an item is current; on other tabs nothing is wanted
    // until there is one.
    wantedDisplay(): PromoEntryDisplay | undefined {
      const { object, current } = parts.facts
      if (object) return { kind: 'candidates', requirementId: object.id }
      return current || flow.tab === 0 ? { kind: 'person' } : undefined
    },
    showLastAsset(): void {
      const { visible } = parts.facts
      const last = lastPlace(visible)
      if (!last) return
      const entityOf = (ref: string | null | undefined) => visible.find(({ itemRef }) => itemRef === ref)?.entityRef
      const draftRef = flow.production?.draft.item_ref
      const isSameStep = draftRef && entityOf(draftRef) === entityOf(last.itemRef)
      // Entities are compared, not items, so somebody already at another item of the last entity
      // isn't moved. Otherwise the draft's item is preferred if it belongs to that entity: with b2
      // last and the draft at b1, b1 is selected.
      if (entityOf(flow.itemRef) !== entityOf(last.itemRef)) {
        parts.navigation.select(isSameStep ? { ...last, itemRef: draftRef } : last)
      }
    },

    closeAll(): void {
      parts.navigation.dropTaps()
      parts.objects.close()
      parts.persons.close()
      closeSheets(sheets)
    },
    /** Somebody has begun to work on the assets, or was sent to one of them. */
    hasOpenWork: (): boolean =>
      parts.staging.staged.choices.length > 0 ||
      parts.facts.hasOpenOperation ||
      parts.objects.hasCardWork ||
      parts.persons.generationReadback ||
      sheets.isFormOpen ||
      parts.opening.wantsCharacters ||
      parts.opening.characterRequestRef !== '',
    // Unlike hasOpenWork this leaves out staged choices, which advanceByItself tests separately,
    // and adds passing states such as restoring, blocking and reading.
    isAtWork: (): boolean =>
      parts.facts.hasOpenOperation ||
      parts.facts.isRestoring ||
      parts.facts.isBlocked ||
      flow.isPreparationPending ||
      parts.objects.hasCardWork ||
      parts.persons.generationReadback ||
      parts.entry.isReading() ||
      sheets.isFormOpen ||
      flow.production?.final_delivery !== undefined,

    /** True when a person was what had to be settled. */
    async settlePersons(): Promise<boolean> {
      const { persons } = parts
      // A person who is only being drawn needs nothing.
      if (!persons.isHoldingUp) return false
      // An outstanding readback is recovered first and alone; the general recovery runs only
      // without one.
      if (persons.generationReadback) await persons.recoverGeneration()
      else {
        await persons.recover(true)
        // The form has to give way, because isPersonOpen stays false while it is open and the
        // recovered preview would remain hidden.
        if (persons.preview) sheets.isFormOpen = false
      }
      // Says that persons were holding things up, not that the recovery succeeded.
      return true
    },
    /** Persons were chosen: the assets have to be handed over anew. */
    noteNewBindings(): void {
      parts.bindings.note()
      if (flow.workspace?.capabilities.automatic_asset_handoff) parts.polling.settled()
    },
    refreshWantedReview(): void {
      if (parts.opening.characterRequestRef || parts.review.review.isPending) void parts.review.refresh()
    },
  }
}
