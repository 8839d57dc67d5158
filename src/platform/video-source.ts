import type Hls from 'hls.js'
import { settleWithin } from '@/lib/settle-within'
import { fetchCode } from './late-code'

export interface VideoFailure {
  readonly code?: number
  readonly message?: string
  /** The HTTP status that the address was answered with, when somebody knows. */
  readonly status?: number
}

interface StreamPlayer {
  stop(): void
  failure?: VideoFailure
}

export interface SourceOptions {
  /** Where the first picture is taken from; by default where the source begins. */
  startAtSeconds?: number
  /** A stream that is still being made. Browsers begin it anywhere and can't seek in it: a library does, where it can run. */
  isGrowing?: boolean
}

const HLS_TYPE = 'application/vnd.apple.mpegurl'
const CAUSE_TIMEOUT_MS = 4000
/** A growing stream without a known start is seen so near to its end. A player that falls further behind is led back. */
const NEWEST_SECONDS = 3
const LATEST_SECONDS = 6
const NETWORK_FAILURE = 2

/** Videos whose stream a library plays, because their browser can't. */
const streamPlayers = new WeakMap<HTMLVideoElement, StreamPlayer>()

export function setVideoSource(video: HTMLVideoElement, url: string, options: SourceOptions = {}): void {
  stopStreamPlayer(video)
  const isStream = /\.m3u8(?:[?#]|$)/i.test(url)
  const needsLibrary = !video.canPlayType(HLS_TYPE) || (options.isGrowing && canFeedVideo())
  if (isStream && needsLibrary) return playStream(video, url, options)
  video.src = url
  video.load()
  // Before anything is loaded this says where to begin.
  if (options.startAtSeconds) video.currentTime = options.startAtSeconds
}

const canFeedVideo = (): boolean => 'MediaSource' in globalThis || 'ManagedMediaSource' in globalThis

/** Frees what the browser holds for the video; taking it out of the page alone doesn't. */
export function clearVideoSource(video: HTMLVideoElement): void {
  stopStreamPlayer(video)
  video.removeAttribute('src')
  video.load()
}

export const hasVideoSource = (video: HTMLVideoElement): boolean =>
  video.hasAttribute('src') || streamPlayers.has(video)

export function videoFailureOf(video: HTMLVideoElement): VideoFailure | null {
  return streamPlayers.get(video)?.failure ?? video.error
}

/** Browsers hide a refused address and a lost network behind one code. Asks the address once what it was. */
export async function findFailureCause(url: string, failure: VideoFailure): Promise<VideoFailure> {
  if (failure.status !== undefined) return failure
  try {
    const answer = fetch(url, { headers: { Range: 'bytes=0-0' }, cache: 'no-store' })
    const { status } = await settleWithin(answer, CAUSE_TIMEOUT_MS, () => new Error('timeout'))
    return status >= 400 ? { ...failure, status } : failure
  } catch {
    return { code: NETWORK_FAILURE }
  }
}

function stopStreamPlayer(video: HTMLVideoElement): void {
  streamPlayers.get(video)?.stop()
  streamPlayers.delete(video)
}

function playStream(video: HTMLVideoElement, url: string, { startAtSeconds, isGrowing }: SourceOptions): void {
  let library: Hls | undefined
  let isStopped = false
  const events = new AbortController()
  const player: StreamPlayer = {
    stop() {
      isStopped = true
      events.abort()
      library?.destroy()
    },
  }
  const fail = (failure: VideoFailure): void => {
    if (isStopped) return
    player.failure = failure
    video.dispatchEvent(new Event('error'))
  }
  streamPlayers.set(video, player)
  fetchCode(() => import('hls.js/light')).then(
    ({ default: HlsPlayer }) => {
      if (isStopped) return
      const stream = new HlsPlayer({ startPosition: startAtSeconds ?? -1 })
      library = stream
      if (isGrowing && startAtSeconds === undefined) stayNearEnd(stream, video, events.signal)
      stream.on(HlsPlayer.Events.ERROR, (_type, { fatal, response, error }) => {
        if (fatal) fail({ code: NETWORK_FAILURE, status: response?.code || undefined, message: error.message })
      })
      stream.loadSource(url)
      stream.attachMedia(video)
    },
    () => fail({ code: NETWORK_FAILURE }),
  )
}

/** Not while the viewer has paused: the picture stays that they look at. */
function stayNearEnd({ config }: Hls, video: HTMLVideoElement, signal: AbortSignal): void {
  const follow = (): void => void (config.liveMaxLatencyDuration = video.paused ? Infinity : LATEST_SECONDS)
  config.liveSyncDuration = NEWEST_SECONDS
  for (const type of ['play', 'pause']) video.addEventListener(type, follow, { signal })
  follow()
}
