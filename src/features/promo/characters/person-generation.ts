import { cleanAssetName } from '../workbench/tiles/asset-names'
import type { DrawnPersons } from './drawn-persons'
import type { FormGeneration } from './form-generation'
import { missingPeriod } from './library-periods'
import type { PersonActivity } from './person-activity'
import type { PersonCatalogue } from './person-catalogue'
import type { PersonWorkbenchClient } from './person-client'
import type { IsCurrent, PersonCurrency } from './person-currency'
import { isOutcomeUnknown, isRefused, unlessMissing } from './person-failures'
import type { PersonJournal } from './person-journal'
import type { PersonLibraryContext, PersonPreview, PersonSheetAction, RecoveryRound } from './person-library-types'
import { cutPersonName, numberedPersonName } from './person-names'
import {
  roleOf,
  type PersonGenerationRequest,
  type PersonGenerationStart,
  type PersonPreparationRequest,
} from './person-operations'
import type { PersonPreviews } from './person-preview'
import { preparationRefOf } from './person-reads'
import type { PersonPreparation, PersonUse } from './person-records'
import type { PersonUses } from './person-uses'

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
  description: string
  photo?: string
  requirements?: string
  periodId?: string
}

const BUSY = '当前人物仍在处理中，请稍后再试'

export type PersonGeneration = ReturnType<typeof createPersonGeneration>

/** Has persons drawn: somebody new, the ages that are missing, or one age once more. */
export function createPersonGeneration(options: GenerationOptions) {
  const { context, currency, activity, journal, uses, previews, form } = options

  /** The last thing that was asked for the character on the screen, while it is under way. */
  function input(): PersonGenerationRequest | null {
    const pending = journal.pending.value
    if (!pending || roleOf(pending) !== context.role()?.entityRef) return null
    if (pending.kind === 'prepare') return pending.next ?? null
    return pending.kind === 'generate' ? pending.body : null
  }

  const isSameWish = (wish: Wish, known: PersonGenerationRequest | null): known is PersonGenerationRequest =>
    known !== null &&
    known.description === wish.description &&
    (known.source_upload || '') === (wish.photo || '') &&
    known.period_id === wish.periodId

  function newName(roleName: string): { display_name: string; numbered_name?: true } {
    const { person_generation_start: isDirect, person_numbered_names: isNumbered } =
      context.workspace()?.capabilities ?? {}
    const stem = cleanAssetName(roleName, 'character')
    if (isDirect && isNumbered) return { display_name: cutPersonName(stem), numbered_name: true }
    const named = [...options.catalogue.items.value, ...uses.generations.value, ...uses.uses.value]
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
    mark: { selectOnCompletion?: true },
  ): Promise<PersonPreparation> {
    const isPrepared = shown?.preparation && !shown.person && !shown.sourceGeneration
    if (isPrepared && shown.preparation) return shown.preparation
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
    const base: PersonPreview = shown ?? { personId, roleId, name, periods, loading: false, message: '' }
    previews.set({ ...base, preparation, message: '正在准备本片所需的全部时期' })
  }

  /** Sends the wish. Everything is written down before it leaves. */
  async function send(
    client: PersonWorkbenchClient,
    body: PersonGenerationRequest,
    shown: PersonPreview | null,
    isCurrent: IsCurrent,
    mark: { selectOnCompletion?: true },
  ): Promise<void> {
    const role = context.role()
    if (!role) return
    const { entityRef: role_id } = role
    const { display_name, ...numbering } = shown ? { display_name: shown.name } : newName(role.name)
    if (!shown && context.workspace()?.capabilities.person_generation_start) {
      const start: PersonGenerationStart = { ...body, role_id, display_name, ...numbering }
      journal.write({ kind: 'generate', body, role: role_id, start, ...mark })
      currency.end('operation')
      return options.apply(await client.api.startGeneration(start))
    }
    const source = shown?.sourceGeneration && shown.preparation?.preparation_ref
    const preparationBody: PersonPreparationRequest = {
      ...{ operation_key: client.key(), role_id, display_name },
      ...(source ? { source_preparation_ref: source } : shown && { person_id: shown.personId }),
    }
    const preparation = await preparationFor(client, shown, preparationBody, body, mark)
    if (!isCurrent()) return
    if (body.period_id && !(await mayDrawAgain(preparation, role_id, body.period_id, isCurrent))) return
    const { preparation_ref, person_id: person } = preparation
    journal.write({ kind: 'generate', preparation: preparation_ref, body, role: role_id, person, ...mark })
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
    journal.write(null)
    activity.error.value = '人物资料已变化，请重新打开预览后再生成'
    return false
  }

  /** The answer is lost, but the server may have begun. */
  async function lookFor(key: string, isCurrent: IsCurrent): Promise<boolean> {
    const pending = journal.pending.value
    if (pending?.kind === 'confirm') return false
    await options.runRound({ isForced: false, isCurrent, onlyKey: key })
    return uses.isAccepted(key)
  }

  async function recoverFrom(failure: unknown, key: string, isCurrent: IsCurrent, mayLook: boolean): Promise<boolean> {
    if (!isCurrent()) return false
    if (uses.isAccepted(key)) return true
    if (isRefused(failure)) {
      journal.write(null)
      activity.report(failure)
      return false
    }
    if (mayLook && isOutcomeUnknown(failure) && (await lookFor(key, isCurrent))) return true
    if (!isCurrent() || activity.revoke(failure)) return false
    activity.error.value = '人物生成状态暂未确认，请稍后重试'
    form.report(key, 'unknown')
    return false
  }

  /** Goes on with what was asked for before, in the very same words. */
  async function resume(key: string, isCurrent: IsCurrent): Promise<boolean> {
    const isDone = await options.runRound({ isForced: true, isCurrent, onlyKey: key, mayResend: true })
    if (!isDone && isCurrent()) form.report(key, 'unknown')
    return isDone && isCurrent() && uses.isAccepted(key)
  }

  function mayBegin(shown: PersonPreview | null, periodId: string | undefined): boolean {
    if (activity.busy.value || activity.restarting.value || !uses.restored.value) return false
    if (!periodId) return !shown?.readOnly
    const hasPeriod = shown?.periods.some((period) => period.required && period.id === periodId)
    return hasPeriod === true && options.isConfirmed() && previews.imageReady.value
  }

  const isComplete = (shown: PersonPreview | null, periodId: string | undefined): boolean =>
    shown !== null && (shown.loading || (!periodId && previews.missing.value.length === 0))

  async function generate(wish: Wish, isWanted?: IsCurrent): Promise<boolean> {
    const client = currency.client()
    const role = context.role()
    const shown = previews.preview.value
    if (!client || !role || !mayBegin(shown, wish.periodId)) return false
    const isShown = currency.capture('active', 'preview', 'role')
    const isActive = currency.capture('active')
    const isCurrent = (): boolean => isShown() && (isWanted?.() ?? true)
    const known = input()
    const hadPending = journal.pending.value !== null
    const isAgain = options.isPending()
    if (isAgain && !(isWanted && isSameWish(wish, known))) {
      activity.error.value = BUSY
      return false
    }
    if (!isAgain && isComplete(shown, wish.periodId)) return false

    const mark = isWanted && !shown && options.isStaged() ? { selectOnCompletion: true as const } : {}
    const body: PersonGenerationRequest =
      isAgain && known
        ? known
        : {
            ...{ operation_key: client.key(), description: wish.description },
            ...(wish.requirements !== undefined && { shared_requirements: wish.requirements }),
            ...(wish.photo && { source_upload: wish.photo }),
            ...(wish.periodId && { period_id: wish.periodId }),
          }
    const key = body.operation_key
    const end = activity.begin()
    const token = currency.previewToken()
    const action: PersonSheetAction | null = shown && {
      ...{ kind: 'complete', token, role: role.entityRef, person: shown.personId, operation: key },
    }
    if (action) activity.action.value = action
    form.begin(key, isWanted?.() ?? false)
    try {
      if (isAgain) return await resume(key, isCurrent)
      await send(client, body, shown, isCurrent, mark)
      return isCurrent() && uses.isAccepted(key)
    } catch (failure) {
      return await recoverFrom(failure, key, isCurrent, isWanted !== undefined && !hadPending)
    } finally {
      end()
      if (isActive()) {
        if (action && !journal.pending.value) activity.dropAction(action)
        if (isWanted && isCurrent() && !uses.isAccepted(key)) {
          form.stop()
          activity.error.value ||= '人物生成未完成，请重试'
        }
        options.schedulePoll()
      }
    }
  }

  /** The server draws somebody for this preparation already. */
  function hasStarted(items: readonly PersonUse[], key: string, nextKey: string, preparationRef?: string): boolean {
    return items.some(
      (use) =>
        use.operation_key === nextKey ||
        (use.kind === 'person-generation' &&
          (use.preparation_operation_key === key ||
            (preparationRef !== undefined && [preparationRefOf(use), use.view_ref].includes(preparationRef)))),
    )
  }

  /** Says why it can't be dropped, or nothing. */
  async function findObstacle(client: PersonWorkbenchClient, key: string, nextKey: string, isCurrent: IsCurrent) {
    const before = await client.api.uses()
    if (!isCurrent()) return BUSY
    if (hasStarted(before.items, key, nextKey)) {
      uses.set(before.items)
      return BUSY
    }
    const preparation = await unlessMissing(client.api.preparation(key))
    if (preparation && (!preparation.preparation_ref || !preparation.jobs)) return '人物处理暂未完成，请稍后重试'
    const ref = preparation?.preparation_ref
    if (preparation?.jobs?.length || hasStarted(before.items, key, nextKey, ref)) return BUSY
    const after = await client.api.uses()
    if (!isCurrent()) return BUSY
    uses.set(after.items)
    uses.restored.value = true
    return hasStarted(after.items, key, nextKey, ref) ? BUSY : ''
  }

  return {
    input,
    generate,
    /** Drops what was written down but never begun, so that something else can be asked for. */
    async restartUnstarted(isWanted: IsCurrent = () => true): Promise<boolean> {
      const client = currency.client()
      const pending = journal.pending.value
      const isOccupied = activity.busy.value || activity.resuming.value || activity.restarting.value
      if (!client || isOccupied || pending?.kind !== 'prepare' || !pending.next || !input()) return false
      const isActive = currency.capture('active')
      const isShown = currency.capture('active', 'preview', 'role')
      const isCurrent = (): boolean => isShown() && journal.pending.value === pending && isWanted()
      activity.restarting.value = true
      activity.error.value = ''
      try {
        const { next, body } = pending
        const obstacle = await findObstacle(client, body.operation_key, next.operation_key, isCurrent)
        if (!isCurrent()) return false
        activity.error.value = obstacle
        if (obstacle) return false
        client.check()
        currency.end('operation')
        journal.write(null)
        return true
      } catch (failure) {
        if (isCurrent() && !activity.revoke(failure)) activity.error.value = '人物资料暂时无法读取，请重试'
        return false
      } finally {
        if (isActive()) {
          activity.restarting.value = false
          options.schedulePoll()
        }
      }
    },
    /** Leaves whatever is under way to the server. */
    beginIndependent(): boolean {
      if (!currency.client()) return false
      try {
        journal.archivePending()
        form.forget()
        activity.stop()
        currency.end('operation')
        options.close()
        options.schedulePoll()
        return true
      } catch (failure) {
        activity.report(failure)
        return false
      }
    },
  }
}
