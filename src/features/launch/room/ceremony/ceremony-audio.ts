import { createListeners } from '@/lib/listeners'
import { createAudioPlayer, type AudioPlayer, type AudioPlayerEvent } from '@/platform/audio-player'

export type CeremonyOutput = 'opening' | 'credits' | 'curtain'

export interface CeremonyAudioSnapshot {
  readonly outputKind: CeremonyOutput | null
  /** "unavailable": there is no sound, or there is none any more. */
  readonly status: 'idle' | 'loading' | 'playing' | 'ended' | 'unavailable'
  readonly positionSeconds: number
  readonly durationSeconds: number
}

export const IDLE_CEREMONY_AUDIO: CeremonyAudioSnapshot = {
  outputKind: null,
  status: 'idle',
  positionSeconds: 0,
  durationSeconds: 0,
}

export interface CeremonyAudioRequest {
  premiereId: string
  outputKind: CeremonyOutput
  /** Asked for when it isn't given; null: there is none. */
  audioUrl?: string | null
  startAtSeconds?: number
}

export interface CeremonyAudioOptions {
  createContext?: typeof createAudioPlayer
  resolveAudioUrl?(request: CeremonyAudioRequest): Promise<string | null>
  startTimeoutMs?: number
}

/** Plays one track at a time, and tells how far it is. What is left of an earlier one is never heard. */
export function createCeremonyAudioPlayer(options: CeremonyAudioOptions = {}) {
  const { createContext = createAudioPlayer, resolveAudioUrl = async () => null, startTimeoutMs = 8000 } = options
  const listeners = createListeners()
  let snapshot = IDLE_CEREMONY_AUDIO
  let track: AudioPlayer | undefined
  let watchdog: ReturnType<typeof setTimeout> | undefined
  /** Each request begins a new run. */
  let run = {}

  function publish(changes: Partial<CeremonyAudioSnapshot>): void {
    snapshot = { ...snapshot, ...changes }
    listeners.tell()
  }

  function endTrack(): void {
    run = {}
    clearTimeout(watchdog)
    track?.destroy()
    track = undefined
  }

  function giveUp(): void {
    endTrack()
    publish({ status: 'unavailable' })
  }

  /** A track that tells nothing for so long has got stuck. */
  function watch(): void {
    clearTimeout(watchdog)
    watchdog = setTimeout(giveUp, startTimeoutMs)
  }

  async function play(request: CeremonyAudioRequest): Promise<void> {
    endTrack()
    const own = run
    const { premiereId, outputKind, startAtSeconds = 0 } = request
    publish({ outputKind, status: 'loading', positionSeconds: startAtSeconds, durationSeconds: 0 })
    const url = request.audioUrl === undefined ? await resolveAudioUrl(request).catch(() => null) : request.audioUrl
    if (own !== run) return
    if (!premiereId.trim() || !url?.trim()) return giveUp()
    track = createContext({ url, startSeconds: startAtSeconds, listener: (event) => own === run && hear(event) })
    if (!track) return giveUp()
    watch()
    track.play()
  }

  function hear(event: AudioPlayerEvent): void {
    if (!track) return
    const [positionSeconds, durationSeconds] = [track.positionSeconds(), track.durationSeconds()]
    if (event === 'playing' || event === 'progress') {
      watch()
      publish({ status: 'playing', positionSeconds, durationSeconds })
    }
    if (event === 'ended') {
      endTrack()
      publish({ status: 'ended', positionSeconds: durationSeconds, durationSeconds })
    }
    // A call that takes the sound away doesn't make the rest of it heard.
    if (event === 'failed' || event === 'stopped') giveUp()
  }

  function stop(): void {
    endTrack()
    if (snapshot !== IDLE_CEREMONY_AUDIO) publish(IDLE_CEREMONY_AUDIO)
  }

  return {
    getSnapshot: () => snapshot,
    subscribe: (listener: (snapshot: CeremonyAudioSnapshot) => void) => listeners.add(() => listener(snapshot)),
    play,
    stop,
    destroy(): void {
      listeners.clear()
      stop()
    },
  }
}

/** How much of a track has been heard. */
export const ceremonyAudioPercent = ({ positionSeconds, durationSeconds }: CeremonyAudioSnapshot): number =>
  durationSeconds > 0 ? Math.round(Math.min(1, Math.max(0, positionSeconds / durationSeconds)) * 100) : 0
