/*
 * Takes a wish for a drawn person from the checks to the server's answer. generate decides whether
 * to refuse it, go on with an earlier drawing, resume the pending order or send a new one. A new
 * order is written into the journal before each request, so that it can be found again by its
 * operation key when the answer is lost. Failures go through recoverFrom, and success is judged by
 * whether uses has accepted the key, not by the request having returned. After every await, the
 * captured rounds tell whether the same sheet and role are still there.
 */
import { cleanAssetName } from '../workbench/tiles/asset-names'
import { toPromoWorkbenchError } from '../workbench/workbench-error'
import type { DrawnPersons } from './drawn-persons'
import type { EarlierDrawings } from './earlier-drawings'
import type { FormGeneration } from './form-generation'
import { missingPeriod } from './library-periods'
import { PERSON_CHANGED, STILL_BUSY, type PersonActivity } from './person-activity'
import type { PersonCatalogue } from './person-catalogue'
import type { PersonWorkbenchClient } from './person-client'
import type { IsCurrent, PersonCurrency } from './person-currency'
import { mayHaveArrived, isRefused } from './person-failures'
import type { PersonJournal } from './person-journal'
import type { PersonLibraryContext, PersonPreview, PersonSheetAction, RecoveryRound } from './person-library-types'
import { cutPersonName, numberedPersonName } from './person-names'
import {
  drawnKeyOf,
  operationRoleOf,
  type PersonGenerationRequest,
  type PersonGenerationStart,
  type PersonPreparationRequest,
  type OrderMark,
} from './person-operations'
import type { PersonPreviews } from './person-preview'
import type { PersonPreparation, PersonUse } from './person-records'
import type { PersonUses } from './person-uses'

/**
 * isPending decides between resuming and sending anew, and apply takes in the use that the server
 * answers with. These are asked at the moment of need, because the state behind them can change
 * during a request.
 */
interface GenerationOptions {
  context: Pick<PersonLibraryContext, 'role' | 'workspace'>
  currency: PersonCurrency
  activity: PersonActivity
  journal: PersonJournal
  uses: PersonUses
  catalogue: PersonCatalogue
  previews: PersonPreviews
  form: FormGeneration
  drawn: DrawnPersons
  earlierDrawings: EarlierDrawings
  isPending(): boolean
  isConfirmed(): boolean
  isStaged(): boolean
  apply(use: PersonUse): Promise<void>
  runRound(round: RecoveryRound): Promise<boolean>
  schedulePoll(): void
  close(): void
}

/** What the creator has asked for. */
interface Wish {
  /**
   * A periodId asks for one age once more. Without it, the wish is for a new person, or for the
   * missing ages when a person is shown.
   */
  description: string
  photo?: string
  requirements?: string
  periodId?: string
}

const UNFINISHED = '人物生成未完成，请重试'

export type PersonGeneration = ReturnType<typeof createPersonGeneration>

/** Has persons drawn: somebody new, the ages that are missing, or one age once more. */
export function createPersonGeneration(options: GenerationOptions) {
  const { context, currency, activity, journal, uses, previews, form, earlierDrawings } = options

  /** The last thing that was asked for the character on the screen, while it is under way. */
  function input(): PersonGenerationRequest | null {
    // An order for another role isn't offered here, and a pending confirmation holds no wish. A
    // preparation gives the request that is to follow it.
    const pending = journal.pending.value
    if (!pending || operationRoleOf(pending) !== context.role()?.entityRef) return null
    if (pending.kind === 'prepare') return pending.next ?? null
    return pending.kind === 'generate' ? pending.body : null
  }

  // No photo and an empty photo count as the same. The period must match exactly, so a redraw of
  // one age never passes for a whole drawing.
  const isSameWish = (wish: Wish, known: PersonGenerationRequest | null): known is PersonGenerationRequest =>
    known !== null &&
    known.description === wish.description &&
    (known.source_upload || '') === (wish.photo || '') &&
    known.period_id === wish.periodId

  function newName(roleName: string): { display_name: string; numbered_name?: true } {
    const { person_generation_start: isDirect, person_numbered_names: isNumbered } =
      context.workspace()?.capabilities ?? {}
    const stem = cleanAssetName(roleName, 'character')
    // With both capabilities the bare stem is sent together with the numbered_name flag, and no
    // number is chosen here. Otherwise the name is chosen against all those known on this side.
    if (isDirect && isNumbered) return { display_name: cutPersonName(stem), numbered_name: true }
    const named = [...options.catalogue.items.value, ...uses.generations.value.values(), ...uses.uses.value]
    // Archived orders count too, since a person ordered there may not be in the lists yet and the
    // same name could be given twice.
    const archived = journal.archives.value.flatMap((one) => {
      if (one.kind === 'prepare') return one.body.display_name
      return one.kind === 'generate' && one.start ? one.start.display_name : []
    })
    return { display_name: numberedPersonName(stem, [...named.map((one) => one.display_name), ...archived]) }
  }

  async function preparationFor(
    client: PersonWorkbenchClient,
    shown: PersonPreview | null,
    body: PersonPreparationRequest,
    next: PersonGenerationRequest,
    mark: OrderMark,
  ): Promise<PersonPreparation> {
    // A shown preparation is used again only if it belongs neither to a saved person nor to an
    // earlier generation. Nothing is written or sent then.
    const isPrepared = shown?.preparation && !shown.person && !shown.sourceGeneration
    if (isPrepared && shown.preparation) return shown.preparation
    // The drawing request is kept as next, so input can still give the wish if the answer to the
    // preparation never comes.
    journal.write({ kind: 'prepare', body, next, ...mark })
    return client.api.prepare(body)
  }

  /** The sheet shows what is being made. */
  function showWaiting(
    shown: PersonPreview | null,
    roleId: string,
    name: string,
    preparation: PersonPreparation,
  ): void {
    const { person_id: personId } = preparation
    const periods = previews.labelsOf(roleId).map((label) => missingPeriod(label, 'loading'))
    // A sheet that is already shown keeps its periods. Only a new one starts with every label of
    // the role as loading.
    const base: PersonPreview = shown ?? { personId, roleId, name, periods, loading: false, message: '' }
    previews.set({ ...base, preparation, message: '正在准备本片所需的全部时期' })
  }

  /** Sends the wish. Everything is written down before it leaves. */
  async function send(
    client: PersonWorkbenchClient,
    body: PersonGenerationRequest,
    shown: PersonPreview | null,
    isCurrent: IsCurrent,
    mark: OrderMark,
  ): Promise<void> {
    const role = context.role()
    if (!role) return
    const { entityRef: role_id } = role
    const { display_name, ...numbering } = shown ? { display_name: shown.name } : newName(role.name)
    // For a new person one request can do both steps, so there is no preparation, and the journal
    // keeps the whole start.
    if (!shown && context.workspace()?.capabilities.person_generation_start) {
      const start: PersonGenerationStart = { ...body, role_id, display_name, ...numbering }
      journal.write({ kind: 'generate', body, role: role_id, start, ...mark })
      currency.end('operation')
      return options.apply(await client.api.startGeneration(start))
    }
    // Before the missing ages are drawn, it is asked whether they are still missing. If not,
    // nothing is sent and generate answers by whether the key is accepted.
    const isCompleting = shown !== null && !body.period_id
    if (isCompleting && !(await earlierDrawings.isStillMissing(client, shown.personId, mark))) return
    if (!isCurrent()) return
    const source = shown?.sourceGeneration && shown.preparation?.preparation_ref
    // The preparation has an operation key of its own, apart from the one in body. It names the
    // source preparation of an earlier generation, or else the shown person, or neither for
    // somebody new.
    const preparationBody: PersonPreparationRequest = {
      operation_key: client.key(),
      role_id,
      display_name,
      ...(source ? { source_preparation_ref: source } : shown && { person_id: shown.personId }),
    }
    const preparation = await preparationFor(client, shown, preparationBody, body, mark)
    // If the creator has left by now, the drawing isn't begun. A preparation that was written down
    // stays in the journal.
    if (!isCurrent()) return
    if (body.period_id && !(await mayDrawAgain(preparation, role_id, body.period_id, isCurrent))) return
    const { preparation_ref, person_id: person } = preparation
    journal.write({ kind: 'generate', preparation: preparation_ref, body, role: role_id, person, ...mark })
    // Whatever was captured with the operation scope before this stops counting. The isCurrent
    // used here goes by other scopes, so it still holds.
    currency.end('operation')
    showWaiting(shown, role_id, display_name, preparation)
    await options.apply(await client.api.generate(preparation_ref, body))
  }

  async function mayDrawAgain(
    preparation: PersonPreparation,
    roleId: string,
    periodId: string,
    isCurrent: IsCurrent,
  ): Promise<boolean> {
    const isUnchanged = await options.drawn.mayDrawAgain(preparation, roleId, periodId)
    if (!isCurrent()) return false
    if (isUnchanged) return true
    // The order is taken out of the journal, since it must not be resumed for a person who has
    // changed.
    journal.write(null)
    activity.say(PERSON_CHANGED)
    return false
  }

  /** The answer is lost, but the server may have begun. */
  async function lookFor(key: string, isCurrent: IsCurrent): Promise<boolean> {
    const pending = journal.pending.value
    // A pending confirmation isn't a drawing, so no round is run for it.
    if (pending?.kind === 'confirm') return false
    await options.runRound({ isForced: false, isCurrent, onlyKey: key })
    // The round may end without this order having been found, so the key itself is asked about.
    return uses.isAccepted(key)
  }

  async function recoverFrom(failure: unknown, key: string, isCurrent: IsCurrent, mayLook: boolean): Promise<boolean> {
    const pending = journal.pending.value
    // An accepted key outweighs a refusal: the order exists, whatever the last answer said.
    const isOver = isRefused(failure) && !uses.isAccepted(key)
    // Also when nobody looks any more: it would be offered again for good.
    if (isOver && pending && drawnKeyOf(pending) === key) journal.settle(pending)
    // This comes before the check for the sheet, so a drawing that was accepted counts even when
    // nobody looks any more.
    if (uses.isAccepted(key)) return true
    if (!isCurrent()) return false
    if (isOver || !pending) {
      // What wasn't written down was never sent, so there is no progress to wait for.
      const isUnsent = !isOver && toPromoWorkbenchError(failure).kind === 'pending'
      if (isUnsent) activity.say(UNFINISHED)
      else activity.report(failure)
      return false
    }
    // Only a first sending from the form looks for a lost order. A resumed one has just had its
    // round, and a wish from the sheet ends with the message below.
    if (mayLook && mayHaveArrived(failure) && (await lookFor(key, isCurrent))) return true
    if (!isCurrent() || activity.revoke(failure)) return false
    activity.say('人物生成状态暂未确认，请稍后重试')
    form.report(key, 'unknown')
    return false
  }

  /** Goes on with what was asked for before, in the very same words. */
  async function resume(key: string, isCurrent: IsCurrent): Promise<boolean> {
    // Unlike lookFor, this round is forced and may send the order again.
    const isDone = await options.runRound({ isForced: true, isCurrent, onlyKey: key, mayResend: true })
    // What was refused is over, and the creator is told why.
    if (!isDone && isCurrent() && journal.pending.value) form.report(key, 'unknown')
    return isDone && uses.isAccepted(key)
  }

  function mayBegin(shown: PersonPreview | null, periodId: string | undefined): boolean {
    if (activity.busy.value || activity.restarting.value || !uses.restored.value) return false
    // Without a period only a read-only sheet stands in the way. With no sheet at all, a new
    // person may be begun.
    if (!periodId) return !shown?.readOnly
    const hasPeriod = shown?.periods.some((period) => period.required && period.id === periodId)
    // One age is drawn again only if the sheet requires it, the person is confirmed and the image
    // is ready.
    return hasPeriod === true && options.isConfirmed() && previews.imageReady.value
  }

  // A sheet that is still loading counts as complete, so nothing is ordered before its missing
  // ages are known.
  const isComplete = (shown: PersonPreview | null, periodId: string | undefined): boolean =>
    shown !== null && (shown.loading || (!periodId && previews.missing.value.length === 0))

  // Empty requirements are sent, and only undefined ones are left out. An empty photo or period is
  // left out altogether.
  const bodyOf = (client: PersonWorkbenchClient, { description, requirements, photo, periodId }: Wish) => ({
    operation_key: client.key(),
    description,
    ...(requirements !== undefined && { shared_requirements: requirements }),
    ...(photo && { source_upload: photo }),
    ...(periodId && { period_id: periodId }),
  })

  /** Shows what is under way. Gives the way to end that, which tells whether the server has begun. */
  function begin(shown: PersonPreview | null, role: string, key: string, isWanted: IsCurrent | undefined) {
    const isActive = currency.capture('active')
    const end = activity.begin()
    const token = currency.previewToken()
    const action: PersonSheetAction | null = shown && {
      kind: 'complete',
      token,
      role,
      person: shown.personId,
      operation: key,
    }
    if (action) activity.takeAction(action)
    form.begin(key, isWanted?.() ?? false)
    // activity is released first, whatever has happened. The rest is skipped once the wizard has
    // been left, because the sheet and form may belong to a later visit.
    return (isCurrent: IsCurrent): void => {
      end()
      if (!isActive()) return
      // While the order is pending, the sheet keeps its action, as the drawing may still be going
      // on.
      if (action && !journal.pending.value) activity.dropAction(action)
      if (isWanted && isCurrent() && !uses.isAccepted(key)) {
        form.stop()
        // A reason that was already told isn't covered by the general message.
        if (!activity.error.value) activity.say(UNFINISHED)
      }
      options.schedulePoll()
    }
  }

  function markFor(shown: PersonPreview | null, roleId: string, isOfForm: boolean): OrderMark {
    // For a shown person the order names the generation it follows. Only a staged order from the
    // form is selected on completion and replaces the role's holder.
    if (shown) return { follows: uses.generationOf(shown.personId)?.operation_key }
    if (!isOfForm || !options.isStaged()) return {}
    return { selectOnCompletion: true, replaces: options.drawn.holderOf(roleId) }
  }

  /** False when the phone can't keep what was under way. */
  function makeRoom(): boolean {
    try {
      journal.archivePending()
      return true
    } catch (failure) {
      activity.report(failure)
      return false
    }
  }

  async function generate(wish: Wish, isWanted?: IsCurrent): Promise<boolean> {
    const client = currency.client()
    const role = context.role()
    const shown = previews.preview.value
    if (!client || !role || !mayBegin(shown, wish.periodId)) return false
    const isAgain = options.isPending()
    const known = input()
    // A pending order can be resumed only from the form and with the same wish. Any other request
    // meets the busy message and leaves it untouched.
    if (isAgain && !(isWanted && isSameWish(wish, known))) {
      activity.say(STILL_BUSY)
      return false
    }
    if (!isAgain && isComplete(shown, wish.periodId)) return false
    const earlier = isAgain || !shown ? undefined : earlierDrawings.find(shown)
    if (earlier) return earlierDrawings.goOnWith(client, earlier)
    if (!isAgain && shown && !wish.periodId && earlierDrawings.isOutdated(shown)) {
      activity.say(PERSON_CHANGED)
      return false
    }
    // The pending order is archived only after all the checks above, so a request that is turned
    // down moves nothing.
    if (!isAgain && !makeRoom()) return false

    const isShown = currency.capture('active', 'preview', 'role')
    const isCurrent = (): boolean => isShown() && (isWanted?.() ?? true)
    const mark = markFor(shown, role.entityRef, isWanted !== undefined)
    // Resuming keeps the earlier body and so its key: an order pending as k1 goes on as k1, while
    // a new wish gets a fresh key.
    const body = (isAgain && known) || bodyOf(client, wish)
    const key = body.operation_key
    const end = begin(shown, role.entityRef, key, isWanted)
    try {
      // Awaited here so that a failure reaches the catch below and the activity doesn't end before
      // the round does.
      if (isAgain) return await resume(key, isCurrent)
      await send(client, body, shown, isCurrent, mark)
      return uses.isAccepted(key)
    } catch (failure) {
      return await recoverFrom(failure, key, isCurrent, isWanted !== undefined && !isAgain)
    } finally {
      end(isCurrent)
    }
  }

  return {
    input,
    generate,
    /** Leaves the drawing that is under way to the server. */
    beginIndependent(): boolean {
      // If the pending order can't be archived, nothing else is touched. Closing first would leave
      // the creator without the sheet and with the order still in the way.
      if (!currency.client() || !makeRoom()) return false
      form.forget()
      activity.stop()
      currency.end('operation')
      options.close()
      options.schedulePoll()
      return true
    },
  }
}
