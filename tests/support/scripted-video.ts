import type { PlayerAdapter, PlayerBinding, SurfaceEvent, SurfaceReport } from '@/components/consume/player-types'
import { createListeners } from '@/lib/listeners'

const STEP_MS = 250

/**
 * A video without a picture, for players under test. It loads, plays and ends as the (fake) time passes, and reports what
 * a video element would.
 */
export function createScriptedVideo(lengthSeconds = 60) {
  const listeners = createListeners<[event: SurfaceEvent]>()
  const starts: number[] = []
  let binding: PlayerBinding | undefined
  let phase: 'loading' | 'loaded' | 'failed' = 'loading'
  let seconds = 0
  let isPlaying = false
  let told = { isPlaying: false, isSought: true }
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

  function step(): void {
    if (phase === 'loading') load()
    if (phase !== 'loaded') return
    if (!told.isSought) report({ type: 'seeked', positionSeconds: seconds })
    if (isPlaying !== told.isPlaying) report({ type: isPlaying ? 'playing' : 'paused' })
    told = { isPlaying, isSought: true }
    if (isPlaying) play()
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
    isPlaying = false
    told = { isPlaying: false, isSought: true }
  }

  function start(): void {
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
