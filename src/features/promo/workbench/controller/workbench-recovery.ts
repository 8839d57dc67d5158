/*
 * Settles operations whose outcome the phone doesn't know. It takes the pending intent from the
 * journal, asks the server about it, checks that the answer belongs to that intent, and then
 * clears it, keeps it with better references, or sends it again through the operations. The query
 * methods only look and record what they saw, while recover and retryGeneration may resend. The
 * public methods that talk to the server run inside journal.section, and the helpers rely on being
 * called from there.
 */
import { failureFacts } from '@/api/api-client-error'
import { validatePromoWorkbenchIntent, type PromoWorkbenchIntent } from '../commands/intent'
import {
  decodePromoAssetUse,
  decodePromoSelection,
  type PromoAssetUse,
  type PromoSelection,
} from '../records/asset-use'
import type { PromoOperation } from '../records/operation'
import { isPromoOperationUnstarted, isPromoRunAdvanced, isPromoRunResumable } from '../run-states'
import { workbenchDataError, PromoWorkbenchError } from '../workbench-error'
import { stillPending } from './journal'
import {
  isUnknownOperation,
  type IntentOf,
  type IntentSending,
  type WorkbenchAnswer,
  type WorkbenchOperations,
} from './operations'
import { observeSelection, requireSame } from './replies'
import type { PromoUseIntent } from './recovery-record'
import { whileOpen, type WorkbenchCore } from './workbench-core'

type GenerationRef = Pick<PromoOperation, 'operation_key' | 'requirement_id'>
/**
 * For intents the server seems not to know: the same command goes out with its old keys, so
 * isFresh is false.
 */
const AGAIN: IntentSending = { isFresh: false, wasMissing: true }

const isNotFound = (error: unknown): boolean => failureFacts(error).status === 404

export interface PromoHandoffRecovery {
  operation_key: string
  pin_ref: string
  expected_handoff_revision: number
  selection_operations: string[]
}

/** Finds out what became of an operation, and sends it again only when the server has never seen it. */
export function createWorkbenchRecovery(core: WorkbenchCore, operations: WorkbenchOperations) {
  const { api, journal, caches } = core
  const { send, applyUse, applyHandoff, generation } = operations

  const readUse = async (key: string): Promise<PromoAssetUse> =>
    decodePromoAssetUse(await whileOpen(core, api.use(key)))
  const readSelection = async (kind: string, key: string): Promise<PromoSelection> =>
    decodePromoSelection(await whileOpen(core, api.selection(kind, key)))

  // Continues a halted run with a new resume command, or gives the operation back as it is when
  // the run can't be resumed or nobody waits for it any more.
  async function goOn(operation: PromoOperation, mayResend: () => boolean): Promise<WorkbenchAnswer> {
    if (!isPromoRunResumable(operation) || !mayResend()) return operation
    const intent = validatePromoWorkbenchIntent({
      action: 'resume',
      command: {
        operation_key: operation.operation_key,
        resume_key: journal.key(),
        expected_run_revision: operation.run?.revision ?? 0,
      },
    })
    // Written before sending, so that an answer lost on the way leaves an intent that
    // recoverResume can pick up with the same resume key.
    journal.write({ pending: intent })
    caches.drop()
    return send(intent, { isFresh: true, requirementId: operation.requirement_id })
  }

  // Reads the operation first. It sends the stored command again in two cases: the server doesn't
  // know the operation, or knows it but hasn't started it. Otherwise the intent is done with, and
  // goOn decides about a resume.
  async function recoverGenerate(intent: IntentOf<'generate'>, mayResend: () => boolean): Promise<WorkbenchAnswer> {
    const { operation_key: key, requirement_id: requirementId, use_on_success: isUsed } = intent.command
    let operation: PromoOperation
    try {
      operation = await generation(key, requirementId)
    } catch (error) {
      // Any other failure, such as a lost connection, proves nothing about the operation, so it is
      // passed on and the intent stays pending.
      if (!isUnknownOperation(error) || !mayResend()) throw error
      return send(intent, AGAIN)
    }
    if (isUsed) requireSame([operation.use_on_success, true])
    if (isPromoOperationUnstarted(operation)) return mayResend() ? send(intent, { isFresh: false }) : operation
    // Must come before goOn, which may store a resume intent of its own; clearing afterwards would
    // wipe that one out.
    journal.write({ pending: null }, isUsed ? 'best-effort' : 'required')
    return goOn(operation, mayResend)
  }

  // Compares the run with the revision the resume command expected. An advanced run means the
  // resume took effect; a run halted at that very revision means it didn't, and the command may go
  // out again. Anything in between stays pending.
  async function recoverResume(
    intent: IntentOf<'resume'>,
    mayResend: () => boolean,
    expectedId?: string,
  ): Promise<WorkbenchAnswer | null> {
    const { operation_key: key, expected_run_revision: revision } = intent.command
    const operation = await generation(key, expectedId)
    const { run, state, requirement_id: requirementId } = operation
    const again: IntentSending = { isFresh: false, requirementId }
    // Revision 0 is what goOn writes for an operation without a run, so here a missing run is no
    // error yet.
    if (isPromoOperationUnstarted(operation) && revision === 0) return mayResend() ? send(intent, again) : operation
    if (!run) throw workbenchDataError()
    if (isPromoRunAdvanced(operation, revision)) {
      journal.write({ pending: null })
      return operation
    }
    // With an expected revision of 3, a run at 3 that is 'blocked', in an operation that is
    // 'blocked' too, has halted. The same run 'running', or an operation whose state differs from
    // its run's, has not.
    const hasHalted = run.revision === revision && run.state === state && (state === 'blocked' || state === 'unknown')
    if (!hasHalted) throw stillPending('原执行状态尚未核实，请稍后继续核对')
    // Null leaves the intent in the journal for a later attempt.
    return mayResend() ? send(intent, { ...again, wasMissing: true }) : null
  }

  // Reads the publish selection and lets applyHandoff draw the consequences. While the selection
  // is pending and has a pin, a recovery that isn't just reading asks the server to recover it
  // first.
  async function recoverHandoff(intent: IntentOf<'handoff'>, isReading: boolean): Promise<WorkbenchAnswer> {
    const key = intent.command.operation_key
    let selection: PromoSelection
    try {
      selection = await readSelection('publish', key)
    } catch (error) {
      // A pin shows that the handoff was already taken up, so a 404 no longer means it never
      // arrived, and it isn't sent again.
      if (isReading || !isNotFound(error) || intent.pinRef) throw error
      return send(intent, AGAIN)
    }
    const { pin_ref: pinRef } = selection
    requireSame([selection.operation_key, key])
    // Compared only when both sides have a pin, since either may still lack one.
    if (intent.pinRef && pinRef) requireSame([pinRef, intent.pinRef])
    const mustAsk = !isReading && selection.state === 'pending' && pinRef
    return applyHandoff(intent, mustAsk ? await whileOpen(core, api.recoverSelection(pinRef)) : selection)
  }

  // Looks the use up by the server's own key once that is known, otherwise by the key the command
  // was sent with.
  async function recoverUse(intent: PromoUseIntent, isReading: boolean): Promise<WorkbenchAnswer> {
    const { command, canonicalKey } = intent
    let use: PromoAssetUse
    try {
      use = await readUse(canonicalKey ?? command.operation_key)
    } catch (error) {
      // Sending again needs a 404, no canonical key yet, and a view_digest in the command. If one
      // of these is missing, the error goes to the caller and the intent is kept.
      if (isReading || !isNotFound(error) || canonicalKey || !command.view_digest) throw error
      return send(intent, AGAIN)
    }
    requireSame([use.view_ref, command.view_ref])
    // Completed and unbound are final here, and a mere look must not set anything in motion, so
    // neither goes on to api.recoverUse.
    if (isReading || use.state === 'completed' || use.state === 'unbound') return applyUse(intent, use)
    const known = { ...intent, canonicalKey: use.operation_key }
    // The server's key is stored before the next request. If that request fails, the following
    // recovery asks under this key and no longer takes a 404 as leave to send again.
    journal.write({ pending: known })
    return applyUse(known, await whileOpen(core, api.recoverUse(use.operation_key)))
  }

  // With a pin, a recovery that isn't just reading has the server recover the selection; in the
  // other cases it is read by key.
  async function recoverSelect(intent: IntentOf<'select'>, isReading: boolean): Promise<WorkbenchAnswer> {
    const { command, canonicalKey, pinRef, kind } = intent
    let selection: PromoSelection
    try {
      selection =
        !isReading && pinRef
          ? decodePromoSelection(await whileOpen(core, api.recoverSelection(pinRef)))
          : await readSelection(kind, canonicalKey ?? command.operation_key)
    } catch (error) {
      if (isReading || !isNotFound(error)) throw error
      return send(intent, AGAIN)
    }
    const { operation_key: key, pin_ref: nextPin, state } = selection
    // The server may answer under the canonical key or under the one first sent; any third key
    // belongs to another operation.
    if (key !== canonicalKey && key !== command.operation_key) throw workbenchDataError()
    const isOpen = state === 'pending'
    // An open selection stays pending with the key and pin just learned. A null pin in the answer
    // doesn't erase one known before.
    const pending = isOpen ? { ...intent, canonicalKey: key, ...(nextPin && { pinRef: nextPin }) } : null
    // Has to precede the throw below, or the new references and the snapshot would be lost each
    // time the selection is still open.
    journal.write({ pending, confirmation: observeSelection('select', selection, kind) })
    if (isOpen) throw stillPending('原操作仍在处理中，请稍后继续核对')
    return selection
  }

  async function recoverPending(isReading: boolean, isCurrent: () => boolean): Promise<WorkbenchAnswer | null> {
    const intent = journal.pending()
    if (!intent) return null
    // A function and not a value: generate and resume evaluate it after their requests, by which
    // time the screen may be gone.
    const mayResend = () => !isReading && isCurrent()
    switch (intent.action) {
      case 'generate':
        return recoverGenerate(intent, mayResend)
      case 'resume':
        return recoverResume(intent, mayResend)
      case 'handoff':
        return recoverHandoff(intent, isReading)
      case 'use':
        return recoverUse(intent, isReading)
      case 'select':
        return recoverSelect(intent, isReading)
      case 'save':
      case 'prepare':
      case 'prepare-view':
        // Nothing tells what became of them, and a second time does no harm.
        return isReading ? null : send(intent, AGAIN)
    }
  }

  // Lets a retry through only if the pending intent is a generate or resume of this very
  // operation. Anything else must be settled first, since retrying would go past an unknown
  // outcome.
  async function retryPending(intent: PromoWorkbenchIntent, operation: GenerationRef, mayResend: () => boolean) {
    const isOwn = intent.command.operation_key === operation.operation_key
    if (!isOwn || (intent.action !== 'generate' && intent.action !== 'resume')) {
      throw new PromoWorkbenchError('请先核对上一项操作结果', 'pending')
    }
    if (intent.action === 'resume') return recoverResume(intent, mayResend, operation.requirement_id)
    requireSame([intent.command.requirement_id, operation.requirement_id])
    return recoverGenerate(intent, mayResend)
  }

  async function querySelection(
    action: 'select' | 'handoff',
    kind: 'confirm' | 'bind' | 'publish',
    key: string,
  ): Promise<PromoSelection> {
    const selection = await readSelection(kind, key)
    requireSame([selection.operation_key, key])
    const pending = journal.pending()
    // A pending handoff takes the answer even when the caller asked about a selection, and
    // applyHandoff is then the one to deal with the journal.
    if (pending?.action === 'handoff') return applyHandoff(pending, selection)
    const { pin_ref: pinRef } = selection
    const isOpen = selection.state === 'pending'
    // Only a select intent gains the pin. Once the selection is no longer open, the line below
    // clears whatever was pending.
    const next = pending?.action === 'select' && pinRef ? { ...pending, pinRef } : pending
    journal.write({ pending: isOpen ? next : null, confirmation: observeSelection(action, selection, kind) })
    return selection
  }

  async function queryUse(intent: PromoUseIntent): Promise<PromoAssetUse> {
    const { command, canonicalKey } = intent
    const key = canonicalKey ?? command.operation_key
    const use = await readUse(key)
    // Stricter than recoverUse, which accepts a differing operation_key and adopts it as the
    // canonical one.
    requireSame([use.operation_key, key], [use.view_ref, command.view_ref])
    return applyUse(intent, use)
  }

  // With nothing pending, asks again about the confirmation last observed. The snapshot holds
  // enough for that: action, key, and either the kind or the view.
  function queryObserved(): Promise<PromoAssetUse | PromoSelection> | null {
    const known = journal.confirmationSnapshot()
    if (!known) return null
    if (known.action !== 'use') return querySelection(known.action, known.kind, known.operationKey)
    // Carries no view_digest, so this intent serves for looking up a use, and recoverUse would not
    // send it again.
    const command = { operation_key: known.operationKey, view_ref: known.viewRef }
    return queryUse({ action: 'use', command })
  }

  return {
    /** "isReading" only looks. Without a screen that still waits for it, nothing is sent again. */
    recover: (isReading = false, isCurrent?: () => boolean): Promise<WorkbenchAnswer | null> =>
      journal.section(!isReading, () => recoverPending(isReading, isCurrent ?? (() => false)), isCurrent),

    retryGeneration: (
      operation: GenerationRef,
      isCurrent: () => boolean = () => false,
    ): Promise<PromoOperation | null> =>
      journal.section(
        true,
        async () => {
          // Without an isCurrent argument the default says no, and the call ends here with null.
          if (!isCurrent()) return null
          const pending = journal.pending()
          const answer = pending
            ? await retryPending(pending, operation, isCurrent)
            : await goOn(await generation(operation.operation_key, operation.requirement_id), isCurrent)
          return answer as PromoOperation | null
        },
        isCurrent,
      ),

    /** Takes up a handoff that another visit has begun. */
    adoptHandoffRecovery({ pin_ref: pinRef, ...command }: PromoHandoffRecovery): boolean {
      journal.assertCurrent()
      const intent = validatePromoWorkbenchIntent({ action: 'handoff', command, pinRef }) as IntentOf<'handoff'>
      const pending = journal.pending()
      if (pending) {
        // Another pending operation is left untouched, and false tells the caller that the handoff
        // wasn't adopted.
        if (pending.action !== 'handoff' || pending.command.operation_key !== command.operation_key) return false
        requireSame(
          [pending.command.expected_handoff_revision, command.expected_handoff_revision],
          [JSON.stringify(pending.command.selection_operations), JSON.stringify(command.selection_operations)],
          [pending.pinRef ?? pinRef, pinRef],
        )
      }
      // Replaces a matching intent too, which gives it the pin if it had none.
      journal.write({ pending: intent })
      return true
    },

    queryConfirmation: (): Promise<PromoAssetUse | PromoSelection | null> =>
      journal.section(false, async () => {
        const pending = journal.pending()
        if (!pending) return queryObserved()
        if (pending.action === 'use') return queryUse(pending)
        const { operation_key: key } = pending.command
        if (pending.action === 'handoff') return querySelection('handoff', 'publish', key)
        if (pending.action === 'select') return querySelection('select', pending.kind, pending.canonicalKey ?? key)
        return null
      }),

    readPendingUse: (): Promise<PromoAssetUse | null> =>
      journal.section(false, async () => {
        const pending = journal.pending()
        return pending?.action === 'use' ? queryUse(pending) : null
      }),
  }
}
