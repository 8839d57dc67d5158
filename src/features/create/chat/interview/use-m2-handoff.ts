/*
 * Follows one chat's handoff on the server and gives it commands. Reads and commands both take a
 * run from `runs`, and their results reach the shared refs only while that run is live. A read
 * ends in `schedule`, which polls on while `isUnderWay` expects more. A command whose outcome is
 * unknown stays in `pending`: the next read either finds that the server has moved on, or sends it
 * again under the same id. A new chat key clears the refs and the kept command, then reads afresh.
 */
import { onScopeDispose, shallowRef, watch } from 'vue'
import { failureFacts, isRefusal } from '@/api/api-client-error'
import { monotonicNowMs } from '@/platform/clock'
import { createUuid } from '@/platform/random'
import { creationPath, postCreation, requestCreation } from '../api/creation-request'
import { createInterviewRuns } from './interview-runs'
import { decodeM2Handoff, type M2Command, type M2Handoff } from './m2-handoff'

export interface HandoffContext {
  ownerId: string
  chatId: string
  /** Whether the server says that there is a handoff. */
  m2Available?: boolean
}

const PATIENCE_MS = 120_000
const POLL_MS = 2000
const SLOW_POLL_MS = 10_000

const statusOf = (error: unknown): number => failureFacts(error).status ?? 0

const handoffPath = (chatId: string): string => creationPath`/chats/${chatId}/m2`

async function fetchHandoff(chatId: string): Promise<M2Handoff | null> {
  try {
    return decodeM2Handoff(await requestCreation(handoffPath(chatId)))
  } catch (error) {
    if (statusOf(error) === 404) return null
    throw error
  }
}

/** Keeps what the server says of an interview's end, and gives it commands, each of them once. */
export function useM2Handoff(context: () => HandoffContext | null) {
  const state = shallowRef<M2Handoff | null>(null)
  const unsupported = shallowRef(false)
  const busy = shallowRef(false)
  const checking = shallowRef(false)
  const readFailed = shallowRef(false)
  const timedOut = shallowRef(false)
  const confirmationPending = shallowRef(false)

  const runs = createInterviewRuns(context)
  let deadline = 0
  // Set when a later read may mend the failure of the last one. A failed read without it stops the
  // polling.
  let mayReadAgain = false
  let pending: { body: string; clientRequestId: string } | null = null
  let reading = Promise.resolve()

  function forgetCommand(): void {
    confirmationPending.value = false
    pending = null
  }

  const send = async (chatId: string, { body, clientRequestId }: NonNullable<typeof pending>): Promise<M2Handoff> =>
    decodeM2Handoff(await postCreation(handoffPath(chatId), { ...JSON.parse(body), clientRequestId }))

  // The order matters: a command without a known outcome outweighs the last read, and a refused
  // read outweighs the old state. `awaiting_confirmation` is polled only until its `questionId`
  // arrives, `organizing` until its `projectId` does.
  function isUnderWay(): boolean {
    if (confirmationPending.value) return true
    if (readFailed.value && !mayReadAgain) return false
    if (readFailed.value && context()?.m2Available) return true
    const { status, questionId, projectId } = state.value ?? {}
    if (status === 'awaiting_confirmation') return !questionId
    return status === 'preparing' || (status === 'organizing' && !projectId)
  }

  function schedule(): void {
    const isWaiting = isUnderWay()
    timedOut.value = isWaiting && monotonicNowMs() > deadline
    // Polls pass false, or each of them would move the deadline another 120 s away. Past it they
    // go on, 10 s apart instead of 2 s.
    if (isWaiting) runs.later(() => void refresh(false), timedOut.value ? SLOW_POLL_MS : POLL_MS)
  }

  function resetDeadline(): void {
    deadline = monotonicNowMs() + PATIENCE_MS
    timedOut.value = false
  }

  /** A call during a read waits for that one. */
  function refresh(restartsClock = true): Promise<void> {
    // `read` sets `checking` before its first await, so a second call in the same tick already
    // finds it. While a command is busy no read starts, and the caller gets the last read's
    // promise.
    if (!busy.value && !checking.value) reading = read(restartsClock)
    return reading
  }

  async function read(restartsClock: boolean): Promise<void> {
    const run = runs.begin()
    if (!run) return
    if (restartsClock) resetDeadline()
    checking.value = true
    mayReadAgain = false
    if (run.m2Available) unsupported.value = false
    try {
      let handoff = await fetchHandoff(run.chatId)
      if (!run.isLive()) return
      // A handoff is offered, yet its path gives 404: this counts as a failed read that is worth
      // repeating, not as unsupported.
      if (!handoff && context()?.m2Available) {
        readFailed.value = mayReadAgain = true
        return
      }
      // The server hasn't moved past the command: it never came.
      const wasMissed = handoff && ['interview', 'awaiting_confirmation', 'ready_to_start'].includes(handoff.status)
      // If 'start' got no answer and the status is still 'ready_to_start', it goes out again with
      // its first `clientRequestId`, and the answer replaces what was just read.
      if (confirmationPending.value && pending && wasMissed) handoff = await send(run.chatId, pending)
      if (!run.isLive()) return
      if (handoff && confirmationPending.value) forgetCommand()
      state.value = handoff
      unsupported.value = handoff === null
      readFailed.value = false
    } catch (error) {
      if (!run.isLive()) return
      readFailed.value = true
      mayReadAgain = !isRefusal(error)
      if (!mayReadAgain) forgetCommand()
    } finally {
      if (run.isLive()) {
        checking.value = false
        schedule()
      }
    }
  }

  /** True when the server has done it. */
  async function act(command: M2Command): Promise<boolean> {
    if (busy.value || !state.value) return false
    const run = runs.begin()
    if (!run) return false
    const body = JSON.stringify(command)
    // The same command given again after an unclear failure keeps its id. Another one gets a new
    // id and takes its place.
    const order = pending?.body === body ? pending : { body, clientRequestId: `m2-${createUuid()}` }
    pending = order
    busy.value = true
    confirmationPending.value = ['finish_and_organize', 'start', 'retry'].includes(command.action)
    // A read may still be going. Once its run isn't live, its `finally` leaves `checking` alone,
    // so it is cleared here.
    checking.value = false
    resetDeadline()
    let isDone = false
    try {
      const answer = await send(run.chatId, order)
      if (!run.isLive()) return false
      state.value = answer
      forgetCommand()
      readFailed.value = false
      isDone = true
    } catch (error) {
      if (run.isLive() && isRefusal(error)) forgetCommand()
    }
    if (!run.isLive()) return isDone
    // Must come before `refresh`, which starts no read while busy. After an unclear failure, that
    // read settles what became of the command.
    busy.value = false
    if (isDone) schedule()
    else void refresh()
    return isDone
  }

  const stopWatchingChat = watch(
    runs.key,
    (key) => {
      runs.end()
      state.value = null
      for (const flag of [unsupported, busy, checking, readFailed, timedOut]) flag.value = false
      mayReadAgain = false
      forgetCommand()
      if (key) void refresh()
    },
    { immediate: true },
  )
  const stopWatchingOffer = watch(
    () => context()?.m2Available,
    (isAvailable) => {
      if (isAvailable && (unsupported.value || readFailed.value)) void refresh()
    },
  )

  function dispose(): void {
    runs.end()
    stopWatchingChat()
    stopWatchingOffer()
  }
  // With true, Vue doesn't warn when no scope is active. The caller then has to call `dispose`
  // itself.
  onScopeDispose(dispose, true)

  return { state, unsupported, busy, checking, readFailed, timedOut, confirmationPending, act, refresh, dispose }
}
export type M2HandoffRoom = ReturnType<typeof useM2Handoff>
