import type { PlayerAdapter, PlayerBinding, SurfaceEvent, SurfaceReport } from '@/components/consume/player-types'
import { createListeners } from '@/lib/listeners'

const STEP_MS = 250
const LOADED_AHEAD_SECONDS = 3
const PATIENCE_MS = 8000

/** What an address gives: more of the video, nothing for now, or a refusal such as "http_403". */
export type VideoSupply = (sourceUrl: string) => 'more' | 'nothing' | `http_${number}`

/**
 * A video without a picture, for players under test. It loads, plays and ends as the (fake) time passes, and reports what
 * a video element would.
 */
export function createScriptedVideo(supply: VideoSupply = () => 'more', lengthSeconds = 60) {
  const listeners = createListeners<[event: SurfaceEvent]>()
  const starts: number[] = []
  let binding: PlayerBinding | undefined
  let phase: 'loading' | 'loaded' | 'failed' = 'loading'
  let seconds = 0
  let loadedUntil = 0
  let waitedMs = 0
  let isPlaying = false
  let told = { isPlaying: false, isWaiting: false, isSought: true }
  let timer: ReturnType<typeof setInterval> | undefined

  function report(event: SurfaceReport): void {
    if (!binding) return
    const { mediaId, generation } = binding
    listeners.tell({ ...event, mediaId, generation })
  }

  const reportProgress = (): void =>
    report({
      type: 'progress',
      positionSeconds: seconds,
      durationSeconds: lengthSeconds,
      bufferedUntilSeconds: seconds,
    })

  function fail(code: string): void {
    phase = 'failed'
    report({ type: 'failed', code })
  }

  function load(): void {
    phase = 'loaded'
    reportProgress()
    report({ type: 'ready' })
  }

  /** False while there is nothing to play. When that has lasted too long, the video has failed. */
  function hasSupply(sourceUrl: string): boolean {
    const given = supply(sourceUrl)
    if (given === 'more') loadedUntil = Math.min(lengthSeconds, Math.max(loadedUntil, seconds) + LOADED_AHEAD_SECONDS)
    if (given === 'more' || loadedUntil > seconds) {
      if (told.isWaiting) report({ type: isPlaying ? 'playing' : 'paused' })
      told.isWaiting = false
      waitedMs = 0
      return true
    }
    if (isPlaying && !told.isWaiting) report({ type: 'buffering' })
    told.isWaiting ||= isPlaying
    waitedMs += STEP_MS
    if (given !== 'nothing') fail(given)
    else if (waitedMs >= PATIENCE_MS) fail('video_error_2')
    return false
  }

  function step(): void {
    if (phase === 'loaded') tellWhetherItPlays()
    if (phase === 'failed' || !binding || !hasSupply(binding.sourceUrl)) return
    if (phase === 'loading') {
      load()
      tellWhetherItPlays()
    }
    if (!told.isSought) tellWhereItIs()
    if (isPlaying) play()
  }

  function tellWhereItIs(): void {
    told.isSought = true
    report({ type: 'seeked', positionSeconds: seconds })
    if (seconds > 0) report({ type: 'first-frame', positionSeconds: seconds })
  }

  function tellWhetherItPlays(): void {
    if (isPlaying === told.isPlaying) return
    report({ type: isPlaying ? 'playing' : 'paused' })
    Object.assign(told, { isPlaying, isWaiting: false })
  }

  function play(): void {
    seconds = Math.min(lengthSeconds, seconds + STEP_MS / 1000)
    report({ type: 'first-frame', positionSeconds: seconds })
    reportProgress()
    if (seconds < lengthSeconds) return
    isPlaying = false
    told.isPlaying = false
    report({ type: 'ended' })
  }

  function clear(next?: PlayerBinding): void {
    clearInterval(timer)
    timer = next && setInterval(step, STEP_MS)
    binding = next
    phase = 'loading'
    seconds = 0
    loadedUntil = 0
    waitedMs = 0
    isPlaying = false
    told = { isPlaying: false, isWaiting: false, isSought: true }
  }

  function start(): void {
    if (seconds >= lengthSeconds) seconds = 0
    isPlaying = true
    starts.push(seconds)
  }

  const adapter: PlayerAdapter = {
    bind: clear,
    unbind: clear,
    dispose: clear,
    play: start,
    pause: () => void (isPlaying = false),
    seek(positionSeconds, playFromThere = false) {
      seconds = positionSeconds
      loadedUntil = positionSeconds
      told.isSought = false
      if (playFromThere) start()
    },
    subscribe: listeners.add,
  }

  return {
    adapter,
    /** The seconds from which it was told to play. */
    starts,
    /** Such as "http_403". */
    fail,
    /** Whether it plays, or would if it had more of the video. */
    isPlaying: () => isPlaying && phase === 'loaded',
    isWaiting: () => waitedMs > 0,
    seconds: () => seconds,
    source: () => binding,
    /** Such as "rain-1 at 20, playing". */
    shown(): string {
      if (!binding) return 'nothing'
      return `${addressOf(binding)} at ${Math.floor(seconds)}, ${isPlaying && phase === 'loaded' ? 'playing' : 'still'}`
    },
  }
}

/** The file's name without its type. */
const addressOf = (binding: PlayerBinding | undefined): string =>
  binding?.sourceUrl.replace(/^.*\//, '').replace(/\.\w+$/, '') ?? ''
