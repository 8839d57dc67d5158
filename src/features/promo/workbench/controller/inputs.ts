/*
 * Holds what was typed, seen or confirmed for one production as a single record in memory, and
 * hands the whole record to rememberInputs after each change. At the start the stored record is
 * checked and read back; if it can't be used, an empty one takes its place. Draft changes go
 * through merge, which keeps them in memory even when the write fails, while confirmations and the
 * batch go through change, which takes them back. Each write first asks the journal whether the
 * production is still current.
 */
import * as v from 'valibot'
import { cloneJsonValue } from '@/lib/clone-json-value'
import { sha256Digest } from '@/lib/decode'
import {
  localConfirmationKey,
  validatePromoAssetForm,
  validatePromoAssetSnapshot,
  validatePromoGeneratedChoice,
  validatePromoLocalConfirmation,
  type PromoAssetForm,
  type PromoAssetSnapshotCommand,
  type PromoGeneratedChoice,
  type PromoLocalConfirmation,
} from '../commands/local-confirmation'
import { PENDING_BATCH } from '../pending-batch'
import type { PromoUseView } from '../records/asset-use'
import { id, text, workbenchDecoder } from '../records/fields'
import { PromoWorkbenchError } from '../workbench-error'
import type { WorkbenchJournal } from './journal'

/** What somebody typed or saw for one requirement. */
export interface PromoInputDraft {
  description: string
  /**
   * Null until keepView notes one, and again once dropView has removed it.
   */
  view: { view_ref: string; view_digest: string | null } | null
  form?: PromoAssetForm
  generatedChoice?: PromoGeneratedChoice
  /** What was ordered last. Should it fail, the same wish takes it up again. */
  drawing?: OrderedDrawing
  /** The failed one before it, which still counts if the server hasn't taken the last order. */
  failedDrawing?: OrderedDrawing
}

export interface OrderedDrawing {
  operationKey: string
  /** Digest of all that it was asked for with. */
  wish: string
}

export interface PromoWorkbenchInputsRecord {
  version: 1
  productionId: string
  items: Record<string, PromoInputDraft>
  /** The whole batch that is under way. */
  snapshot?: PromoAssetSnapshotCommand
  confirmations?: PromoLocalConfirmation[]
}

export interface InputsDependencies {
  restoreInputs?(): unknown
  rememberInputs?(record: PromoWorkbenchInputsRecord): void
}

const MOST = 2000
/**
 * Serves both as the warning that stays readable and as the message of the error thrown.
 */
const UNSAVED = '输入草稿尚未保存，请检查本机存储后重试'

const textOfUser = text(2000)
const readId = workbenchDecoder(id)
/**
 * A drawing that can't be read becomes undefined, so it doesn't cost the rest of the record.
 */
const drawingSchema = v.fallback(v.optional(v.object({ operationKey: id, wish: sha256Digest })), undefined)
const draftSchema = v.object({
  description: textOfUser,
  view: v.optional(
    v.nullable(v.object({ view_ref: id, view_digest: v.optional(v.nullable(sha256Digest), null) })),
    null,
  ),
  form: v.optional(v.unknown()),
  generatedChoice: v.optional(v.unknown()),
  drawing: v.optional(drawingSchema),
  failedDrawing: v.optional(drawingSchema),
})
/**
 * A record of another production, or one with more than 2000 items, fails as a whole, and the
 * inputs start empty.
 */
const inputsSchema = (productionId: string) =>
  v.object({
    version: v.literal(1),
    productionId: v.literal(productionId),
    items: v.pipe(
      v.record(id, draftSchema),
      v.check((items) => Object.keys(items).length <= MOST),
    ),
    snapshot: v.optional(v.unknown()),
    confirmations: v.optional(v.unknown()),
  })

const isGiven = (value: unknown): boolean => value !== undefined && value !== null

/**
 * Turns a throw into undefined, so the reason is lost to the caller.
 */
function attempt<T>(read: () => T): T | undefined {
  try {
    return read()
  } catch {
    return undefined
  }
}

function readDraft({ form, generatedChoice, ...draft }: v.InferOutput<typeof draftSchema>): PromoInputDraft {
  // A choice that fails its check is left out. An error from the form's check isn't caught here
  // and ends the reading of the whole record.
  const choice = isGiven(generatedChoice) && attempt(() => validatePromoGeneratedChoice(generatedChoice))
  return {
    ...draft,
    ...(isGiven(form) && { form: validatePromoAssetForm(form) }),
    ...(choice && { generatedChoice: choice }),
  }
}

function readInputs(stored: unknown, productionId: string): PromoWorkbenchInputsRecord {
  const { items, snapshot, confirmations, ...rest } = workbenchDecoder(inputsSchema(productionId))(stored)
  // At most the first 2000 are looked at, and bad ones drop out singly: of three with a bad
  // second, the first and third remain, in order.
  const staged = Array.isArray(confirmations)
    ? confirmations.slice(0, MOST).flatMap((one) => attempt(() => validatePromoLocalConfirmation(one)) ?? [])
    : []
  return {
    ...rest,
    items: Object.fromEntries(Object.entries(items).map(([key, draft]) => [key, readDraft(draft)])),
    ...(isGiven(snapshot) && { snapshot: validatePromoAssetSnapshot(snapshot) }),
    ...(staged.length > 0 && { confirmations: staged }),
  }
}

export type WorkbenchInputs = ReturnType<typeof createWorkbenchInputs>

/** Keeps on the phone what was typed, and what was confirmed but not sent yet. */
export function createWorkbenchInputs(
  journal: WorkbenchJournal,
  { restoreInputs, rememberInputs }: InputsDependencies,
) {
  const { productionId, assertCurrent } = journal
  let warning = ''
  // With nothing stored, undefined fails the schema and the empty record is used. The same happens
  // when assertCurrent throws, so that doesn't keep the inputs from being created.
  let record = attempt(() => {
    assertCurrent()
    return readInputs(restoreInputs?.(), productionId)
  }) ?? { version: 1 as const, productionId, items: {} }

  function save(): void {
    // Outside the try, so that a closed journal or a failed check isn't reported as a storage
    // problem.
    assertCurrent()
    try {
      // Hands over a copy, so the receiver shares nothing with the record in memory.
      rememberInputs?.(cloneJsonValue(record))
      warning = ''
    } catch {
      warning = UNSAVED
      throw new PromoWorkbenchError(UNSAVED)
    }
  }

  /** Either it is written down, or it hasn't happened. */
  function change(changes: Partial<PromoWorkbenchInputsRecord>): void {
    const former = record
    record = { ...record, ...changes }
    try {
      save()
    } catch (error) {
      record = former
      throw error
    }
  }

  // Checks the id as well, before merge uses it as a key. The empty draft is made up for the
  // answer and isn't stored.
  const draftOf = (requirementId: string): PromoInputDraft =>
    record.items[readId(requirementId)] ?? { description: '', view: null }

  /** Stays in memory though it can't be written down. */
  function merge(requirementId: string, part: Partial<PromoInputDraft>): void {
    assertCurrent()
    // Only the top-level fields named in part are replaced. As a failed write leaves the new draft
    // in the record, the next save or flushInputs writes it too.
    const draft = { ...draftOf(requirementId), ...part }
    record = { ...record, items: { ...record.items, [requirementId]: draft } }
    save()
  }

  return {
    inputDraft(requirementId: string): PromoInputDraft {
      assertCurrent()
      return cloneJsonValue(draftOf(requirementId))
    },
    rememberInput: (requirementId: string, description: string): void =>
      merge(requirementId, { description: workbenchDecoder(textOfUser)(description) }),
    rememberForm: (requirementId: string, form: PromoAssetForm): void =>
      merge(requirementId, { form: validatePromoAssetForm(form) }),
    rememberGeneratedChoice: (requirementId: string, choice: PromoGeneratedChoice): void =>
      merge(requirementId, { generatedChoice: validatePromoGeneratedChoice(choice) }),
    // An omitted failedDrawing is passed on as undefined and so wipes the former one.
    rememberDrawing: (requirementId: string, drawing: OrderedDrawing, failedDrawing?: OrderedDrawing): void =>
      merge(requirementId, { drawing, failedDrawing }),
    flushInputs: save,
    /** Empty when everything is saved. */
    inputWarning: (): string => warning,

    keepView: ({ requirement_id: requirementId, view_ref, view_digest }: PromoUseView): void =>
      merge(requirementId, { view: { view_ref, view_digest } }),
    // Gives the pair of requirement id and draft for the first match, or undefined.
    findView: (viewRef: string) => Object.entries(record.items).find(([, { view }]) => view?.view_ref === viewRef),
    /** Its use has ended, whether this can be written down or not. */
    dropView(viewRef: string): void {
      const items = Object.entries(record.items)
      // Without a match there is nothing to write, so storage isn't touched.
      if (!items.some(([, { view }]) => view?.view_ref === viewRef)) return
      const cleaned = items.map(([key, draft]) => [
        key,
        draft.view?.view_ref === viewRef ? { ...draft, view: null } : draft,
      ])
      record = { ...record, items: Object.fromEntries(cleaned) as PromoWorkbenchInputsRecord['items'] }
      try {
        save()
      } catch {
        // save can throw for two reasons. Asked again, assertCurrent throws if the production is
        // no longer current; what remains is failed storage, which becomes a warning.
        assertCurrent()
        warning = '本机草稿清理尚未保存，可稍后重试'
      }
    },

    localConfirmations(): PromoLocalConfirmation[] {
      assertCurrent()
      return cloneJsonValue(record.confirmations ?? [])
    },
    updateLocalConfirmation(confirmation: PromoLocalConfirmation): void {
      assertCurrent()
      // No choice may be staged while a batch is kept; finishBatch or keepBatch with undefined
      // opens this again.
      if (record.snapshot) throw new PromoWorkbenchError(PENDING_BATCH.message)
      const checked = validatePromoLocalConfirmation(confirmation)
      const key = localConfirmationKey(checked)
      // A confirmation with the same key replaces the former one and moves to the end: [a, b] with
      // a new a becomes [b, a].
      const others = (record.confirmations ?? []).filter((one) => localConfirmationKey(one) !== key)
      change({ confirmations: [...others, checked] })
    },
    dropLocalConfirmations(operationKeys: ReadonlySet<string>): void {
      assertCurrent()
      change({ confirmations: (record.confirmations ?? []).filter((one) => !operationKeys.has(one.operationKey)) })
    },
    clearLocalConfirmations(): void {
      assertCurrent()
      change({ confirmations: [] })
    },

    batch: () => record.snapshot,
    // Undefined lets go of the batch without touching the confirmations.
    keepBatch: (snapshot: PromoAssetSnapshotCommand | undefined): void => change({ snapshot }),
    /** The batch has ended, and these choices with it. */
    finishBatch(completed: ReadonlySet<string>): void {
      const confirmations = (record.confirmations ?? []).filter((one) => !completed.has(one.operationKey))
      // Both go in one change, so a failed write leaves the batch and its choices as they were.
      // With a, b and c staged and a and c completed, b stays.
      change({ confirmations, snapshot: undefined })
    },
  }
}
