/*
 * Polls the server about a message that is still being sent and, once it is known to be admitted,
 * moves its errand on to waiting for the reply. `readAdmission` starts a chain of timers, each
 * asking through `isAdmitted`, and returns the function that stops it. The chain also ends by
 * itself when the errand is no longer wanted or the server can't answer such questions.
 */
import { mayBeInterview } from './chat-state'
import type { ConversationCore } from './state'
import type { Errand, Errands } from './errands'
import type { MessageOutcomes } from './outcomes'

/**
 * Waits double up to the limit: 1000, 2000, 4000, then 4000 ms again each time.
 */
const FIRST_DELAY_MS = 1000
const LONGEST_DELAY_MS = 4000

/**
 * In an interview the answer to a post can take long. Meanwhile this asks whether the message has arrived, so that the
 * user isn't left with "sending". Gives the call that ends it.
 */
export function createAdmissionReading(
  core: ConversationCore,
  { errands, outcomes }: { errands: Errands; outcomes: MessageOutcomes },
) {
  const { options, requests, state } = core

  // False means "not yet" and leads to another question; `'unsupported'` ends the asking for good.
  async function isAdmitted({ owner, turn }: Errand, key: string): Promise<boolean | 'unsupported'> {
    const { chatId, clientRequestId } = turn
    const { fetchMessageRequest } = options.delivery
    if (!fetchMessageRequest || chatId === null || owner !== state.owner) return 'unsupported'
    const ask = ({ signal }: { signal: AbortSignal }) =>
      fetchMessageRequest({ chatId, clientRequestId, admissionOnly: true, signal })
    // A failed request becomes null and so reads as "not yet". The key is also the scope, which
    // lets the stop function cancel a request under way.
    const request = await requests.run(key, ask, { scope: key, background: true }).catch(() => null)
    if (request && request.view !== 'admission') return 'unsupported'
    const { admittedRequestId, found, accepted, outcome } = request ?? {}
    return admittedRequestId === clientRequestId && found === true && accepted === true && outcome === 'pending'
  }

  return function readAdmission(errand: Errand): () => void {
    const { owner, turn } = errand
    const key = JSON.stringify(['interview-admission', owner, turn.chatId, turn.clientRequestId])
    let timer: ReturnType<typeof setTimeout> | undefined
    let isStopped = false
    const isWanted = (): boolean =>
      !isStopped &&
      errands.isOpen(errand) &&
      errands.isForeground(errand) &&
      !errand.observation &&
      mayBeInterview(state) &&
      errand.step === 'sending'

    // The next timer is set only after the last answer is in, so slow answers don't pile up
    // requests.
    function askAfter(delayMs: number): void {
      timer = setTimeout(async () => {
        if (!isWanted()) return
        const admitted = await isAdmitted(errand, key)
        // Checked a second time because the errand may have been closed, moved on or stopped while
        // the request was under way.
        if (!isWanted() || admitted === 'unsupported') return
        // The post is still under way, and its minute goes on.
        if (admitted) outcomes.awaitReply(errand, { keepsDeadline: true })
        else askAfter(Math.min(delayMs * 2, LONGEST_DELAY_MS))
      }, delayMs)
    }
    askAfter(FIRST_DELAY_MS)
    return () => {
      // Clearing the timer can't stop a callback that is already waiting for its answer; the flag
      // does.
      isStopped = true
      clearTimeout(timer)
      requests.cancelScope(key)
    }
  }
}
