import * as v from 'valibot'
import { wholeNumber } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { validatePromoWorkbenchIntent, type PromoWorkbenchIntent } from '../commands/intent'
import { usePhase } from '../records/asset-use'
import { areUnique, flag, id, text, workbenchDecoder } from '../records/fields'

export type PromoUseIntent = Extract<PromoWorkbenchIntent, { action: 'use' }>

/** The confirmation of a prop or a scene, which doesn't hold up anything else. */
export interface PromoAssetUseEntry {
  requirementId: string
  intent: PromoUseIntent
  /** "retry": nobody knows whether the server has it. */
  state: 'pending' | 'blocked' | 'retry'
  saveToLibrary?: boolean
}

const observed = {
  operationKey: id,
  /** In milliseconds. */
  observedAt: wholeNumber,
  state: v.picklist(['pending', 'blocked', 'completed', 'unbound', 'registered_bindable', 'ready']),
}
const confirmationSchema = v.variant('action', [
  v.object({
    ...observed,
    action: v.literal('use'),
    viewRef: id,
    phase: usePhase,
    saved_to_library: flag,
    issue_code: v.optional(v.nullable(text(128)), null),
  }),
  v.object({
    ...observed,
    action: v.picklist(['select', 'handoff']),
    kind: v.picklist(['confirm', 'bind', 'publish']),
  }),
])
/** What the server last said of a use, a choice or a handoff. */
export type PromoConfirmationSnapshot = v.InferOutput<typeof confirmationSchema>

/** What must outlive the app: the one operation under way, and the confirmations beside it. */
export interface PromoWorkbenchRecoveryRecord {
  version: 1
  productionId: string
  pending: PromoWorkbenchIntent | null
  assetUses?: PromoAssetUseEntry[]
  confirmation?: PromoConfirmationSnapshot
}

const recordSchema = (productionId: string) =>
  v.object({
    version: v.literal(1),
    productionId: v.literal(productionId),
    pending: v.optional(v.unknown()),
    assetUses: v.optional(v.unknown()),
    confirmation: v.optional(v.unknown()),
  })

const entriesSchema = v.pipe(
  v.array(
    v.object({
      requirementId: id,
      intent: v.unknown(),
      state: v.picklist(['pending', 'blocked', 'retry']),
      saveToLibrary: v.exactOptional(flag),
    }),
  ),
  v.maxLength(2000),
  v.check((entries) => areUnique(entries.map((entry) => entry.requirementId))),
)
const certainUse = v.object({
  action: v.literal('use'),
  command: v.object({ view_digest: v.optional(v.string()) }),
  canonicalKey: v.optional(v.string()),
})

function readEntry(entry: v.InferOutput<typeof entriesSchema>[number]): PromoAssetUseEntry {
  const intent = validatePromoWorkbenchIntent(entry.intent)
  const { command, canonicalKey } = workbenchDecoder(certainUse)(intent)
  // One of them is needed to find out what became of it.
  workbenchDecoder(v.string())(command.view_digest ?? canonicalKey)
  return { ...entry, intent: intent as PromoUseIntent }
}

/** Takes over one part after the other: what was read before something breaks stays. */
export function readWorkbenchRecovery(
  stored: unknown,
  productionId: string,
  take: (part: Partial<PromoWorkbenchRecoveryRecord>) => void,
): void {
  if (!isObjectRecord(stored) && (stored === null || stored === undefined)) return
  const { pending, assetUses, confirmation } = workbenchDecoder(recordSchema(productionId))(stored)
  if (pending !== null && pending !== undefined) take({ pending: validatePromoWorkbenchIntent(pending) })
  if (assetUses !== undefined) take({ assetUses: workbenchDecoder(entriesSchema)(assetUses).map(readEntry) })
  const known = v.safeParse(confirmationSchema, confirmation)
  if (known.success) take({ confirmation: known.output })
}
