import { getConsumerApiClient, getConsumerSession } from '@/api/consumer-auth'
import { captureConsumerScope } from '@/api/service-runtime'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { decode } from '@/lib/decode'
import { readMinorModeSubject, writeMinorModeSubject } from './marker'
import { minorModeReplySchema, type MinorModeReply, type MinorViewingSpan } from './minor-mode-decode'
import { minorMode, minorModeEnabled, readMinorModeMarker } from './minor-mode-state'
import { ALL_COUNTED, readUncountedViewing, writeUncountedViewing } from './viewing-span-storage'

const { state } = minorMode

/**
 * Takes over what the server said. Viewing that the server hasn't counted yet wins over a plain reading; only the answer
 * to a viewing report is `isForced`.
 */
export function applyMinorModeStatus(reply: MinorModeReply, subject: string, isForced = false): void {
  const held = state.status
  if (held && reply.serverTimeMs < held.serverTimeMs) return
  const isNewRound = held?.roundStartedAtMs !== reply.roundStartedAtMs
  if (!isNewRound && reply.enabled && state.pendingSpans.length && !isForced) return

  const wasEnabled = minorModeEnabled.value
  if (isNewRound || !reply.enabled) enterRound(reply, subject)
  // The time that is left never grows within a round.
  const isSameViewing = !isNewRound && reply.enabled && held?.enabled
  const leftMs = Math.max(0, reply.remainingMs - state.refusedMs)
  const remainingMs = isSameViewing ? Math.min(held.remainingMs, leftMs) : leftMs
  state.status = { ...reply, remainingMs, playableMs: Math.max(0, remainingMs - totalLength(state.pendingSpans)) }
  if (!state.pendingSpans.length) {
    state.areRestoredSpansPending = false
    state.hasFailed = false
  }
  updateMarker(reply.enabled, subject)
  if (wasEnabled !== reply.enabled || (wasEnabled && held?.enabled !== reply.enabled)) state.revision += 1
}

function enterRound(reply: MinorModeReply, subject: string): void {
  const { origin } = captureConsumerScope()
  state.epoch += 1
  const { roundStartedAtMs: round } = reply
  Object.assign(state, reply.enabled ? readUncountedViewing(origin, subject, round) : ALL_COUNTED)
  if (state.pendingSpans.length) state.areRestoredSpansPending = true
  if (!reply.enabled) writeUncountedViewing(origin, subject, round, ALL_COUNTED)
}

export function totalLength(spans: readonly MinorViewingSpan[]): number {
  return spans.reduce((total, span) => total + span.to - span.from, 0)
}

function updateMarker(isEnabled: boolean, subject: string): void {
  const isMarked = readMinorModeSubject() === subject
  if (isEnabled && !isMarked) writeMinorModeSubject(subject)
  if (!isEnabled && isMarked) writeMinorModeSubject('')
  readMinorModeMarker()
}

interface StatusRead {
  subject: string
  controller: AbortController
  isCurrent(): boolean
  done: Promise<void>
}

let runningRead: StatusRead | undefined

/** Reads the signed-in person's status. Calls for the same user share one request; a failure never passes on. */
export function refreshMinorModeStatus(): Promise<void> {
  const subject = getConsumerLoginIdentity()?.userId ?? ''
  followSubject(subject)
  if (!subject) return Promise.resolve()
  if (runningRead?.subject === subject && runningRead.isCurrent()) return runningRead.done

  const isCurrent = captureCurrency()
  const controller = new AbortController()
  const done = readStatus(subject, isCurrent, controller.signal).finally(() => finish(read))
  const read: StatusRead = { subject, controller, isCurrent, done }
  runningRead = read
  state.isLoading = true
  return read.done
}

/** For a network that has just returned: an older call would hang on for its whole time. */
export function refreshMinorModeAnew(): void {
  const { controller } = runningRead ?? {}
  runningRead = undefined
  controller?.abort()
  void refreshMinorModeStatus()
}

function finish(read: StatusRead): void {
  if (runningRead !== read) return
  runningRead = undefined
  state.isLoading = false
}

/** Another account that signs in unlocks the device; while nobody is signed in, the marker keeps it locked. */
function followSubject(subject: string): void {
  readMinorModeMarker()
  if (subject && state.marker && state.marker !== subject) {
    writeMinorModeSubject('')
    state.marker = ''
  }
  if (state.subject === subject) return
  // A read follows at once, and nobody is held up before it has begun.
  Object.assign(state, {
    isLoading: subject !== '',
    subject,
    status: undefined,
    ...ALL_COUNTED,
    areRestoredSpansPending: false,
  })
  state.epoch += 1
  state.revision += 1
}

/** True as long as session, service and viewing round are the ones of now. */
export function captureCurrency(): () => boolean {
  const lease = getConsumerSession().captureSession()
  const scope = captureConsumerScope()
  const { epoch } = state
  return () => lease.isCurrent() && captureConsumerScope() === scope && state.epoch === epoch
}

async function readStatus(subject: string, isCurrent: () => boolean, signal: AbortSignal): Promise<void> {
  try {
    const { data } = await getConsumerApiClient().request('/api/v1/minor-mode', { signal })
    const reply = decode(minorModeReplySchema, data)
    if (isCurrent()) applyMinorModeStatus(reply, subject)
  } catch {
    if (!signal.aborted && isCurrent() && state.marker === subject && !state.status) state.hasFailed = true
  }
}

/** Runs the callback once it is known what minor mode allows. Guests, and whoever was known as an adult, don't wait. */
export function afterMinorModeRefresh(callback: () => void): void {
  const isRead = getConsumerSession().getAccessToken() ? refreshMinorModeStatus() : undefined
  if (isRead && state.status?.enabled !== false) void isRead.then(callback)
  else callback()
}
