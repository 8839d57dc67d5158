/*
 * Takes a person whom the server has drawn to the end the creator asked for: staged for a role, or
 * shown as a cover. Control enters through accept, which informs the form and hands a completed
 * use to finish; finish looks for a still valid order and goes to choose with one, to show
 * without. Currency is captured before the first wait and tested again after it, so a late answer
 * changes nothing and accept returns false. The form hears of completion only after that work
 * succeeded. Apart from this path, mayDrawAgain compares a preparation with what is staged or
 * selected before one period is drawn anew.
 */
import { sameCanonical } from '@/lib/canonical'
import { PromoWorkbenchError } from '../workbench/workbench-error'
import type { ConfirmedImages } from './confirmed-images'
import type { FormGeneration } from './form-generation'
import { firstGeneratedPortrait, personGenerationOutcome } from './generated-persons'
import { isInactiveRead } from './inactive-read'
import { requiredPeriods } from './library-periods'
import type { PersonActivity } from './person-activity'
import type { PersonCovers } from './person-covers'
import type { IsCurrent, PersonCurrency } from './person-currency'
import type { PersonImages } from './person-images'
import type { PersonJournal } from './person-journal'
import type { PersonLibraryContext, PersonPreview } from './person-library-types'
import type { PendingOf } from './person-operations'
import { looksOfRole, requiredLabels } from './person-periods'
import { preparationRefOf, type PersonReads } from './person-reads'
import type { PersonPreparation, PersonUse } from './person-records'
import type { PersonStrip } from './person-strip'
import { preparedPeriods } from './prepared-periods'
import type { RoleSelections } from './role-selections'
import { personImageFingerprint, seenPeriods } from './staged-person'

interface DrawnOptions {
  context: Pick<PersonLibraryContext, 'workspace' | 'stagedPerson'>
  currency: PersonCurrency
  activity: PersonActivity
  journal: PersonJournal
  selections: RoleSelections
  strip: PersonStrip
  covers: PersonCovers
  reads: PersonReads
  images: PersonImages
  form: FormGeneration
  verifyGeneration: ConfirmedImages['verifyGeneration']
  /**
   * Receives the finished preview from choose, which waits for it; a rejection ends in the catch
   * of finish.
   */
  stage(shown: PersonPreview): Promise<void>
}

export type DrawnPersons = ReturnType<typeof createDrawnPersons>

/** What happens to a person once the server has drawn them. */
export function createDrawnPersons(options: DrawnOptions) {
  const { context, currency, activity, journal, selections, strip, covers, reads, images, form } = options
  // Read from the workspace on each call, so the labels follow the requirements as they are then;
  // without a workspace the list is empty.
  const labelsOf = (roleId: string): string[] => requiredLabels(context.workspace()?.requirements ?? [], roleId)

  /** Gives the role to the person who was drawn for it, as the creator has asked. */
  async function choose(use: PersonUse, order: PendingOf<'generate'>, isActive: IsCurrent): Promise<void> {
    const { role_id: roleId, person_id: personId, operation_key: sourceGeneration } = use
    // The role has to match in any case, the person only if the order names one: an order without
    // a person takes whoever was drawn.
    if (roleId !== order.role || (order.person && personId !== order.person)) {
      throw new PromoWorkbenchError('人物生成结果已变化')
    }
    if (!roleId || !personId) throw new PromoWorkbenchError('人物生成结果不完整')
    // Already staged from this very generation, so a repeated accept of the same use neither reads
    // nor stages again and still counts as done.
    if (context.stagedPerson(roleId)?.generation?.operationKey === sourceGeneration) return
    const preparation = await reads.preparation(use)
    // The order is compared by identity after the wait: if another has taken its place meanwhile,
    // this person must not be staged over the newer choice.
    if (!isActive() || findOrder(sourceGeneration) !== order) return
    if (preparation.person_id !== personId || preparation.preparation_ref !== preparationRefOf(use)) {
      throw new PromoWorkbenchError('人物生成结果已变化')
    }
    const periods = preparedPeriods(preparation, use, labelsOf(roleId)).map((period) => period.preview)
    // An empty list needs its own test, since some() is false for it and would let a person
    // without periods through.
    if (periods.length === 0 || periods.some((period) => period.state !== 'ready')) {
      throw new PromoWorkbenchError('人物所需时期尚未准备完整')
    }
    // Blank names are passed over: '  ' in the use and 'Lin' in the preparation give 'Lin'.
    const name = use.display_name.trim() || preparation.display_name.trim() || '人物'
    await options.stage({ personId, roleId, name, periods, preparation, sourceGeneration, loading: false, message: '' })
  }

  /** The form closes only when there is something to see. */
  async function show(use: PersonUse, isCurrent: IsCurrent): Promise<void> {
    const preparation = await reads.preparation(use)
    const periods = await images.readPrepared(preparation, use)
    const portrait = firstGeneratedPortrait(use)
    // The generated portrait comes first. Otherwise the images of the periods are flattened, so a
    // first period without images doesn't hide a picture in the second.
    const url = portrait ? await reads.generationImage(portrait) : periods.flatMap((period) => period.images)[0]?.url
    // Tested after the last wait and before the cover is written, so an outdated read ends
    // quietly, even if it found no picture.
    if (!isCurrent()) return
    const personId = use.person_id ?? ''
    if (!url) throw new Error('drawn person without a picture')
    covers.showDrawn(personId, covers.keyOf({ person_id: personId, source: 'generation' }), url)
  }

  /** Names the last choice that was made for a role, on this phone or elsewhere. */
  function holderOf(roleId: string): string {
    const { requirements = [], coverage } = context.workspace() ?? {}
    const looks = looksOfRole(requirements, roleId).map((look) => look.requirement_id)
    const revisions = coverage?.items
      .filter((item) => looks.includes(item.requirement_id))
      .map((item) => item.binding_revision)
    // A staged choice names itself by its operation key. Otherwise the highest binding revision
    // among the role's looks counts: 2 and 5 give 'revision-5'. The leading 0 makes it
    // 'revision-0' when there are none, where Math.max alone would give -Infinity.
    return context.stagedPerson(roleId)?.operationKey ?? `revision-${Math.max(0, ...(revisions ?? []))}`
  }

  /** What was ordered for a role, also when its creator has ordered somebody for another role since. */
  function findOrder(key: string): PendingOf<'generate'> | undefined {
    const order = journal.findDrawing(key)
    if (!order?.selectOnCompletion || !journal.isNewest(order)) return undefined
    // An order that is no longer pending holds only while the role is as it was when ordered: if
    // it replaces 'revision-2' and the role has reached 'revision-3', the later choice stands and
    // nothing is found.
    return order === journal.pending.value || order.replaces === holderOf(order.role) ? order : undefined
  }

  async function finish(use: PersonUse): Promise<boolean> {
    const { operation_key: key } = use
    const order = findOrder(key)
    // Neither ordered for a role nor awaited by the form: there is nothing to read, and it counts
    // as done.
    if (!order && !form.isToBeShown(key)) return true
    const isActive = currency.capture('active')
    try {
      await (order ? choose(use, order, isActive) : show(use, isActive))
      // choose and show also return quietly when they are outdated, so this has to be tested
      // before the strip gets a new newest person.
      if (!isActive()) return false
      strip.newest.value = use.person_id ?? ''
      return true
    } catch (failure) {
      // What was read for has changed: the next look at the server tries it again.
      if (!isActive() || isInactiveRead(failure)) return false
      activity.report(failure)
      // Neither outcome is 'completed', so isToBeShown stays true for a key begun in the form, and
      // a later accept can try again.
      form.report(key, order ? 'selection-unavailable' : 'image-unavailable')
      return false
    }
  }

  return {
    holderOf,
    /** False when the person can't be shown or chosen yet. */
    async accept(use: PersonUse): Promise<boolean> {
      form.accept(use)
      // Has to come before the report below: once 'completed' is recorded, isToBeShown turns false
      // and a failed picture wouldn't be tried again.
      if (use.state === 'completed' && !(await finish(use))) return false
      const outcome = personGenerationOutcome(use)
      if (outcome) form.report(use.operation_key, outcome)
      else form.goOn(use.operation_key)
      // Gets a function instead of a value, so the number shown can be read when it is needed. It
      // isn't waited for.
      if (use.state === 'completed') covers.loadDrawn(() => strip.shown.value)
      return true
    },

    /** One age is drawn anew only while the person is still the one who was confirmed. */
    async mayDrawAgain(preparation: PersonPreparation, roleId: string, periodId: string): Promise<boolean> {
      const staged = context.stagedPerson(roleId)
      const { person_id: personId, current_periods: current } = preparation
      // Somebody else is staged for the role, or nobody: then the selection decides, and the
      // period must be among the person's current ones.
      if (staged?.personId !== personId) {
        const hasPeriod = current.some((period) => period.period_id === periodId)
        return hasPeriod && selections.holdsPeriods(personId, current, roleId)
      }
      const verified = await options.verifyGeneration(staged)
      // A staged person who came from a generation needs it verified. One without a generation
      // goes on with the periods of the library.
      if (staged.generation && !verified) return false
      const periods = verified
        ? preparedPeriods(preparation, verified.generation, labelsOf(roleId))
        : requiredPeriods(current, labelsOf(roleId))
      const seen = seenPeriods(periods.map((period) => period.preview))
      // A period without a source result passes. One that has a result must find the same result
      // inherited under its own period id.
      const isInherited = seen.every(
        ({ period_id: id, source_result: result }) =>
          !result || sameCanonical(result, preparation.inherited_results[id]?.source_result),
      )
      const { composition } = staged
      const isSameComposition =
        !composition ||
        (composition.revision === preparation.composition_revision &&
          sameCanonical(composition.base, preparation.base_library))
      // The fingerprint is taken from all seen periods, not from the requested one alone.
      return (
        seen.some((period) => period.period_id === periodId) &&
        personImageFingerprint(seen) === staged.imageFingerprint &&
        isInherited &&
        isSameComposition
      )
    },
  }
}
