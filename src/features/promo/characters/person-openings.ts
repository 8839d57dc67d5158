import { libraryPersonCoversGeneration } from './generated-persons'
import { isInactiveRead } from './inactive-read'
import type { PersonActivity } from './person-activity'
import type { PersonCatalogue } from './person-catalogue'
import type { IsCurrent, PersonCurrency } from './person-currency'
import { shownImage } from './person-images'
import type { PersonJournal } from './person-journal'
import type { PersonLibraryContext, PersonPreview, PersonPreviewPeriod } from './person-library-types'
import { isPreparatory, operationKeyOf, type PendingOf, type PendingPersonOperation } from './person-operations'
import type { PersonPreviews } from './person-preview'
import { preparationRefOf, type PersonReads } from './person-reads'
import type { PersonRecord, PersonUse } from './person-records'
import type { PersonStrip } from './person-strip'
import type { PersonUses } from './person-uses'
import { confirmSourceViewRef, withoutBindingState } from './role-binding'
import { isSameSelection, type RoleSelections } from './role-selections'

interface OpeningOptions {
  context: Pick<PersonLibraryContext, 'role' | 'entryPresented' | 'formOpen' | 'previewHidden'>
  currency: PersonCurrency
  activity: PersonActivity
  journal: PersonJournal
  uses: PersonUses
  selections: RoleSelections
  catalogue: PersonCatalogue
  strip: PersonStrip
  reads: PersonReads
  previews: PersonPreviews
  libraryThumbnail(personId: string): string | undefined
  drawnThumbnail(personId: string): string | undefined
  selectedThumbnail(label: string): string | undefined
  /** What is pending belongs to another character, and the server isn't at work on it. */
  isLeftElsewhere(): boolean
  /** Sends again what was interrupted. */
  resume(): Promise<unknown>
}

type Subject = Pick<PersonPreview, 'personId' | 'name'> & Partial<PersonPreview>

/** Every way in which somebody comes into the sheet. Only the last one that was asked for shows up. */
export function createPersonOpenings(options: OpeningOptions) {
  const { context, currency, activity, journal, uses, selections, catalogue, strip, reads, previews } = options
  /** Somebody was opened by the creator, not by a recovery. */
  let isOpen = false

  function close(): void {
    currency.end('preview')
    isOpen = false
    activity.dropAction()
    activity.clearError()
    previews.set(null)
  }

  /** The small picture that is known already, until the others are there. */
  function coverPeriod(personId: string, url: string | undefined, label?: string): PersonPreviewPeriod[] {
    if (!url) return []
    const id = `cover-${personId}`
    const shown = label ?? previews.labelsOf(context.role()?.entityRef ?? '')[0] ?? '人物封面'
    return [{ id, label: shown, required: false, definition: '', state: 'ready', images: [shownImage(id, url)] }]
  }

  /** The library may change while it is read, which is no failure: then the person is read again. */
  async function readInto(isCurrent: IsCurrent, read: () => Promise<void>): Promise<void> {
    while (isCurrent()) {
      try {
        return await read()
      } catch (failure) {
        if (!isCurrent()) return
        if (isInactiveRead(failure)) continue
        previews.markReadFailed()
        activity.report(failure)
        return
      }
    }
  }

  /** Shows what is known of somebody at once, and all the rest when it was read. */
  async function show(subject: Subject, read: (isCurrent: IsCurrent) => Promise<void>): Promise<void> {
    const role = context.role()
    if (!currency.client() || !role) return
    close()
    isOpen = true
    const isCurrent = currency.capture('active', 'preview', 'role')
    previews.set({ roleId: role.entityRef, periods: [], loading: true, message: '', ...subject })
    await readInto(isCurrent, () => read(isCurrent))
  }

  /** Something else may still be under way. Then it is tried again when the creator asks for it. */
  async function resume(isCurrent: IsCurrent): Promise<void> {
    await options.resume()
    if (isCurrent() && previews.preview.value?.loading) previews.markReadFailed()
  }

  /** The sheet of a person who is still being drawn shows that drawing, and orders no other. */
  function operationOf(personId: string): PersonUse | undefined {
    const drawing = uses.drawingOf(personId)
    return drawing?.state === 'pending' ? drawing : undefined
  }

  const open = (person: PersonRecord, isFresh = false): Promise<void> => {
    const { person_id: personId, display_name: name } = person
    const periods = coverPeriod(personId, options.libraryThumbnail(personId))
    return show({ personId, name, periods, operation: operationOf(personId) }, async (isCurrent) => {
      const read = isFresh ? currency.client()?.api.person(personId) : reads.person(person)
      if (read) await previews.showLibraryPerson(await read, isCurrent)
    })
  }

  /**
   * Somebody who was drawn and confirmed before, and whom the pages of the library haven't shown yet. The library may have got
   * only those ages that a role needs.
   */
  const openSaved = (personId: string, name: string, generation: PersonUse): Promise<void> =>
    show({ personId, name }, async (isCurrent) => {
      const person = await reads.savedPerson(personId, generation)
      if (!isCurrent()) return
      catalogue.add(person)
      if (!libraryPersonCoversGeneration(person, generation)) return openGeneration(generation)
      await previews.showLibraryPerson(person, isCurrent)
    })

  /** What is still to be done with this very person goes on; anything else gives way. */
  function makeWay(generation: PersonUse, roleId: string): 'goes-on' | 'free' | 'taken' {
    const pending = journal.pending.value
    if (!pending) return 'free'
    if (pending.kind === 'confirm' && !options.isLeftElsewhere()) {
      activity.say('上次人物选择仍在处理中，请稍后重试')
      return 'taken'
    }
    const isOfPerson =
      pending.kind === 'view'
        ? pending.role === roleId && pending.person === generation.person_id
        : pending.kind === 'prepare' &&
          !pending.next &&
          pending.body.role_id === roleId &&
          pending.body.source_preparation_ref === preparationRefOf(generation)
    if (isOfPerson) return 'goes-on'
    const isOwnDrawing = pending.kind === 'generate' && pending.person === generation.person_id
    if (isOwnDrawing || operationKeyOf(pending) === generation.operation_key) return 'free'
    try {
      journal.archivePending()
      return 'free'
    } catch (failure) {
      activity.report(failure)
      return 'taken'
    }
  }

  async function openGeneration(generation: PersonUse, initialPeriod?: string): Promise<void> {
    const { person_id: personId, operation_key: sourceGeneration } = generation
    const role = context.role()
    if (!currency.client() || !role || !personId || generation.state !== 'completed') return
    const way = makeWay(generation, role.entityRef)
    if (way === 'taken') return
    const subject: Subject = {
      personId,
      name: generation.display_name.trim() || '人物',
      sourceGeneration,
      initialPeriod,
      periods: coverPeriod(personId, options.drawnThumbnail(personId)),
      operation:
        operationOf(personId) ?? (generation.role_id === role.entityRef ? withoutBindingState(generation) : undefined),
    }
    await show(subject, async (isCurrent) => {
      if (way === 'goes-on') return resume(isCurrent)
      const preparation = await reads.preparation(generation)
      const base = previews.preview.value
      if (base && isCurrent()) await previews.showPreparedPeriods(preparation, generation, base, isCurrent)
    })
  }

  /** Exactly what was about to be confirmed. */
  async function openConfirmationSource(confirmation: PendingOf<'confirm'>): Promise<void> {
    const { body, role, person: personId, generation: sourceGeneration } = confirmation
    if (context.role()?.entityRef !== role) return
    const operation = uses.find(body.operation_key)
    const name = strip.find(personId)?.display_name ?? '人物'
    await show({ personId, name, sourceGeneration, operation }, async (isCurrent) => {
      const viewRef = confirmSourceViewRef(body)
      const view = await reads.view(viewRef)
      const isSame =
        'source_view_ref' in body
          ? view.composition_revision === body.composition_revision
          : view.view_digest === body.view_digest
      if (view.view_ref !== viewRef || !isSame) throw new Error('person view has changed')
      const base = previews.preview.value
      if (base) await previews.showUseView(view, base, isCurrent)
      if (isCurrent()) previews.update({ operation: uses.find(body.operation_key) ?? operation })
    })
  }

  function pendingConfirmationOf(personId: string): PendingOf<'confirm'> | undefined {
    const pending = journal.pending.value
    const isOfPerson =
      pending?.kind === 'confirm' && pending.person === personId && pending.role === context.role()?.entityRef
    return isOfPerson ? pending : undefined
  }

  const hasFailed = (pending: PendingPersonOperation): boolean =>
    pending.kind === 'generate' && uses.hasFailed(operationKeyOf(pending))

  /** An operation that leads to nobody any more must not hold up the person on the screen. */
  function leaveBehind(isOver: (pending: PendingPersonOperation) => boolean): boolean {
    const pending = journal.pending.value
    if (!pending || !isOver(pending)) return true
    try {
      journal.archivePending()
      return true
    } catch (failure) {
      activity.report(failure)
      return false
    }
  }

  async function openLibraryItem(personId: string): Promise<void> {
    const confirmation = pendingConfirmationOf(personId)
    if (confirmation) return openConfirmationSource(confirmation)
    const item = strip.find(personId)
    const person = catalogue.find(personId)
    const generation = uses.generationOf(personId)
    const isSaved = item?.source === 'library' || (generation && selections.isConfirmed(generation.operation_key))
    if (!isSaved) return generation && openGeneration(generation)
    // Or the role would go to somebody who was looked at before.
    if (!leaveBehind((pending) => hasFailed(pending) || isPreparatory(pending))) return
    if (item?.source === 'library' && person) return open(person)
    if (generation) return openSaved(personId, item?.display_name ?? '人物', generation)
  }

  async function inspectSelected(label: string): Promise<void> {
    const role = context.role()
    const selection = selections.of(role?.entityRef)
    if (!role || !selection) return
    const { use, receipt } = selection
    const personId = receipt.person_id
    const stillPlays = (): boolean => isSameSelection(selections.of(role.entityRef), selection)
    const subject: Subject = {
      personId,
      name: catalogue.find(personId)?.display_name ?? role.name,
      readOnly: true,
      initialPeriod: label,
      periods: coverPeriod(personId, options.selectedThumbnail(label), label),
    }
    let isOwn: IsCurrent = () => false
    await show(subject, async (isCurrent) => {
      isOwn = isCurrent
      const isPresented = context.entryPresented()
      try {
        const view = await reads.view(use.view_ref, isPresented ? 'selected' : 'foreground', isPresented)
        const base = previews.preview.value
        if (base) await previews.showUseView(view, base, isCurrent, stillPlays)
      } catch (failure) {
        if (stillPlays()) throw failure
      }
    })
    if (isOwn() && !stillPlays()) close()
  }

  /** Reads the same view once more, with the pictures that were missing. */
  async function reloadView(shown: PersonPreview, viewRef: string): Promise<void> {
    activity.clearError()
    previews.update({ loading: true, message: shown.readOnly ? '' : '请查看完整人物内容后确认使用' })
    const isCurrent = currency.capture('active', 'preview', 'role')
    await readInto(isCurrent, async () => {
      const view = await reads.view(viewRef)
      const base = previews.preview.value
      if (base) await previews.showUseView(view, base, isCurrent)
    })
  }

  return {
    close,
    open,
    openLibraryItem,
    openGeneration,
    openConfirmationSource,
    inspectSelected,
    /** Nobody waits any more for what was read when the wizard was left. */
    openAgain(): void {
      const { loading, readOnly, initialPeriod = '', personId = '' } = previews.preview.value ?? {}
      if (!loading) return
      close()
      void (readOnly ? inspectSelected(initialPeriod) : openLibraryItem(personId))
    },
    /** A drawing that fails while somebody else is looked at must not hold them up either. */
    followFailures(): void {
      const shown = previews.preview.value
      if (shown && !shown.operation && !activity.action.value) leaveBehind(hasFailed)
    },
    /** The person in the sheet was drawn, or got the ages that were missing. */
    async refreshFrom(generation: PersonUse): Promise<void> {
      const isCovered = context.formOpen() || context.previewHidden()
      const isView = journal.pending.value?.kind === 'view' || previews.preview.value?.view !== undefined
      // A recovery has shown what is being made.
      const isAwaited = previews.preview.value?.periods.some(({ state }) => state === 'loading')
      if (!(isOpen || isAwaited) || isCovered || isView) return
      const isCurrent = currency.capture('active', 'preview')
      await readInto(isCurrent, async () => {
        const preparation = await reads.preparation(generation)
        const shown = previews.preview.value
        if (!shown || !isCurrent()) return
        const base = { ...shown, person: undefined, sourceGeneration: generation.operation_key }
        await previews.showPreparedPeriods(preparation, generation, base, isCurrent)
        if (isCurrent()) previews.update({ message: '请查看完整人物内容后确认使用' })
      })
    },
    async reload(): Promise<void> {
      const shown = previews.preview.value
      if (!shown) return
      const pending = journal.pending.value
      const confirmation = pendingConfirmationOf(shown.personId)
      if (shown.readOnly && shown.initialPeriod) return inspectSelected(shown.initialPeriod)
      if (confirmation) return openConfirmationSource(confirmation)
      const waitsForView = pending !== null && isPreparatory(pending)
      if (shown.readFailed && shown.sourceGeneration && waitsForView) return void (await options.resume())
      if (shown.view) return reloadView(shown, shown.view.view_ref)
      const generation = shown.sourceGeneration && uses.findGeneration(shown.sourceGeneration)
      if (generation) return openGeneration(generation)
      const person = shown.person ?? catalogue.find(shown.personId)
      const newest = uses.generationOf(shown.personId)
      // They may have been drawn since, or got the ages that were missing.
      if (newest && !(person && libraryPersonCoversGeneration(person, newest))) return openGeneration(newest)
      if (person) await open(person, shown.readFailed)
    },
  }
}
