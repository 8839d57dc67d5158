import { isRefusal } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { captureConsumerScope } from '@/api/service-runtime'
import { decode } from '@/lib/decode'
import { monotonicNowMs } from '@/platform/clock'
import { minorModeReplySchema, type MinorViewingSpan } from './minor-mode-decode'
import { minorMode } from './minor-mode-state'
import { applyMinorModeStatus, captureCurrency, refreshMinorModeStatus, totalLength } from './minor-mode-status'
import { writeUncountedViewing } from './viewing-span-storage'

export const MAX_SPAN_MS = 4500
const RETRY_DELAY_MS = 1500

const { state } = minorMode
let isReporting = false

/** Takes viewing off what is left of the round, before the server knows of it. */
export function addViewingSpan(span: MinorViewingSpan): void {
  const last = state.pendingSpans.at(-1)
  const isBeingSent = isReporting && state.pendingSpans.length === 1
  const continues = last?.to === span.from && span.to - last.from <= MAX_SPAN_MS && !isBeingSent
  keepSpans(
    continues && last
      ? [...state.pendingSpans.slice(0, -1), { from: last.from, to: span.to }]
      : [...state.pendingSpans, span],
  )
  if (!state.status) return
  const playableMs = Math.max(0, state.status.remainingMs - totalLength(state.pendingSpans))
  state.status = { ...state.status, playableMs }
}

function keepSpans(spans: readonly MinorViewingSpan[]): void {
  state.pendingSpans = spans
  if (state.status)
    writeUncountedViewing(captureConsumerScope().origin, state.subject, state.status.roundStartedAtMs, state)
}

/** Reports viewing, the oldest first. The server counts a span once, however often it is sent. */
export async function flushMinorViewing(): Promise<void> {
  if (isReporting || !state.pendingSpans.length || !state.status?.enabled) return
  if (monotonicNowMs() < state.retryNotBeforeMs) return
  const isCurrent = captureCurrency()
  const { subject } = state
  const round = state.status.roundStartedAtMs
  isReporting = true
  try {
    while (state.pendingSpans[0] && isCurrent()) {
      const reply = await report(round, state.pendingSpans[0])
      if (!isCurrent()) return
      if (!reply) leaveOffOldest()
      keepSpans(state.pendingSpans.slice(1))
      if (reply) applyMinorModeStatus(reply, subject, true)
      // The round may be over, and another one have begun elsewhere.
      else if (!state.pendingSpans.length) void refreshMinorModeStatus()
    }
  } catch {
    if (!isCurrent()) return
    state.hasFailed = true
    state.retryNotBeforeMs = monotonicNowMs() + RETRY_DELAY_MS
  } finally {
    isReporting = false
  }
}

/** What was watched is off the round, whether the server counts it or not. */
function leaveOffOldest(): void {
  const refusedMs = totalLength(state.pendingSpans.slice(0, 1))
  state.refusedMs += refusedMs
  if (state.status) {
    state.status = { ...state.status, remainingMs: Math.max(0, state.status.remainingMs - refusedMs) }
  }
}

/** Nothing when the server refuses to count the span. */
async function report(roundStartedAtMs: number, { from, to }: MinorViewingSpan) {
  const body = JSON.stringify({ roundStartedAtMs, startedAtMs: from, endedAtMs: to })
  try {
    const { data } = await getConsumerApiClient().request('/api/v1/minor-mode/viewing', { method: 'POST', body })
    return decode(minorModeReplySchema, data)
  } catch (error) {
    if (isRefusal(error)) return undefined
    throw error
  }
}
