/*
 * Sorts the error of a broken send into an uncertain or a certain end. An uncertain one hands the
 * entry to the observation and returns true; a certain one settles it through `turns` and returns
 * false. A points shortfall is also left in the shared state, where it names the request it
 * belongs to.
 */
import { showScopedToast } from '@/components/toast/scoped-toast'
import { decodePointsShortfall } from '../../billing/points-shortfall'
import { runDetached } from '../requests/detached'
import { chatErrorCode, chatErrorStatus, finalSendCode, isServiceUnavailable, turnFailureCode } from './chat-errors'
import type { ObserveTurn } from './observe'
import type { ConversationCore } from './state'
import type { TurnEntries, TurnEntry } from './turn-entries'
import type { ConversationTurns } from './turns'

interface FailureParts {
  entries: TurnEntries
  turns: ConversationTurns
  observeTurn: ObserveTurn
}

export type TakeSendFailure = (entry: TurnEntry, error: unknown, isCurrent: () => boolean) => boolean

/** Decides what a broken send means: nobody knows, so the message is looked for; or it is certainly still here. */
export function createSendFailure(
  core: ConversationCore,
  { entries, turns, observeTurn }: FailureParts,
): TakeSendFailure {
  const { state, options } = core

  /** True when the server has certainly not taken the message, because points are missing. */
  function notePoints(entry: TurnEntry, error: unknown): boolean {
    const requirement = decodePointsShortfall(error, { requireExplicitMode: true })
    const isRefused = chatErrorStatus(error) === 422 && !entry.turn.streamPostAccepted
    // Before any post attempt the shortfall alone is proof enough. After one it takes status 422
    // and a stream post that wasn't accepted; a 409, for example, leaves the outcome open.
    if (!requirement || (entry.postAttempted && !isRefused)) return false
    state.pointsRequirement = { requirement, requestId: entry.turn.clientRequestId }
    if (requirement.mode === 'turn' && isRefused) entry.turn = { ...entry.turn, serverUnexecuted: true }
    return true
  }

  return (entry, error, isCurrent) => {
    // An entry that is closed already has its outcome, so a late error changes nothing.
    if (!entries.isOpen(entry)) return false
    const code = chatErrorCode(error)
    if (isCurrent() && isServiceUnavailable(error)) runDetached(() => options.onUnavailable?.())
    if (isCurrent() && code === 'creation_input_ticket_required') showScopedToast('请更新 App 后继续', isCurrent)
    if (code === 'creation_input_scope_changed') entries.change(entry, { inputScopeChanged: true })
    // The points code is judged by `notePoints` alone. A shortfall that can't be decoded therefore
    // counts as uncertain.
    const isCertain = code === 'creation_points_required' ? notePoints(entry, error) : Boolean(finalSendCode(error))
    if (entry.postAttempted && !isCertain) {
      void observeTurn(entry)
      return true
    }
    // When this has settled the entry, neither `fail` nor `refuse` may give it a second outcome.
    if (turns.settleNotSent(entry)) return false
    if (turnFailureCode(error)) turns.fail(entry, code)
    else turns.refuse(entry, finalSendCode(error) ?? 'creation_chat_not_submitted')
    return false
  }
}
