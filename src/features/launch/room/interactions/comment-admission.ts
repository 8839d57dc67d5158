/*
 * Tracks whether a visitor's ticket lets them comment, and corrects that when the server refuses a
 * comment. A refresh finds or reads the ticket through a runner for the latest request, and its
 * result settles the ticket, the refusal and the state of the check. A refusal drops the ticket
 * but remembers its id, so the next refresh can read the same one. Late answers are held off in
 * two ways: by the session and generation they began in, and by being the pending check still.
 */
import { ref, shallowRef } from 'vue'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { createLatestRequestRunner } from '@/lib/latest-request'
import { whileSame } from '@/lib/while-same'
import { findPremiereTicket } from '../../hub/ticket-claim'
import type { LiveCommandResult } from '../../live/live-commands'
import { fetchPremiereTicketRecord, isRetryableNetworkFailure } from '../../premiere-entry-api'
import type { PremiereTicket } from '../../tickets/entry-records'
import type { LaunchResult } from '../../wire-rules'

interface Check {
  premiereId: string
  ticketId: string
  isCurrent(): boolean
  done: Promise<void>
}

async function readTicket(
  premiereId: string,
  knownId: string,
  isCurrent: () => boolean,
  signal: AbortSignal,
): Promise<LaunchResult<PremiereTicket> | null> {
  const found = knownId ? null : await findPremiereTicket(premiereId, isCurrent, 'screening', signal)
  const ticketId = found?.ok ? found.data.ticketId : knownId
  // A search that failed or found no ticket ends here too, and the null makes the check
  // 'unconfirmed'.
  if (!ticketId || signal.aborted || !isCurrent()) return null
  return fetchPremiereTicketRecord({ premiereId, ticketId, signal })
}

/** Whether somebody may join in, by their ticket. The server has the last word, and then the ticket is read again. */
export function createCommentAdmissionCheck() {
  const runner = createLatestRequestRunner()
  const ticket = shallowRef<PremiereTicket | null>(null)
  /** The server has refused a comment. */
  const denied = ref(false)
  const checkState = ref<'idle' | 'checking' | 'unconfirmed'>('idle')
  let generation = 0
  let refusedTicketId = ''
  let pending: Check | null = null

  const hasCheckedIn = (): boolean => ticket.value !== null && ticket.value.state !== 'issued'

  function refresh(premiereId: string, givenTicketId = ''): Promise<void> {
    // The id that was handed in goes first, then the one the server refused, then that of the
    // ticket at hand.
    const ticketId = givenTicketId || refusedTicketId || ticket.value?.ticketId || ''
    // With no id and no refusal there is nothing to ask. After a refusal the ticket is searched
    // for even without an id.
    if (!premiereId || (!ticketId && !denied.value)) return Promise.resolve()
    // The same question asked again while it is still open shares the running promise instead of
    // starting a second read.
    const isAsked = pending?.premiereId === premiereId && pending.ticketId === ticketId && pending.isCurrent()
    if (pending && isAsked) return pending.done
    const isCurrent = whileSame(captureSessionCurrency(), () => generation)
    checkState.value = 'checking'
    const check: Check = { premiereId, ticketId, isCurrent, done: Promise.resolve() }
    pending = check
    check.done = run(check)
    return check.done
  }

  async function run(check: Check): Promise<void> {
    const { premiereId, ticketId, isCurrent } = check
    const read = (signal: AbortSignal) => readTicket(premiereId, ticketId, isCurrent, signal).catch(() => null)
    const { current, value: result } = await runner.run(read)
    // A newer check, or stopChecking(), has taken over, and checkState is no longer this one's to
    // set.
    if (pending !== check) return
    pending = null
    if (!current || !isCurrent() || !result) checkState.value = 'unconfirmed'
    else take(result)
  }

  /** A lost read says nothing about the ticket. */
  function take(result: LaunchResult<PremiereTicket>): void {
    const isLost = !result.ok && isRetryableNetworkFailure(result)
    checkState.value = isLost ? 'unconfirmed' : 'idle'
    if (isLost) return
    ticket.value = result.ok ? result.data : null
    // A ticket that is still 'issued' is kept, but it doesn't lift a refusal. Only one that has
    // been checked in does.
    if (!hasCheckedIn()) return
    denied.value = false
    refusedTicketId = ''
  }

  function stopChecking(): void {
    runner.abort()
    pending = null
    checkState.value = 'idle'
  }

  return {
    ticket,
    denied,
    checkState,
    hasCheckedIn,
    refresh,
    /** Call it before a comment is sent: its answer counts for the same person and premiere. */
    beginComment(readPremiereId: () => string) {
      const premiereId = readPremiereId()
      const isAttached = whileSame(captureSessionCurrency(), () => generation, readPremiereId)
      function receive(result: LiveCommandResult, canRecheck: boolean, ticketId = ''): void {
        if (result.ok || result.kind !== 'admission-required' || !isAttached()) return
        // A read begun before the refusal could otherwise bring back the old ticket and lift the
        // refusal.
        stopChecking()
        // Must come before the ticket is cleared below, or its id would be lost.
        refusedTicketId = ticket.value?.ticketId ?? refusedTicketId
        denied.value = true
        ticket.value = null
        if (canRecheck) void refresh(premiereId, ticketId)
      }
      return { isAttached, receive }
    },
    /** For another person. */
    reset(): void {
      // Ends isCurrent() of running checks and isAttached() of comments still on their way.
      generation += 1
      stopChecking()
      refusedTicketId = ''
      ticket.value = null
      denied.value = false
    },
  }
}
