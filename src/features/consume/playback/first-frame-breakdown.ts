/*
 * Splits the wait for a first picture into rounded spans, from the start of an activation and the
 * times in the surface's report. Spans that cross from the logic clock to the render clock need a
 * shared time origin, while wall-clock spans do without it. A second function copies the raw times
 * for use beside the spans.
 */
import type { FirstVisibleFrameReport } from '@/components/consume/video-surface'

export interface ActivationStart {
  /** On the monotonic clock. */
  readonly startedAtMs: number
  readonly startedAtUnixMs: number
}

/** Where the time went between a swipe and the first picture. */
export function buildFirstFrameBreakdown(
  report: FirstVisibleFrameReport,
  { startedAtMs, startedAtUnixMs }: ActivationStart,
  quality: string | null,
) {
  const clockShared = report.logicTimeOriginMs === report.renderTimeOriginMs
  const activateToBindMs = strictSpan(startedAtMs, report.boundAtMs)
  // Subtracting times with different origins would give a meaningless number, so the hop becomes
  // null and takes the total with it. Start 1000, bind 1020, arrival 1030.4 and picture 1130.4 add
  // up to 20 + 10 + 100 = 130.
  const bridgeHopMs = clockShared ? span(report.boundAtMs, report.surfaceReceivedAtMs) : null
  const viewModuleMs = span(report.surfaceReceivedAtMs, report.firstVisibleAtMs)
  return Object.freeze({
    mediaId: report.mediaId,
    generation: report.generation,
    clockShared,
    activateToBindMs,
    bridgeHopMs,
    wallBridgeHopMs: strictSpan(report.boundAtUnixMs, report.surfaceReceivedAtUnixMs),
    viewModuleMs,
    metadataWaitMs: strictSpan(report.surfaceReceivedAtMs, report.metadataAtMs),
    postMetadataMs: strictSpan(report.metadataAtMs, report.firstVisibleAtMs),
    mediaPipelineMs: strictSpan(report.srcSetAtMs, report.firstVisibleAtMs),
    totalMs: activateToBindMs === null || bridgeHopMs === null ? null : activateToBindMs + bridgeHopMs + viewModuleMs,
    wallTotalMs: strictSpan(startedAtUnixMs, report.firstVisibleAtUnixMs),
    quality,
  })
}

/**
 * A reversed pair gives 0 instead of a negative span, and so does a time that isn't finite.
 */
const span = (startMs: number, endMs: number): number =>
  Number.isFinite(startMs) && Number.isFinite(endMs) ? Math.max(0, Math.round(endMs - startMs)) : 0

/** 0 stands for a time that nobody took. */
const strictSpan = (startMs: number, endMs: number): number | null =>
  startMs > 0 && endMs > 0 && Number.isFinite(startMs + endMs) ? span(startMs, endMs) : null

const REPORT_TIMES = [
  'surfaceId',
  'boundAtUnixMs',
  'logicTimeOriginMs',
  'renderTimeOriginMs',
  'surfaceReceivedAtMs',
  'surfaceReceivedAtUnixMs',
  'srcSetAtMs',
  'metadataAtMs',
  'playingAtMs',
  'firstVisibleAtMs',
  'firstVisibleAtUnixMs',
  'revealConfirmedAtMs',
] as const satisfies readonly (keyof FirstVisibleFrameReport)[]

const FRAME_FACTS = ['frameSignal', 'frameCallbackSupported', 'framePresentationAtMs', 'frameDecodeMs'] as const

/** The times that a line about a first frame repeats as they were taken. */
export function reportTimes(report: FirstVisibleFrameReport, hasFrameFacts = false): Partial<FirstVisibleFrameReport> {
  // A field that the report lacks still becomes a key, with undefined as its value.
  const fields = hasFrameFacts ? [...REPORT_TIMES, ...FRAME_FACTS] : REPORT_TIMES
  return Object.fromEntries(fields.map((field) => [field, report[field]]))
}
