/*
 * Turns playback events into diagnostic lines, filled in from the state that readState returns at
 * the moment of writing. The closure remembers what spans several calls: the current activation,
 * the tap that led to it, the running stall and the last generation whose first picture was
 * logged. startActivation has to come before writeBreakdown, and startStall before endStall, or
 * nothing is written.
 */
import type { PlayerSnapshot } from '@/components/consume/player-types'
import type { FirstVisibleFrameReport } from '@/components/consume/video-surface'
import { monotonicNowMs } from '@/platform/clock'
import { writeVideoDiagnostic, type VideoDiagnostic } from '@/platform/video-diagnostics'
import type { PlaybackDescriptor, PlaybackSource } from '../../content/playback-descriptor'
import { buildFirstFrameBreakdown, reportTimes, type ActivationStart } from '../first-frame-breakdown'
import type { PlaybackEligibility } from '../playback-eligibility'
import type { ConnectionClass } from './episode-source'

const SOURCE = 'features/consume/use-episode-playback'

interface EpisodeVideoFacts {
  readonly player: PlayerSnapshot
  readonly descriptor: PlaybackDescriptor | null
  readonly source: PlaybackSource | null
  readonly surfaceId: string | null
  readonly eligibility: PlaybackEligibility
  readonly connection: ConnectionClass
}

export type EpisodeVideoLog = ReturnType<typeof createEpisodeVideoLog>

/** Writes down what happens to the episode's video: binds, pictures, stalls and steps in quality. */
export function createEpisodeVideoLog(readState: () => EpisodeVideoFacts) {
  let start: ActivationStart | undefined
  let homeEntryTapAtMs: number | undefined
  let stalledSinceMs: number | undefined
  // Set ahead of the event that ends the stall, and preferred over the reason given then.
  let stallEndReason: string | undefined
  let loggedGeneration = 0

  // The fields are spread last, so one named atUnixMs would replace the time taken here.
  const write = ({ type, ...fields }: VideoDiagnostic): void =>
    writeVideoDiagnostic('episode', SOURCE, { type, atUnixMs: Date.now(), ...fields })

  // The position is held at zero or above, but the buffer ahead is reckoned from the raw position
  // and can come out negative.
  function stallFields() {
    const { player, source, eligibility, connection } = readState()
    return {
      mediaId: player.mediaId,
      mediaGeneration: player.mediaGeneration,
      instanceGeneration: player.generation,
      selectedQuality: source?.quality ?? null,
      positionSeconds: toMilliseconds(Math.max(0, player.positionSeconds)),
      bufferAheadSeconds: toMilliseconds(player.bufferedUntilSeconds - player.positionSeconds),
      networkClass: eligibility.network,
      connection,
    }
  }

  // The reason set in advance is used up even when no stall is running, so it can't leak into a
  // later one. After setStallEndReason('quality-downgrade'), a call with another reason 1500 ms
  // into a stall still writes 'quality-downgrade' and 1500.
  function endStall(reason: string): void {
    const endedFor = stallEndReason ?? reason
    stallEndReason = undefined
    if (stalledSinceMs === undefined) return
    const stallDurationMs = monotonicNowMs() - stalledSinceMs
    stalledSinceMs = undefined
    // Without a media id the stall is closed silently; its start time is already cleared.
    if (readState().player.mediaId) write({ type: 'stall-end', stallDurationMs, reason: endedFor, ...stallFields() })
  }

  return {
    startActivation(tapAtUnixMs?: number): void {
      // Both clocks are needed: the monotonic time is compared with report.boundAtMs, and the tap
      // is given in Unix time.
      start = { startedAtMs: monotonicNowMs(), startedAtUnixMs: Date.now() }
      homeEntryTapAtMs = tapAtUnixMs
    },
    forgetActivation(): void {
      start = undefined
      homeEntryTapAtMs = undefined
    },
    writeBind({ mediaId, generation, purpose }: PlaybackDescriptor, { protocol, quality }: PlaybackSource): void {
      write({ type: 'bind', mediaId, generation, purpose, protocol, quality })
    },
    writeFirstFrame({ mediaId, generation, firstFrameObserved, state: runtimeState }: PlayerSnapshot): void {
      // Snapshots keep coming after the first picture, so each generation is logged once. After
      // generation 3, a late snapshot of generation 2 is skipped, too.
      if (!firstFrameObserved || generation <= loggedGeneration) return
      loggedGeneration = generation
      write({ type: 'first-frame', mediaId, generation, runtimeState })
    },
    writeQualityChange(
      descriptor: PlaybackDescriptor,
      [fromQuality, toQuality]: readonly [string, string],
      positionSeconds: number,
      reason: 'sustained-buffering' | 'network-change',
    ): void {
      const { mediaId, generation } = descriptor
      write({ type: 'quality-downgrade', mediaId, generation, fromQuality, toQuality, positionSeconds, reason })
    },
    startStall(): void {
      // A repeated start keeps the first time, so the duration covers the whole stall.
      if (stalledSinceMs !== undefined) return
      stalledSinceMs = monotonicNowMs()
      write({ type: 'stall-start', ...stallFields() })
    },
    endStall,
    /** What will have ended the stall that is going on. */
    setStallEndReason: (reason: string | undefined) => void (stallEndReason = reason),

    writeBreakdown(report: FirstVisibleFrameReport): void {
      const { descriptor, source, surfaceId } = readState()
      // Drops a report whose source was bound before this activation began, or that comes from a
      // surface other than the current one.
      if (!start || report.boundAtMs < start.startedAtMs || report.surfaceId !== surfaceId) return
      const hasVisibleTime = homeEntryTapAtMs !== undefined && report.firstVisibleAtUnixMs > 0
      const entry = hasVisibleTime
        ? { homeEntryTapAtMs, homeEntryFirstFrameMs: report.firstVisibleAtUnixMs - (homeEntryTapAtMs ?? 0) }
        : {}
      // The tap counts for one breakdown only. A later report in the same activation is still
      // written, but without the home entry fields.
      if (hasVisibleTime) homeEntryTapAtMs = undefined
      write({
        type: 'ttff-breakdown',
        ...entry,
        purpose: descriptor?.purpose ?? null,
        protocol: source?.protocol ?? null,
        ...buildFirstFrameBreakdown(report, start, source?.quality ?? null),
        ...reportTimes(report, true),
      })
    },
  }
}

/**
 * Rounds to three decimals: 1.23456 becomes 1.235.
 */
const toMilliseconds = (seconds: number): number => Math.round(seconds * 1000) / 1000
