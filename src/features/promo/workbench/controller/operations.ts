/*
 * Sends promo workbench intents to the server and settles each one in the journal by what comes
 * back. A new wish enters through start, which records it as pending and hands it to send. There
 * the reply is decoded, compared with the intent, and the pending record is either cleared or
 * rewritten with what the server added. An error clears the record only when it shows that the
 * server doesn't have the operation; otherwise the intent stays on record.
 */
import { failureFacts } from '@/api/api-client-error'
import { validatePromoWorkbenchIntent, type PromoWorkbenchIntent } from '../commands/intent'
import { decodePromoAssetUse, decodePromoSelection, decodePromoUseView } from '../records/asset-use'
import type { PromoAssetUse, PromoSelection, PromoUseView } from '../records/asset-use'
import { decodePromoOperation, type PromoOperation } from '../records/operation'
import { isPromoOperationUnstarted, isPromoRunAdvanced } from '../run-states'
import { NOT_ADMITTED, refusalOf, workbenchDataError } from '../workbench-error'
import { stillPending, type WriteMode } from './journal'
import {
  decodePreparedPackage,
  decodeSavedCandidate,
  isPendingReply,
  observeSelection,
  observeUse,
  requireSame,
  type PromoPreparedPackage,
  type PromoSavedCandidate,
} from './replies'
import type { PromoUseIntent } from './recovery-record'
import { whileOpen, type WorkbenchCore } from './workbench-core'

export type IntentOf<Action extends PromoWorkbenchIntent['action']> = Extract<PromoWorkbenchIntent, { action: Action }>

export type WorkbenchAnswer =
  | PromoOperation
  | PromoSavedCandidate
  | PromoPreparedPackage
  | PromoSelection
  | PromoAssetUse
  | PromoUseView

export interface IntentSending {
  /** Sent for the first time: a refusal then proves that the server never had it. */
  isFresh: boolean
  /** Recovery has found no trace of it on the server. */
  wasMissing?: boolean
  /** Whose answer is awaited. */
  requirementId?: string
}

/**
 * Status and code must both match, so a bare 409 or 422 proves nothing here.
 */
export const isNotAdmitted = (error: unknown): boolean => {
  const { status, serverCode } = failureFacts(error)
  return (status === 409 || status === 422) && serverCode === NOT_ADMITTED
}
/** The server has never heard of the operation. */
export const isUnknownOperation = (error: unknown): boolean => {
  const { status, serverCode } = failureFacts(error)
  return status === 404 && serverCode === 'promo_workbench_not_found'
}

export type WorkbenchOperations = ReturnType<typeof createWorkbenchOperations>

/** Sends what was written down, and takes in what the server says to it. */
export function createWorkbenchOperations(core: WorkbenchCore) {
  const { api, journal, inputs, caches, useListeners, savedViews } = core

  function request(intent: PromoWorkbenchIntent): Promise<unknown> {
    const { action, command } = intent
    switch (action) {
      case 'generate':
        return api.generate(command)
      case 'save':
        return api.save(command)
      case 'prepare':
        return api.prepare(command)
      case 'prepare-view':
        return api.prepareUseView(command)
      case 'resume':
        return api.resume(command)
      case 'select':
        return api.select(command)
      case 'handoff':
        return api.handoff(command)
      case 'use':
        // A recorded use may lack the digest. The throw comes before anything is sent, and send
        // handles it like a failed call, because request runs inside its try.
        if (!command.view_digest) throw workbenchDataError()
        return api.confirmUse(command)
    }
  }

  /** Nothing of it can be on the server. */
  function wasNeverAdmitted(intent: PromoWorkbenchIntent, { isFresh }: IntentSending): boolean {
    // Decides whether a refusal may clear the record. A canonicalKey or pinRef is copied from an
    // earlier answer, so an intent that carries one is known to the server and has to stay. For
    // prepare-view, use and handoff a resend is doubtful too.
    switch (intent.action) {
      case 'generate':
      case 'save':
      case 'prepare':
      case 'resume':
        return true
      case 'prepare-view':
        return isFresh
      case 'select':
        return !intent.canonicalKey && !intent.pinRef
      case 'use':
        return isFresh && !intent.canonicalKey
      case 'handoff':
        return isFresh && !intent.pinRef
    }
  }

  /** True when the server refuses a picture for its words: the creator learns it at once, and waits for no picture. */
  async function isUnwanted({ action, command }: PromoWorkbenchIntent, refusal: unknown): Promise<boolean> {
    if (action !== 'generate' || refusalOf(refusal) !== 'content') return false
    try {
      // If this read succeeds, the server has the operation, and the intent must stay pending
      // despite the refusal.
      await api.generation(command.operation_key)
      return false
    } catch (error) {
      // Only a definite not-found proves absence. A timeout or a server error answers false, which
      // keeps the record.
      return isUnknownOperation(error)
    } finally {
      journal.assertCurrent()
    }
  }

  async function wasRefused(intent: PromoWorkbenchIntent, sending: IntentSending, error: unknown): Promise<boolean> {
    if (isNotAdmitted(error) && wasNeverAdmitted(intent, sending)) return true
    // Passing isFresh as true leaves only the canonicalKey and pinRef tests. A use resent with
    // isFresh false and wasMissing true can't pass the line above, but it gets through here if it
    // has no canonicalKey and the error is a refusal.
    if (!refusalOf(error) || !wasNeverAdmitted(intent, { isFresh: true })) return false
    return sending.wasMissing === true || isUnwanted(intent, error)
  }

  async function send(intent: PromoWorkbenchIntent, sending: IntentSending): Promise<WorkbenchAnswer> {
    let reply: unknown
    try {
      reply = await request(intent)
    } catch (error) {
      journal.assertCurrent()
      if (await wasRefused(intent, sending, error)) journal.write({ pending: null })
      throw error
    }
    journal.assertCurrent()
    return apply(intent, reply, sending)
  }

  function apply(intent: PromoWorkbenchIntent, reply: unknown, sending: IntentSending): WorkbenchAnswer {
    switch (intent.action) {
      case 'handoff':
        return applyHandoff(intent, reply)
      case 'prepare-view':
        return applyView(intent, reply)
      case 'use':
        return applyUse(intent, reply)
      case 'select':
        return applySelection(intent, reply)
      default:
        return applyRecord(intent, reply, sending)
    }
  }

  function applyHandoff(intent: IntentOf<'handoff'>, reply: unknown): PromoSelection {
    const selection = decodePromoSelection(reply)
    const { state, pin_ref: pinRef } = selection
    requireSame([selection.operation_key, intent.command.operation_key])
    // Once a pin is recorded, a later answer may leave it out but can't name another.
    if (intent.pinRef && pinRef) requireSame([pinRef, intent.pinRef])
    const confirmation = observeSelection('handoff', selection, 'publish')
    if (state === 'registered_bindable' || (state !== 'pending' && !pinRef)) throw workbenchDataError()
    // A pin that comes with a pending answer is kept in the intent, so later answers are held to
    // it and wasNeverAdmitted no longer lets a refusal clear the record.
    const pending = state === 'pending' ? { ...intent, ...(pinRef && { pinRef }) } : null
    journal.write({ pending, confirmation })
    return selection
  }

  function applyView(intent: IntentOf<'prepare-view'>, reply: unknown): PromoUseView {
    const view = decodePromoUseView(reply)
    const { requirement_id, expected_binding_revision, library_version } = intent.command
    requireSame([view.requirement_id, requirement_id], [view.expected_binding_revision, expected_binding_revision])
    const isOfLibrary = view.origin === 'library' || view.purpose_version === 'promo-character-age-use.v1'
    if (library_version && !isOfLibrary) throw workbenchDataError()
    core.rememberView(view, true)
    journal.write({ pending: null })
    return view
  }

  function applyUse(intent: PromoUseIntent, reply: unknown): PromoAssetUse {
    const use = decodePromoAssetUse(reply)
    // Read before the write below replaces it; taken afterwards, it would match the new answer and
    // no change would be told.
    const former = journal.confirmationSnapshot()
    const { command, canonicalKey } = intent
    // On the first answer there is no canonicalKey, so the key is compared with itself and passes.
    // The key recorded below binds the answers after that.
    requireSame([use.view_ref, command.view_ref], [use.operation_key, canonicalKey ?? use.operation_key])
    const wantsSaved = savedViews.get(use.view_ref) === true
    if (use.state === 'completed' && wantsSaved && !use.saved_to_library) throw workbenchDataError()
    const mode: WriteMode = command.view_digest ? 'required' : 'best-effort'
    // Only these two states end a use. Any other, such as pending, keeps the intent on record.
    const hasEnded = use.state === 'completed' || use.state === 'unbound'
    const pending = hasEnded ? null : { ...intent, canonicalKey: use.operation_key }
    journal.write({ pending, confirmation: observeUse(use) }, mode)
    if (hasEnded) inputs.dropView(use.view_ref)
    // An answer that repeats the same operation, state and issue isn't told again. Listeners hear
    // of news only after the journal is written.
    const isNews =
      former?.action !== 'use' ||
      former.operationKey !== use.operation_key ||
      former.state !== use.state ||
      former.issue_code !== use.issue_code
    if (isNews) useListeners.tell({ ...use })
    return use
  }

  function applySelection(intent: IntentOf<'select'>, reply: unknown): PromoSelection {
    const selection = decodePromoSelection(reply)
    const confirmation = observeSelection('select', selection, intent.kind)
    if (selection.state !== 'pending') {
      journal.write({ pending: null, confirmation })
      return selection
    }
    const { operation_key: canonicalKey, kind, pin_ref: pinRef } = selection
    // The next send carries what the server has settled so far. Only bind overrides the kind: a
    // confirm answered with bind becomes bind, and an answer of another kind changes nothing.
    const pending = { ...intent, canonicalKey, ...(kind === 'bind' && { kind }), ...(pinRef && { pinRef }) }
    journal.write({ pending, confirmation })
    throw stillPending()
  }

  function applyRecord(
    intent: IntentOf<'generate' | 'resume' | 'save' | 'prepare'>,
    reply: unknown,
    { requirementId }: IntentSending,
  ): WorkbenchAnswer {
    if (isPendingReply(reply)) throw stillPending()
    const { command } = intent
    if (intent.action === 'prepare') {
      const prepared = decodePreparedPackage(reply)
      journal.write({ pending: null })
      return prepared
    }
    const answer = intent.action === 'save' ? decodeSavedCandidate(reply) : decodePromoOperation(reply)
    if ('requirement_id' in command) requireSame([answer.requirement_id, command.requirement_id])
    if (requirementId) requireSame([answer.requirement_id, requirementId])
    if ('operation_key' in answer) {
      requireSame([answer.operation_key, command.operation_key])
      // A generate that the server has but hasn't started is returned while its record stays
      // pending, so start refuses other work until that is cleared.
      if (!hasBegun(intent, answer)) return answer
    }
    const isUsed = intent.action === 'generate' && intent.command.use_on_success
    journal.write({ pending: null }, isUsed ? 'best-effort' : 'required')
    return answer
  }

  // False only for an unstarted generate. A resume whose run hasn't advanced throws instead, which
  // leaves the record pending as well.
  function hasBegun(intent: IntentOf<'generate' | 'resume' | 'save' | 'prepare'>, operation: PromoOperation): boolean {
    if (intent.action === 'generate') {
      if (intent.command.use_on_success) requireSame([operation.use_on_success, true])
      return !isPromoOperationUnstarted(operation)
    }
    if (intent.action === 'resume' && !isPromoRunAdvanced(operation, intent.command.expected_run_revision)) {
      throw stillPending('原执行状态尚未核实，请稍后继续核对')
    }
    return true
  }

  /** Writes the wish down, then sends it. What can't be written down isn't sent. */
  async function start(intent: {
    action: PromoWorkbenchIntent['action']
    command: object
    kind?: string
  }): Promise<WorkbenchAnswer> {
    journal.assertCurrent()
    // prepareUseView captures the cache generation before it calls start and keeps the new view
    // only if that is unchanged, so a prepare-view leaves the caches alone.
    if (intent.action !== 'prepare-view') caches.drop()
    return journal.section(true, async () => {
      // Asked inside the section, next to the write, because there is room for one pending intent:
      // writing over it would lose an operation whose outcome is unknown.
      if (journal.pending()) throw stillPending()
      const checked = validatePromoWorkbenchIntent(intent)
      // Has to come before send. If the app dies during the call, the record tells what may have
      // reached the server.
      journal.write({ pending: checked })
      return send(checked, { isFresh: true })
    })
  }

  return {
    start,
    send,
    applyUse,
    applyHandoff,
    async generation(operationKey: string, requirementId?: string): Promise<PromoOperation> {
      journal.assertCurrent()
      const operation = decodePromoOperation(await whileOpen(core, api.generation(operationKey)))
      requireSame([operation.operation_key, operationKey])
      if (requirementId) requireSame([operation.requirement_id, requirementId])
      return operation
    },
  }
}
