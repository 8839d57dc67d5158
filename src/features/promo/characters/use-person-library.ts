/*
 * Builds one set of parts from the context, ties the lifecycle to them and hands out a single flat
 * object for reading and acting. Many of its entries pass straight through to the part that owns
 * the state. The functions written out here join several parts, such as loading the shown person
 * again or taking up a drawing that didn't finish. Where they wait, they check afterwards that the
 * same thing is still shown, by a capture from currency or by reading the preview again. The
 * lifecycle and the members must get the same parts object, because they share its state.
 */
import { computed, proxyRefs } from 'vue'
import type { IsCurrent } from './person-currency'
import { createPersonLifecycle } from './person-lifecycle'
import type { PersonLibraryContext } from './person-library-types'
import { createPersonMembers } from './person-members'
import { createPersonParts } from './person-parts'
import { DRAWING_FAILED } from './use-answers'

export type PersonLibraryController = ReturnType<typeof createPersonLibraryController>

/**
 * The persons who play in a promo video: the creator's library, those who are drawn, and who has which role. The wizard's page
 * makes one in its setup. All values are read like plain ones, and follow every change.
 */
export function createPersonLibraryController(context: PersonLibraryContext) {
  const parts = createPersonParts(context)
  const lifecycle = createPersonLifecycle(parts)
  const { currency, activity, entry, uses, catalogue, covers, loading, strip, panels, previews, candidates } = parts
  const { openings, confirmation, confirmedImages, form, generation, rounds, roleThumbnails, prefetch } = parts

  // Does nothing without a client or a shown person, while that person is loading, or while
  // something else is busy.
  async function reloadPreview(): Promise<void> {
    const shown = previews.preview.value
    if (!currency.client() || !shown || shown.loading || activity.busy.value) return
    // Persons that aren't read-only need the history, so a failed reading of it is repeated first.
    // Afterwards the capture must still hold and the preview must still be marked readFailed.
    // Otherwise there is nothing left here to load again.
    if (!shown.readOnly && lifecycle.historyReadFailed.value) {
      const isShown = currency.capture('active', 'preview')
      const isRead = await lifecycle.prepareHistory()
      if (!isRead || !isShown() || !previews.preview.value?.readFailed) return
    }
    lifecycle.invalidateDisplay()
    await openings.reload()
  }

  /** Where a second look says that the missing ages can't be drawn, they can be asked for anew. */
  async function recover(isForced = false): Promise<boolean> {
    // This result is what the caller gets on each path; the steps below only change what the sheet
    // shows.
    const isRead = await rounds.recover(isForced)
    // Read after the wait, so it is the person shown now and not the one shown when the call
    // began.
    const shown = previews.preview.value
    if (!isForced || !shown || !uses.hasFailed(shown.operation?.operation_key ?? '')) return isRead
    await openings.openLibraryItem(shown.personId)
    // Opening takes time, and another person may be in the sheet by then. The message is set only
    // if the id still matches.
    if (previews.preview.value?.personId === shown.personId) previews.update({ message: DRAWING_FAILED })
    return isRead
  }

  // A failed read gives an empty list instead of a rejection. The message appears only while the
  // same preview is shown and activity.revoke hasn't taken the failure for itself.
  async function originalImage(key: string): Promise<string[]> {
    const isCurrent = currency.capture('active', 'preview')
    try {
      return await previews.readOriginal(key)
    } catch (failure) {
      if (isCurrent() && !activity.revoke(failure)) activity.say('原图暂未读取，请再试一次')
      return []
    }
  }

  // proxyRefs unwraps refs at the top level only, and destructuring the result would lose the link
  // to later changes. The members are spread first, so an entry below with the same name wins.
  return proxyRefs({
    ...createPersonMembers(parts),

    // The row of persons.
    items: catalogue.items,
    libraryItems: computed(() => (loading.hasFaces.value ? strip.shown.value : [])),
    thumbnails: covers.thumbnails,
    cursor: catalogue.cursor,
    hasMore: strip.hasMore,
    moreState: loading.moreState,
    ready: computed(() => catalogue.ready.value && loading.hasFaces.value),
    entryReady: loading.ready,
    entryError: loading.error,
    listError: loading.error,
    refresh: loading.refresh,

    // What the wizard reads before it shows anything.
    beginEntry: lifecycle.beginEntry,
    seedEntry: lifecycle.seedEntry,
    // Ignored while a load is under way, so that handed-in persons don't land in the middle of it.
    seedDisplay(persons: unknown, known: unknown): void {
      if (!loading.isUnderWay()) entry.seedDisplay(persons, known)
    },
    prefetchEntryDisplay: prefetch.start,
    prepareDisplay: loading.prepareDisplay,
    prepareDisplayBindings: lifecycle.prepareBindings,
    // The history is started but not awaited: the panels start at once, whether or not it can be
    // read.
    preparePanels(): void {
      if (!uses.restored.value) void lifecycle.prepareHistory()
      panels.start()
    },
    prepareRoleDisplay: roleThumbnails.prepare,
    prepareInitialPreviews: candidates.preparePreviews,
    prepareHistory: lifecycle.prepareHistory,
    readUsesAgain: parts.rounds.readUsesAgain,
    historyReadFailed: lifecycle.historyReadFailed,
    hasInitialCandidate: candidates.has,
    loadInitialCandidate: candidates.load,
    initialCandidateWaiting: candidates.waiting,

    // The person in the sheet.
    preview: previews.preview,
    missing: previews.missing,
    imageReady: previews.imageReady,
    loaded: previews.noteImage,
    originalImage,
    open: openings.open,
    openLibraryItem: openings.openLibraryItem,
    inspectSelected: openings.inspectSelected,
    reloadPreview,
    close: openings.close,

    // Who plays a role.
    confirm: confirmation.confirm,
    restoreConfirmationImages: confirmedImages.restore,
    confirmedOriginalImage: confirmedImages.readOriginal,

    // Who is drawn.
    formGenerating: form.running,
    formGenerationStage: form.stage,
    // The tuple keeps five positional arguments for callers while generation takes an object. The
    // third, isWanted, is passed on separately, so the order here matters.
    prepareGenerate: (
      ...[description, photo, isWanted, requirements, periodId]: [
        description: string,
        photoKey?: string,
        isWanted?: IsCurrent,
        sharedRequirements?: string,
        periodId?: string,
      ]
    ): Promise<boolean> => generation.generate({ description, photo, requirements, periodId }, isWanted),
    restartUnstartedCreation: parts.restartUnstarted,
    // Being async, it turns a throw into a rejection and gives callers a promise in each case.
    beginIndependentCreation: async (): Promise<boolean> => generation.beginIndependent(),

    // What is under way.
    busy: activity.busy,
    resuming: activity.resuming,
    restarting: activity.restarting,
    error: activity.error,
    uses: uses.uses,
    restored: uses.restored,
    recover,
    // Takes up a pending drawing only if its input is known and nothing is busy or resuming.
    async recoverGeneration(): Promise<void> {
      const known = generation.input()
      const { pending } = parts.journal
      const operation = pending.value
      if (operation?.kind !== 'generate' || !known || activity.busy.value || activity.resuming.value) return
      const isShown = currency.capture('active', 'preview', 'role')
      const key = known.operation_key
      form.begin(key, true)
      const isDone = await rounds.recover(true, { generationRetry: true })
      // Compared by identity: if another operation has become the pending one during the wait, its
      // form must not be touched.
      if (!isShown() || pending.value !== operation) return
      // It won't come to anything any more, and something else can be asked for.
      if (uses.hasFailed(key)) return void generation.beginIndependent()
      if (isDone) return
      // Neither done nor failed: a completed use means that the drawing ended but its image can't
      // be had, and anything else stays unknown.
      form.report(key, uses.find(key)?.state === 'completed' ? 'image-unavailable' : 'unknown')
    },
    reset: lifecycle.reset,
  })
}
