/*
 * Builds the parts behind the library of persons and wires them to each other. Sources come first
 * (currency, uses, selections, one read queue), then the display parts that read them, and last
 * the parts that stage, confirm, draw and recover. Several of these need each other, so an early
 * part reaches a later one through an arrow function, or through a small holder object whose
 * function is replaced afterwards. The order of the calls therefore matters: none of those
 * functions may run before the constant it names has been set.
 */
import { createConfirmedImages } from './confirmed-images'
import { isConfirmedPreview } from './confirmed-preview'
import { createDrawnPersons } from './drawn-persons'
import { createEarlierDrawings } from './earlier-drawings'
import { createEntryPrefetch } from './entry-prefetch'
import { createFormGeneration } from './form-generation'
import { inactiveRead } from './inactive-read'
import { createInitialCandidates } from './initial-candidates'
import { createInterruptedOperations } from './interrupted-operations'
import { createPanelWarmUp } from './panel-warm-up'
import { createPersonActivity } from './person-activity'
import { createPersonCatalogue } from './person-catalogue'
import type { PersonWorkbenchClient } from './person-client'
import { createPersonConfirmation } from './person-confirmation'
import { createPersonCovers } from './person-covers'
import { createPersonCurrency } from './person-currency'
import { createPersonEntry } from './person-entry'
import { createPersonGeneration } from './person-generation'
import { createPersonImages } from './person-images'
import { createPersonJournal } from './person-journal'
import type { PersonLibraryContext } from './person-library-types'
import { createPersonOpenings } from './person-openings'
import { isSent, operationKeyOf, operationRoleOf } from './person-operations'
import { createPersonPreview } from './person-preview'
import { createPersonReads } from './person-reads'
import type { PersonEntrySummary, PersonUse } from './person-records'
import { createPersonRecovery } from './person-recovery'
import { createPersonStrip } from './person-strip'
import { createPersonUses } from './person-uses'
import { createPersonReadQueue } from './read-queue'
import { createRecoveryRounds } from './recovery-rounds'
import { isUseSettled } from './role-binding'
import { createRoleSelections } from './role-selections'
import { createRoleThumbnails } from './role-thumbnails'
import { createSelectionThumbnails } from './selection-thumbnails'
import { createStripLoading } from './strip-loading'
import { createUnstartedDrawing } from './unstarted-drawing'
import { createUseAnswers } from './use-answers'

const MAX_READS = 3
const MAX_BACKGROUND_READS = 2

/**
 * Derived from the returned object, so a part added there is typed for users without a second
 * declaration.
 */
export type PersonParts = ReturnType<typeof createPersonParts>

/** What is known of persons, and how it is read. */
function createSources(context: PersonLibraryContext, invalidate: (failure: unknown) => void) {
  // Made first, because the journal, the read check, the reads and the images all take their
  // client or their capture from it.
  const currency = createPersonCurrency(context)
  const activity = createPersonActivity(invalidate)
  const entry = createPersonEntry(context.entryScopeRevision)
  // The role is handed over as a function, so that the journal can ask for the one on the screen
  // at that moment.
  const journal = createPersonJournal(currency.anyClient, () => context.role()?.entityRef)
  const uses = createPersonUses()
  const catalogue = createPersonCatalogue()
  const selections = createRoleSelections()

  // Stands in for the prefetch, which can only be made once the reads below exist. Until
  // createDisplay replaces the function, nothing counts as an early read.
  const early = { isCurrent: (): boolean => false }
  // Asked by the queue. With client() present, reading is allowed; with only anyClient() present,
  // it is allowed just while the prefetch is current; with neither, it is refused.
  function mayRead(): boolean {
    try {
      currency.anyClient()?.check()
      return currency.client() !== null || (currency.anyClient() !== null && early.isCurrent())
    } catch {
      // A check that throws is turned into a plain no, so the queue gets an answer and not a
      // failure.
      return false
    }
  }
  // Throws the failure of an inactive read and not a general one, so that callers can tell a lost
  // client from a picture that couldn't be read.
  const requireClient = (): PersonWorkbenchClient => {
    const client = currency.anyClient()
    if (!client) throw inactiveRead()
    return client
  }
  const queue = createPersonReadQueue(mayRead, MAX_READS, MAX_BACKGROUND_READS)
  const { capture } = currency
  // The client is passed as a function that may throw, so it needn't exist yet when the parts are
  // made.
  const reads = createPersonReads({
    queue,
    capture,
    invalidate,
    client: requireClient,
    generationImage: context.generationImage,
  })
  const images = createPersonImages(reads, capture)
  const form = createFormGeneration(context, uses)
  return {
    context,
    currency,
    activity,
    entry,
    journal,
    uses,
    catalogue,
    selections,
    early,
    queue,
    reads,
    images,
    form,
  }
}
type Sources = ReturnType<typeof createSources>

/** What is seen: the row of persons, and the one in the sheet. */
function createDisplay(sources: Sources) {
  const { context, currency, activity, entry, uses, catalogue, selections, reads, images, form } = sources
  const { revoke } = activity
  const { role, workspace } = context
  const isPresented = context.entryPresented
  // A staged person goes before the one whose choice is already on a receipt, so the row marks
  // what was picked last even before it is confirmed.
  const selectedPerson = (): string => {
    const roleId = role()?.entityRef ?? ''
    return context.stagedPerson(roleId)?.personId ?? selections.of(roleId)?.receipt.person_id ?? ''
  }
  const previews = createPersonPreview({ currency, reads, images, workspace })
  const covers = createPersonCovers({
    reads,
    revoke,
    capture: currency.capture,
    findPerson: catalogue.find,
    findGeneration: uses.generationOf,
    // The person that the form waits for comes with their own face.
    mayLoadDrawn: () => currency.client() !== null && role() !== null && !form.running.value,
  })
  // The view is looked up through the preview at the time of the call; a view passed by value
  // would be the one from set-up, which is none.
  const thumbnails = createSelectionThumbnails(reads, () => previews.preview.value?.view)
  const roleThumbnails = createRoleThumbnails({
    currency,
    selections,
    thumbnails,
    catalogue,
    role,
    isPresented,
    revoke,
  })
  const strip = createPersonStrip({
    catalogue,
    covers,
    uses,
    selections,
    workspace,
    role,
    selectedPerson,
    // Undefined when nobody is staged, and also when the staged person has no generation.
    stagedGeneration: () => context.stagedPerson(role()?.entityRef ?? '')?.generation?.operationKey,
    hasOlderGenerations: () => entry.generationCursor.value !== '',
  })
  const panels = createPanelWarmUp({
    currency,
    catalogue,
    uses,
    strip,
    covers,
    reads,
    images,
    isPresented,
    revoke,
  })

  // The entry gets each summary together with whether the uses were restored. The uses take its
  // items only while they weren't, so that a summary doesn't replace restored ones.
  function applySummary(summary: PersonEntrySummary): void {
    entry.apply(summary, uses.restored.value)
    if (!uses.restored.value) uses.set(summary.items, summary.sequence)
  }
  const loading = createStripLoading({
    currency,
    entry,
    catalogue,
    covers,
    uses,
    strip,
    revoke,
    applySummary,
    // The role is read when loading runs, not when the parts are made, since it can change in
    // between.
    loadRoleThumbnails: async (isCurrent) => roleThumbnails.load(role()?.entityRef ?? '', 'selected', isCurrent),
    warmUp: panels.start,
  })
  // Needs isUnderWay from the loading part, so it comes after it.
  const prefetch = createEntryPrefetch({ currency, entry, covers, thumbnails, revoke, isUnderWay: loading.isUnderWay })
  // Closes the loop with mayRead, which looks the function up on this object at each call. Copying
  // the function out of the object earlier would keep the one that answers false.
  sources.early.isCurrent = prefetch.isCurrent
  const candidates = createInitialCandidates({
    role,
    currency,
    uses,
    strip,
    covers,
    reads,
    images,
    revoke,
    labelsOf: previews.labelsOf,
    prepareRoleDisplay: roleThumbnails.prepare,
  })
  return {
    previews,
    covers,
    thumbnails,
    roleThumbnails,
    strip,
    panels,
    loading,
    prefetch,
    candidates,
    selectedPerson,
    applySummary,
  }
}

/** Makes all parts of the library of persons, and gives each what it needs of the others. */
export function createPersonParts(context: PersonLibraryContext) {
  /** Filled below by the part that clears all persons away. */
  const guard = { invalidate: (_failure: unknown): void => undefined }
  // The arrow looks up guard.invalidate when something fails. Passing the function itself would
  // keep the empty one for good, even after it is replaced.
  const sources = createSources(context, (failure) => guard.invalidate(failure))
  const display = createDisplay(sources)
  const { currency, activity, entry, journal, uses, catalogue, selections, reads, images, form } = sources
  const { previews, covers, strip, thumbnails, roleThumbnails } = display

  const needsRefresh = (use: PersonUse | undefined): boolean =>
    use !== undefined && selections.needsRefresh(use, context.workspace())
  /** The server isn't at work on it, and it can only go on where its character is on the screen. */
  function isLeftElsewhere(): boolean {
    // Nothing is left elsewhere while an action is busy, or when the operation belongs to the role
    // on the screen.
    const pending = journal.pending.value
    if (!pending || activity.busy.value || operationRoleOf(pending) === context.role()?.entityRef) return false
    // A prepare or view counts as left at once. A generate or confirm does so unless its use is
    // known and pending: for a role that isn't shown, state pending gives false, while a use that
    // isn't found gives true.
    return !isSent(pending) || uses.find(operationKeyOf(pending))?.state !== 'pending'
  }
  /** Something isn't over yet. */
  function isPending(): boolean {
    // Three separate reasons, each enough alone: a journal entry that isn't left elsewhere, an
    // unsettled operation in the preview, or a confirm action whose use still needs a refresh.
    const operation = previews.preview.value?.operation
    const action = activity.action.value
    return (
      (journal.pending.value !== null && !isLeftElsewhere()) ||
      (operation !== undefined && !isUseSettled(operation)) ||
      (action?.kind === 'confirm' && needsRefresh(uses.find(action.operation)))
    )
  }
  /** Somebody else is being drawn, which needn't hold up the choice of the person on the screen. */
  function isOtherDrawn(): boolean {
    const pending = journal.pending.value
    const shown = previews.preview.value
    // When the person on the screen has unfinished work of their own, the answer is no, whoever
    // else is being drawn.
    if (!pending || !shown || activity.action.value || (shown.operation && !isUseSettled(shown.operation))) return false
    if (pending.kind === 'generate') {
      // The operation's own person goes first, then the one its use names. If neither is known,
      // the drawing counts as somebody else's as soon as the preview has a person.
      return (pending.person ?? uses.find(operationKeyOf(pending))?.person_id) !== shown.personId
    }
    // A prepare without a next step draws nobody.
    if (pending.kind !== 'prepare' || !pending.next) return false
    const { person_id: personId, source_preparation_ref: source } = pending.body
    // Drawn persons are compared by preparation, those of the library by person. With source p1
    // pending and p2 on the screen, this is true.
    return source ? source !== shown.preparation?.preparation_ref : personId !== shown.personId
  }
  function isConfirmed(): boolean {
    const roleId = context.role()?.entityRef
    return isConfirmedPreview(previews.preview.value, roleId, context.stagedPerson(roleId ?? ''), selections)
  }

  // Every part below gets the same instances, so what one writes to the journal or the uses is
  // seen by the others.
  const shared = { context, currency, activity, journal, uses, selections, catalogue, previews, strip, reads, images }
  const confirmedImages = createConfirmedImages(shared)
  const openings = createPersonOpenings({
    ...shared,
    libraryThumbnail: (personId) => covers.thumbnails.value[personId],
    drawnThumbnail: (personId) => covers.drawnThumbnails.value[personId],
    selectedThumbnail: (label) => roleThumbnails.find(context.role()?.entityRef ?? '', label),
    isLeftElsewhere,
    // The rounds are made further down. Calling this before then would throw, as the constant
    // isn't set yet.
    resume: () => rounds.recover(true),
  })
  const { close } = openings
  const answers = createUseAnswers({
    ...shared,
    close,
    // Breaks a circle: the drawn persons need stage from the confirmation, which needs apply from
    // these answers.
    acceptGeneration: (use) => drawn.accept(use),
    showGeneration: (use) => openings.refreshFrom(use),
  })
  const { apply, belongsToPreview, isViewUsable } = answers
  // Wrapped for the same reason: the rounds need recovery.run, and the recovery needs this
  // function.
  const schedulePoll = (): void => rounds.schedulePoll()
  const confirmation = createPersonConfirmation({
    ...shared,
    isPending,
    isOtherDrawn,
    isConfirmed,
    isViewUsable,
    apply,
    close,
    schedulePoll,
  })
  const { isStaged, stage, prepareUseView, handleRoleChange } = confirmation
  const { verifyGeneration } = confirmedImages
  const drawn = createDrawnPersons({ ...shared, covers, form, verifyGeneration, stage })
  const earlierDrawings = createEarlierDrawings({ ...shared, apply, schedulePoll })
  const resume = createInterruptedOperations({
    ...shared,
    earlierDrawings,
    drawn,
    apply,
    prepareUseView,
    isAccepted: form.isAccepted,
  })
  const recovery = createPersonRecovery({
    ...shared,
    entry,
    isPending,
    apply,
    belongsToPreview,
    needsRefresh,
    resume,
    handleRoleChange,
    schedulePoll,
  })
  // Last link of the circle. From here on schedulePoll and the resume given to the openings can be
  // called.
  const rounds = createRecoveryRounds({ ...shared, isPending, needsRefresh, run: recovery.run })
  const generation = createPersonGeneration({
    ...shared,
    earlierDrawings,
    form,
    drawn,
    isPending,
    isConfirmed,
    isStaged,
    apply,
    runRound: recovery.run,
    schedulePoll,
    close,
  })
  const restartUnstarted = createUnstartedDrawing({ ...shared, schedulePoll })
  // The guard goes out as the very object that the sources read, so an invalidate put on it takes
  // effect there.
  return {
    restartUnstarted,
    ...sources,
    ...display,
    thumbnails,
    confirmedImages,
    openings,
    answers,
    confirmation,
    rounds,
    generation,
    isPending,
    isOtherDrawn,
    isConfirmed,
    needsRefresh,
    guard,
  }
}
