/*
 * Turns what the history, the voice service and the outbox know of a voice message into one bubble
 * shape for a chat row. Each of these three sources has its own converter, and all three end in
 * normalizeVoiceBubble, so an empty value and a missing one look the same afterwards. History
 * records are untyped and must pass a schema first; the other two arrive typed. mergeVoiceBubble
 * then carries newer facts into a bubble that exists already. No function here changes its
 * argument.
 */
import * as v from 'valibot'
import { decodeOrNull, filledText, textOrEmpty, trimmedOrEmpty } from '@/lib/decode'
import { deliveryReceiptSchema } from '../creation-delivery-decode'
import type { VoiceOutboxEntry } from '../voice/outbox/voice-outbox-entry'
import { formatDurationMmSs } from '../voice/outbox/voice-readers'
import { decodeWaveform, type Waveform } from '../voice/waveform'

/**
 * One list gives both the type and the values that the history schema accepts, so a state added
 * here is known to both.
 */
export const ARCHIVE_STATES = ['pending', 'ready', 'failed'] as const
export const WAVEFORM_STATES = ['pending', 'ready', 'failed', 'absent'] as const
type ArchiveState = (typeof ARCHIVE_STATES)[number]
type WaveformState = (typeof WAVEFORM_STATES)[number]

/** The voice part of a user's row. */
export interface VoiceBubble {
  voiceMessageId: string
  durationMs: number
  state: 'uploading' | 'sending' | 'failed' | 'ready'
  mediaId?: string
  /** Whether the server keeps the recording. */
  archiveState?: ArchiveState
  waveform?: Waveform
  waveformState?: WaveformState
  transcript?: string
  /** The interviewer is working on it. */
  agentProcessing?: boolean
  /** It must be confirmed before the row is final. */
  recoveryPending?: boolean
  recoveryMessage?: string
  /**
   * normalizeVoiceBubble drops this, while mergeVoiceBubble carries it over with the rest of the
   * old bubble.
   */
  recoveryBusy?: boolean
  /** There is a reply, and it couldn't be read. */
  replyReadFailed?: boolean
  audioUrl?: string
  failureMessage?: string
  failureCode?: string
  failureStage?: string
  /**
   * An explicit false survives normalizing, because this name is not in LEFT_OUT_WHEN_EMPTY.
   */
  canRetry?: boolean
  canDiscard?: boolean
  inAgentConversation?: boolean
  playback?: 'idle' | 'loading' | 'playing' | 'paused' | 'failed'
  /** From 0 to 1. */
  progress?: number
  playbackError?: string
  /** The transcript is shown. */
  expanded?: boolean
}

/**
 * The test is for falsy values, so false and '' go as well as undefined. durationMs must stay out
 * of this list: a row whose record is unreadable has 0 there.
 */
const LEFT_OUT_WHEN_EMPTY = [
  'mediaId',
  'archiveState',
  'waveform',
  'waveformState',
  'transcript',
  'recoveryMessage',
  'audioUrl',
  'failureMessage',
  'failureCode',
  'failureStage',
  'playback',
  'playbackError',
  'agentProcessing',
  'recoveryPending',
  'replyReadFailed',
] as const satisfies (keyof VoiceBubble)[]

/** A copy without empty members, and without the mark that a confirmation runs: that one is the screen's. */
export function normalizeVoiceBubble(bubble: VoiceBubble): VoiceBubble {
  // The rest pattern makes a shallow copy, so the deletes below don't reach the caller's bubble.
  const { recoveryBusy: _recoveryBusy, ...kept } = bubble
  for (const name of LEFT_OUT_WHEN_EMPTY) if (!kept[name]) delete kept[name]
  return kept
}

/**
 * An unknown state becomes undefined instead of failing the whole record. The checks on the schema
 * can still refuse the record for lack of that state.
 */
const givenState = <const States extends readonly string[]>(states: States) =>
  v.fallback(v.optional(v.picklist(states)), undefined)

/**
 * The two checks tie members together. Without a mediaId (null, or blank after trimming) the
 * archive state must be pending or failed. A null waveform needs a state that says why, so
 * 'absent' passes, but 'ready' or no state doesn't. canRetry and inAgentConversation stay unknown
 * here, so an odd value in them can't cost the record.
 */
const historyVoiceSchema = v.pipe(
  v.object({
    voiceMessageId: v.pipe(filledText('voiceMessageId'), v.trim()),
    mediaId: v.nullable(v.pipe(v.string(), v.trim())),
    archiveState: givenState(ARCHIVE_STATES),
    durationMs: v.pipe(v.number(), v.finite(), v.gtValue(0), v.transform(Math.round)),
    waveform: v.optional(v.unknown()),
    waveformState: givenState(WAVEFORM_STATES),
    state: v.picklist(['received', 'delivered', 'failed']),
    creationDeliveryRef: v.optional(deliveryReceiptSchema),
    transcript: textOrEmpty,
    audioUrl: trimmedOrEmpty,
    failureCode: trimmedOrEmpty,
    failureStage: trimmedOrEmpty,
    canRetry: v.optional(v.unknown()),
    inAgentConversation: v.optional(v.unknown()),
  }),
  v.check(({ mediaId, archiveState }) => Boolean(mediaId) || archiveState === 'pending' || archiveState === 'failed'),
  v.check(({ waveform, waveformState }) =>
    waveform === null ? waveformState !== undefined && waveformState !== 'ready' : decodeWaveform(waveform) !== null,
  ),
)

/** Null when the record can't be trusted. */
export function voiceBubbleFromHistory(record: unknown): VoiceBubble | null {
  const voice = decodeOrNull(historyVoiceSchema, record)
  if (!voice) return null
  // The two flags are taken out of the spread because they are unchecked. They come back below
  // only when they are exactly true, and canRetry only for a failed message, where anything else
  // becomes false.
  const { canRetry, inAgentConversation, creationDeliveryRef: _creationDeliveryRef, ...shown } = voice
  return normalizeVoiceBubble({
    ...shown,
    mediaId: voice.mediaId ?? undefined,
    waveform: decodeWaveform(voice.waveform) ?? undefined,
    state: bubbleStateOf(voice.state),
    ...(voice.state === 'failed' && { canRetry: canRetry === true }),
    ...(inAgentConversation === true && { inAgentConversation }),
  })
}

/**
 * Whatever is neither delivered nor failed counts as sending, be it 'received' or a state that
 * this code doesn't know.
 */
const bubbleStateOf = (state: string): VoiceBubble['state'] => {
  if (state === 'delivered') return 'ready'
  return state === 'failed' ? 'failed' : 'sending'
}

/** What the voice service says about a message, as far as its bubble shows it. */
export interface VoiceMessageReport {
  voiceMessageId: string
  mediaId: string | null
  archiveState?: ArchiveState
  durationMs: number
  waveform: Waveform | null
  waveformState?: WaveformState
  transcript: string
  state: string
  retryAllowed?: boolean
  discardAllowed?: boolean
  failureCode: string | null
  failureStage: string | null
}

/**
 * Unlike the history, the report's canRetry is passed on in every state, not just after a failure.
 */
export const voiceBubbleFromStatus = (report: VoiceMessageReport): VoiceBubble =>
  normalizeVoiceBubble({
    voiceMessageId: report.voiceMessageId,
    durationMs: report.durationMs,
    state: bubbleStateOf(report.state),
    mediaId: report.mediaId ?? undefined,
    archiveState: report.archiveState,
    waveform: report.waveform ?? undefined,
    waveformState: report.waveformState,
    transcript: report.transcript,
    canRetry: report.retryAllowed,
    canDiscard: report.discardAllowed,
    failureCode: report.failureCode ?? undefined,
    failureStage: report.failureStage ?? undefined,
  })

/** What a newer record adds to a bubble. A recording that is stored, and a waveform that is known, stay so. */
export function mergeVoiceBubble(
  bubble: VoiceBubble,
  newer: Pick<VoiceBubble, 'voiceMessageId' | 'durationMs' | 'transcript' | 'archiveState' | 'waveformState'> & {
    mediaId?: string | null
    waveform?: Waveform | null
  },
): VoiceBubble {
  // The same object comes back for another message, so a caller can tell by identity that nothing
  // was merged.
  if (newer.voiceMessageId !== bubble.voiceMessageId) return bubble
  // Both null and undefined mean that the newer record has no waveform, and neither erases a known
  // one.
  const waveform = newer.waveform ?? bubble.waveform
  // This counts only if a waveform exists. With a known waveform marked 'ready', a newer record
  // saying null and 'absent' leaves 'ready' in place; without any waveform the newer state wins.
  const knownState = newer.waveform ? 'ready' : bubble.waveformState
  return {
    ...bubble,
    archiveState: mergedArchiveState(bubble.archiveState, newer.archiveState),
    mediaId: newer.mediaId || bubble.mediaId,
    durationMs: newer.durationMs > 0 ? newer.durationMs : bubble.durationMs,
    transcript: newer.transcript || bubble.transcript,
    waveform,
    waveformState: waveform ? knownState : (newer.waveformState ?? bubble.waveformState),
  }
}

/**
 * 'ready' wins from either side. 'failed' holds against a newer 'pending' but gives way to
 * 'ready', and a missing newer state keeps the known one.
 */
function mergedArchiveState(known?: ArchiveState, newer?: ArchiveState): ArchiveState | undefined {
  if (known === 'ready' || newer === 'ready') return 'ready'
  return known === 'failed' ? 'failed' : (newer ?? known)
}

/** The bubble of a recording that the history doesn't show yet. */
export function voiceBubbleFromPendingVoice(entry: VoiceOutboxEntry): VoiceBubble {
  const { stage, deliveryProgress, failureCode, replyPresentation } = entry
  // An entry that doesn't say counts as dispatched; only an explicit false doesn't.
  const wasDispatched = entry.dispatchAttempted !== false
  const isDelivering = stage === 'delivering'
  const isAwaitingHistory = stage === 'awaiting-history'
  const isWorkedOn = deliveryProgress === 'processing' || deliveryProgress === 'agent-processing'
  // While delivering, both flags can be set. Dispatched with progress 'processing' gives
  // agentProcessing alone; dispatched without progress gives both; not dispatched gives
  // recoveryPending alone. A failed stage is never recoveryPending, even when its progress is
  // 'unknown'.
  return normalizeVoiceBubble({
    voiceMessageId: entry.voiceMessageId,
    durationMs: entry.durationMs,
    state: PENDING_STATES[stage] ?? 'uploading',
    mediaId: entry.mediaId,
    archiveState: archiveStateOfPending(entry),
    waveform: entry.waveform,
    waveformState: entry.waveformState,
    transcript: entry.transcript,
    failureMessage: entry.failureReason,
    failureCode,
    failureStage: entry.failureStage,
    canRetry: entry.retryAllowed,
    canDiscard: entry.discardAllowed,
    agentProcessing:
      (isDelivering && wasDispatched && failureCode !== 'creation_input_scope_changed') ||
      (isAwaitingHistory && replyPresentation !== undefined),
    replyReadFailed: isAwaitingHistory && replyPresentation === 'failed',
    recoveryPending:
      stage !== 'failed' && (deliveryProgress === 'unknown' || (isDelivering && !(wasDispatched && isWorkedOn))),
  })
}

/**
 * Stages that are not listed are shown as 'uploading' by the caller's fallback.
 */
const PENDING_STATES: Partial<Record<VoiceOutboxEntry['stage'], VoiceBubble['state']>> = {
  'awaiting-history': 'ready',
  delivering: 'sending',
  failed: 'failed',
}

/**
 * In other delivery modes the bubble gets no archive state at all. Otherwise a stated one wins,
 * and a mediaId is taken as proof that the recording is stored.
 */
function archiveStateOfPending(entry: VoiceOutboxEntry & { archiveState?: ArchiveState }): ArchiveState | undefined {
  if (entry.deliveryMode !== 'stream-first') return undefined
  return entry.archiveState ?? (entry.mediaId ? 'ready' : 'pending')
}

/** "0:07", or what is left of it while it plays. */
export function voiceBubbleDurationLabel({ durationMs, playback, progress = 0 }: VoiceBubble): string {
  if (playback !== 'playing') return formatDurationMmSs(durationMs)
  // Progress is clamped, so a value outside 0 to 1 can't give a negative or too long rest.
  // Rounding up keeps the last second visible: 7000 ms at 0.5 leaves 3500, which is shown as 4000.
  const leftMs = durationMs * (1 - Math.min(1, Math.max(0, progress)))
  return formatDurationMmSs(Math.ceil(leftMs / 1000) * 1000)
}
