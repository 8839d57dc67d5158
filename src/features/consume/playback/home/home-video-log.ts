/*
 * Writes records about the feed's video to the diagnostics, all under the scope 'home' and one
 * source name. The closure keeps a count of activations, the active index, the start of the
 * current measurement, and what was last seen or written. `activate` raises the count and starts
 * the clock, so it has to come before the frames it is to measure; most later records carry the
 * count, which ties them to their activation. `takeSnapshot` may be called as often as the state
 * changes: it compares with what it remembers and writes only what is new.
 */
import type { PlayerSnapshot } from '@/components/consume/player-types'
import type { FirstVisibleFrameReport } from '@/components/consume/video-surface'
import { monotonicNowMs } from '@/platform/clock'
import { writeVideoDiagnostic, type VideoDiagnostic } from '@/platform/video-diagnostics'
import { buildFirstFrameBreakdown, reportTimes } from '../first-frame-breakdown'
import type { HomePlaybackSnapshot } from './home-playback-types'

const SOURCE = 'features/consume/use-home-playback'

type TelemetryKind = 'swiped-away' | 'start' | 'stall' | 'ended' | 'first-frame'

/** Writes down what happens to the feed's video, and how long its first picture took. */
export function createHomeVideoLog() {
  let activationSequence = 0
  let activeIndex = 0
  // The monotonic clock measures spans, the wall clock places them in time. Both stay 0 until the
  // first `activate` or `restart`.
  let start = { startedAtMs: 0, startedAtUnixMs: 0 }
  let lastSignature = ''
  let lastState: PlayerSnapshot['state'] | undefined
  let lastFirstFrameGeneration = 0

  /** The type comes first, then the time. */
  const write = ({ type, ...fields }: VideoDiagnostic): void =>
    writeVideoDiagnostic('home', SOURCE, { type, atUnixMs: Date.now(), ...fields })

  // Moves the start of the measurement but leaves `activationSequence` alone: a first frame after
  // this is timed from here and still belongs to the same activation.
  function restart(): void {
    start = { startedAtMs: monotonicNowMs(), startedAtUnixMs: Date.now() }
  }

  function writeTelemetry(kind: TelemetryKind, { mediaId, generation, positionSeconds }: PlayerSnapshot): void {
    if (!mediaId) return
    const event = { type: 'preview-telemetry', kind, mediaId, generation, positionSeconds, at: Date.now() }
    writeVideoDiagnostic('home', SOURCE, event)
  }

  function takeSnapshot(snapshot: HomePlaybackSnapshot, surfaceBound: boolean): void {
    const { player } = snapshot
    if (player.state !== lastState && player.state === 'buffering') writeTelemetry('stall', player)
    if (player.state !== lastState && player.state === 'ended') writeTelemetry('ended', player)
    // Compared above before it is replaced here, so buffering counts as a stall on entry only:
    // playing, buffering, buffering gives one. A player without media leaves the remembered state
    // as it was.
    if (player.mediaId) lastState = player.state
    const { mediaId, generation, firstFrameObserved } = player
    const facts = { activeIndex: snapshot.activeIndex, mediaId, generation, runtimeState: player.state }
    // Failure code and preload metrics are written along but are not part of the signature, so a
    // change in them alone writes no record. The position is in neither.
    const signature = JSON.stringify([facts, firstFrameObserved, surfaceBound])
    if (signature !== lastSignature) {
      lastSignature = signature
      const adjacentPreload = snapshot.resourceWindow.metrics
      const more = { failureCode: player.failureCode, firstFrameObserved, surfaceBound, adjacentPreload }
      write({ type: 'snapshot', activationSequence, ...facts, ...more })
    }
    // Stands outside the signature check and has its own guard: generations 3, 3, 4 write two
    // first frames, and a lower generation that reports late writes none.
    if (firstFrameObserved && mediaId && generation > lastFirstFrameGeneration) writeFirstFrame(player, surfaceBound)
  }

  function writeFirstFrame(player: PlayerSnapshot, surfaceBound: boolean): void {
    const { mediaId, generation } = player
    lastFirstFrameGeneration = generation
    writeTelemetry('first-frame', player)
    // With a start at 1000 and a clock at 1420.4 this gives 420. A start later than now gives 0,
    // not a negative time.
    const ttffMs = Math.max(0, Math.round(monotonicNowMs() - start.startedAtMs))
    write({ type: 'first-frame', activationSequence, activeIndex, mediaId, generation, ttffMs, surfaceBound })
  }

  function writeBreakdown(report: FirstVisibleFrameReport, quality: string | null): void {
    // A picture of the video before this one.
    if (report.boundAtMs < start.startedAtMs) return
    const breakdown = buildFirstFrameBreakdown(report, start, quality)
    write({ type: 'ttff-breakdown', activationSequence, activeIndex, ...breakdown, ...reportTimes(report) })
  }

  return {
    activate(index: number): void {
      activationSequence += 1
      activeIndex = index
      restart()
      write({ type: 'activate', activationSequence, activeIndex })
    },
    restart,
    writeItems: (count: number) => write({ type: 'set-items', count }),
    writePhase: (type: 'hide' | 'show' | 'dispose') => write({ type, activationSequence }),
    writeToggle: ({ mediaId, generation, state }: PlayerSnapshot) =>
      write({ type: 'toggle-playback', activationSequence, mediaId, generation, runtimeState: state }),
    writeSeek({ mediaId, generation }: PlayerSnapshot, targetSeconds: number | undefined): void {
      // A missing target is written as null, so it differs from a seek to the start; a target of
      // -3 becomes 0.
      const positionSeconds = targetSeconds === undefined ? null : Math.max(0, targetSeconds)
      write({ type: 'seek', activationSequence, mediaId, generation, positionSeconds })
    },
    writeTelemetry,
    takeSnapshot,
    writeBreakdown,
  }
}
