import { pause } from '@/lib/pause'
import type { ReadAloudTarget } from '../messages/display-message'
import type { ReadAloudCallbacks, ReadAloudSegment } from './read-aloud-events'
import type { SpeechFailure } from './read-aloud-player'

/** A message that is being read aloud. */
export interface Reading {
  target: ReadAloudTarget
  requestId: string
  /** Aborted when the reading ends before its time. Nothing is heard of it afterwards. */
  signal: AbortSignal
  /** Settles when the sound has ended, with what went wrong. */
  play(url: string): Promise<SpeechFailure | undefined>
  /** Fetches what is going to be played next. */
  prepare(url: string): void
}

/** Reads a message to its end. Rejects when that isn't possible. */
export type SpeechSource = (reading: Reading) => Promise<void>

export type StreamAudio = (
  target: ReadAloudTarget,
  requestId: string,
  callbacks: ReadAloudCallbacks,
  signal: AbortSignal,
) => void
export type ResolveAudio = (target: ReadAloudTarget, requestId: string, signal: AbortSignal) => Promise<string>
/** Gives a fresh address for a piece of speech. */
export type RefreshAudioUrl = (mediaId: string, signal: AbortSignal) => Promise<string>

const RETRY_AFTER_MS = 500

/** Plays the pieces in their order, while later ones are still being made. */
export const readInPieces =
  (streamAudio: StreamAudio, refreshAudioUrl?: RefreshAudioUrl): SpeechSource =>
  (reading) => {
    const { signal, play } = reading
    const { segmentAt, whenFailed } = collectSegments(reading, streamAudio)

    async function prepare(index: number): Promise<void> {
      const segment = await segmentAt(index)
      if (segment) reading.prepare(segment.audioUrl)
    }

    async function playFrom(index: number): Promise<void> {
      const segment = await segmentAt(index)
      if (!segment) return
      const ended = play(segment.audioUrl)
      void prepare(index + 1)
      const failure = await ended
      if (failure) throwFailure(await play(await secondUrl(segment, failure)))
      return playFrom(index + 1)
    }

    async function secondUrl({ audioUrl, mediaId }: ReadAloudSegment, failure: SpeechFailure): Promise<string> {
      if (failure === 'download_expired') return refreshAudioUrl?.(mediaId, signal) ?? audioUrl
      if (failure !== 'download_failed' && failure !== 'download_timeout') throw new Error(failure)
      await pause(RETRY_AFTER_MS * (1 + Math.random()))
      return audioUrl
    }

    return Promise.race([playFrom(0), whenFailed])
  }

function collectSegments({ target, requestId, signal }: Reading, streamAudio: StreamAudio) {
  const segments: ReadAloudSegment[] = []
  const waiting: (() => void)[] = []
  let isComplete = false
  const tellWaiting = (): void => waiting.splice(0).forEach((tell) => tell())

  const whenFailed = new Promise<never>((_resolve, reject) => {
    const callbacks: ReadAloudCallbacks = {
      onSegment(segment) {
        segments.push(segment)
        tellWaiting()
      },
      onComplete() {
        isComplete = true
        tellWaiting()
      },
      onError: ({ code }) => reject(new Error(code)),
    }
    streamAudio(target, requestId, callbacks, signal)
  })

  /** Nothing once all have been told. */
  async function segmentAt(index: number): Promise<ReadAloudSegment | undefined> {
    if (segments[index] || isComplete) return segments[index]
    await new Promise<void>((resolve) => waiting.push(resolve))
    return segmentAt(index)
  }

  return { whenFailed, segmentAt }
}

/** Has the whole message spoken before it begins. */
export const readAtOnce =
  (resolveAudio: ResolveAudio): SpeechSource =>
  async ({ target, requestId, signal, play }) => {
    const playOnce = async (): Promise<SpeechFailure | undefined> => play(await resolveAudio(target, requestId, signal))
    const failure = await playOnce()
    throwFailure(failure === 'download_expired' ? await playOnce() : failure)
  }

export function throwFailure(failure: SpeechFailure | undefined): void {
  if (failure) throw new Error(failure)
}
