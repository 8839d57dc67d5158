/*
 * Turns the local confirmations into one batch command, sends it and checks the reply against it.
 * The batch is kept in `inputs` before it goes out and, as long as it is there, is sent again
 * unchanged, whatever the workspace says by then. `settleRefusal` drops or replaces it when the
 * server refuses; other failures leave it in place. The caller hands the reply to
 * `finishAssetSnapshot` once it is no longer pending, which releases what was completed.
 */
import * as v from 'valibot'
import { failureFacts, isRefusal } from '@/api/api-client-error'
import {
  validatePromoAssetSnapshot,
  type PromoAssetSnapshotCommand,
  type PromoLocalConfirmation,
} from '../commands/local-confirmation'
import { areUnique, id, versionRef, workbenchDecoder } from '../records/fields'
import type { PromoWorkspace } from '../records/promo-workspace'
import { PromoWorkbenchError, workbenchDataError } from '../workbench-error'
import { whileOpen, type WorkbenchCore } from './workbench-core'

const batchState = v.picklist(['pending', 'review_required', 'completed'])
const replySchema = v.looseObject({
  operation_key: id,
  state: batchState,
  items: v.array(
    v.looseObject({ operation_key: id, kind: v.picklist(['person', 'asset']), target_id: id, state: batchState }),
  ),
  handoff: v.optional(v.nullable(versionRef)),
  /** The server goes on without the creator. */
  background_pending: v.optional(v.unknown()),
  /** The assets are confirmed, and only the handoff still runs. */
  handoff_pending: v.optional(v.unknown()),
})
/** How far the server is with a whole batch. */
export type PromoAssetSnapshotReply = v.InferOutput<typeof replySchema>

type Choice = PromoAssetSnapshotCommand['choices'][number]
const unavailable = (message: string): PromoWorkbenchError => new PromoWorkbenchError(message)

function personChoice(confirmation: Extract<PromoLocalConfirmation, { kind: 'person' }>): object {
  const { submission, view, snapshotSource, name, roleId, bindingRevisions, garmentRevisions } = confirmation
  // What was frozen for sending goes before what was merely seen. `snapshotSource` is used if
  // there is neither, and without any of the three the creator has to look again.
  const seen = submission ?? view
  const source = seen ? { kind: 'frozen', view_ref: seen.view_ref, view_digest: seen.view_digest } : snapshotSource
  if (!source) throw unavailable(`请重新查看「${name}」，保存本次看到的人物版本`)
  return {
    kind: 'person',
    role_id: roleId,
    binding_revisions: bindingRevisions,
    garment_binding_revisions: garmentRevisions,
    source,
  }
}

function choiceOf(confirmation: PromoLocalConfirmation, revisions: Readonly<Record<string, number>>): object {
  if (confirmation.kind === 'person') return personChoice(confirmation)
  const { requirementId } = confirmation
  const asset = { kind: 'asset', requirement_id: requirementId }
  if (confirmation.kind === 'review') {
    // The expected revision comes from the workspace. `buildBatch` has already made sure that it
    // equals the one seen.
    const expected = { expected_binding_revision: revisions[requirementId] }
    return { ...asset, query: { requirement_id: requirementId, ...expected, source_review: confirmation.review } }
  }
  const { query, submission, view, imageFingerprint, name } = confirmation
  // The order matters: a query for a generated result is sent even if there is a view, while any
  // other query gives way to a submission or view. Left alone, such a query goes out with the
  // fingerprint of the picture.
  if (query?.source_result) return { ...asset, query }
  if (submission ?? view) return { ...asset, view: submission ?? view }
  if (query) return { ...asset, query, image_fingerprint: imageFingerprint }
  throw unavailable(`请重新查看「${name}」`)
}

/** All that was confirmed on this phone, as long as nothing of it has changed since. */
function buildBatch(
  { asset_confirmation_scope: scope, coverage }: PromoWorkspace,
  confirmations: readonly PromoLocalConfirmation[],
  operationKey: string,
): PromoAssetSnapshotCommand {
  if (!scope) throw unavailable('请重新读取资产列表')
  const revisions = Object.fromEntries(coverage.items.map((item) => [item.requirement_id, item.binding_revision]))
  const choices = confirmations.map((confirmation) => {
    // Every revision seen must still be the current one. Seen `{ umbrella: 1 }` against a current
    // 0 fails, and so does a requirement that is no longer covered, since undefined equals no
    // number. One changed confirmation stops the whole batch.
    const isSeen = Object.entries(confirmation.bindingRevisions).every(([key, revision]) => revisions[key] === revision)
    if (!isSeen) throw unavailable(`「${confirmation.name}」已变化，请重新查看后确认`)
    return { operation_key: confirmation.operationKey, ...choiceOf(confirmation, revisions) } as Choice
  })
  // `binding_revisions` holds the revisions of the whole coverage, not just of the confirmed
  // requirements.
  return validatePromoAssetSnapshot({
    operation_key: operationKey,
    scope_digest: scope,
    binding_revisions: revisions,
    choices,
    handoff_revision: coverage.handoff_revision,
    handoff: coverage.handoff,
  })
}

const targetOf = (choice: Choice): string => (choice.kind === 'person' ? choice.role_id : choice.requirement_id)

function readReply(sent: unknown, { operation_key: key, choices }: PromoAssetSnapshotCommand): PromoAssetSnapshotReply {
  const reply = workbenchDecoder(replySchema)(sent)
  // Each item must answer a choice that was sent, with the same key, kind and target.
  const isKnown = reply.items.every((item) => {
    const choice = choices.find((one) => one.operation_key === item.operation_key)
    return choice?.kind === item.kind && targetOf(choice) === item.target_id
  })
  // A batch that is pending or under review may leave items out. A completed one needs a handoff
  // and a completed item for every choice: as the item keys are unique and known, equal numbers
  // mean that none is left out. One item for two choices is rejected.
  const isWhole =
    reply.state !== 'completed' ||
    (Boolean(reply.handoff) &&
      reply.items.length === choices.length &&
      reply.items.every((item) => item.state === 'completed'))
  const isAnswer = reply.operation_key === key && areUnique(reply.items.map((item) => item.operation_key))
  if (!isKnown || !isWhole || !isAnswer) throw workbenchDataError()
  return reply
}

const currentSchema = v.object({ snapshot: v.optional(v.unknown()) })

/** Sends everything that was confirmed at once, and the very same batch until it has ended. */
export function createBatchConfirmation(core: WorkbenchCore) {
  const { api, journal, inputs } = core

  async function readServerBatch(): Promise<PromoAssetSnapshotCommand | undefined> {
    if (!api.currentAssetSnapshot) throw workbenchDataError()
    const { snapshot } = workbenchDecoder(currentSchema)(await whileOpen(core, api.currentAssetSnapshot()))
    return snapshot ? validatePromoAssetSnapshot(snapshot) : undefined
  }

  async function chooseBatch(workspace: PromoWorkspace): Promise<PromoAssetSnapshotCommand> {
    const { asset_confirmation_pending: pendingKey } = workspace
    // Without a batch waiting at the server a new one is built from the local confirmations, under
    // a new key.
    if (!pendingKey) return buildBatch(workspace, inputs.localConfirmations(), journal.key())
    const current = await readServerBatch()
    // Also catches the case that the server has no batch any more, as undefined differs from the
    // pending key.
    if (current?.operation_key !== pendingKey) throw unavailable('这批资产的状态已变化，请重新读取')
    return current
  }

  /** The batch that was refused won't ever be taken. The server knows which one counts, if any. */
  async function settleRefusal(error: unknown): Promise<never> {
    // Each path through this function throws, so `confirmAssetSnapshot` goes on after the `catch`
    // with a real reply and nothing else.
    journal.assertCurrent()
    // A failure without a status counts as 0 and matches neither of the two codes below.
    const { status = 0, serverCode } = failureFacts(error)
    const isFromElsewhere = serverCode === 'promo_review_asset_snapshot_original'
    // Too large or not acceptable: the same batch would fail again, so it is dropped without
    // asking the server. The local confirmations stay.
    if (status === 413 || status === 422) inputs.keepBatch(undefined)
    else if (isRefusal(error)) inputs.keepBatch(api.currentAssetSnapshot && (await readServerBatch()))
    // Thrown after the batch has been settled, so that the next confirmation goes on with what was
    // kept above.
    if (isFromElsewhere) {
      throw unavailable('另一端已提交这批资产。已保留本机选择，点「确认全部资产」继续原提交')
    }
    throw status === 413 ? new PromoWorkbenchError('这批选择超过提交容量，草稿已保留', 'invalid') : error
  }

  return {
    pendingAssetSnapshot(): string | undefined {
      journal.assertCurrent()
      return inputs.batch()?.operation_key
    },

    async confirmAssetSnapshot(workspace: PromoWorkspace): Promise<PromoAssetSnapshotReply> {
      journal.assertCurrent()
      if (!api.confirmAssetSnapshot) throw workbenchDataError()
      // A kept batch goes first. The workspace and the confirmations are looked at only when there
      // is none.
      const chosen = inputs.batch() ?? (await chooseBatch(workspace))
      // Somebody may have asked for the same at the same moment.
      const batch = inputs.batch() ?? chosen
      // Kept before it is sent: if the reply is lost or the app restarts, the next call repeats
      // the same operation key instead of starting a second batch.
      if (!inputs.batch()) inputs.keepBatch(batch)
      const reply = await api.confirmAssetSnapshot(batch).catch(settleRefusal)
      journal.assertCurrent()
      return readReply(reply, batch)
    },

    async assetSnapshotHandoffSettled(operationKey: string): Promise<boolean> {
      journal.assertCurrent()
      if (!api.assetSnapshotHandoff) throw workbenchDataError()
      const reply = await whileOpen(core, api.assetSnapshotHandoff(operationKey))
      return workbenchDecoder(v.object({ settled: v.boolean() }))(reply).settled
    },

    /** What is still to be looked at stays chosen. */
    finishAssetSnapshot({ operation_key: key, state, items }: PromoAssetSnapshotReply): void {
      journal.assertCurrent()
      // Only the batch that is kept can be finished, and not before the server is through with it.
      if (inputs.batch()?.operation_key !== key || state === 'pending') throw workbenchDataError()
      // Works by item, not by the state of the batch: with the umbrella completed and the station
      // under review, just the key of the umbrella is passed on.
      const completed = items.filter((item) => item.state === 'completed').map((item) => item.operation_key)
      inputs.finishBatch(new Set(completed))
    },
  }
}
