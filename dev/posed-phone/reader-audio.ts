import { createElementAudio } from '@/platform/element-audio'
import type { ReaderAudioEvent, ReaderAudioListener, ReaderAudioModule } from '@/platform/shell'
import type { Pose } from './pose'

/** What a test does to the story that is being read aloud. */
export interface PosedReaderAudio {
  /** As another app does, a call, or a broken file. */
  disturb(by: 'system' | 'call' | 'fault'): void
  skipTo(timeMs: number): void
  /** Where the sound is, or nothing while there is none. */
  timeMs(): number | undefined
}

const EVENTS: Record<'call' | 'fault', ReaderAudioEvent> = { call: 'interrupted', fault: 'error' }

/** Plays with a sound that can be heard. */
export function poseReaderAudio(pose: Pose): { module: ReaderAudioModule; controls: PosedReaderAudio } {
  const element = new Audio()
  const player = createElementAudio(element)
  const timeMs = (): number => Math.round(element.currentTime * 1000)
  let hear: ReaderAudioListener | undefined
  let playing = ''

  return {
    module: {
      ...player,
      prepareReaderAudio(id, path, startMs, listener) {
        hear = listener
        playing = id
        player.prepareReaderAudio(id, path, startMs, (event, atMs) => {
          if (event !== 'ready' || pose.readerAudio !== 'never-ready') hear?.(event, atMs)
        })
      },
      playReaderAudio(id) {
        if (pose.readerAudio !== 'never-plays') player.playReaderAudio(id)
      },
      closeReaderAudio(id) {
        if (id === playing) hear = undefined
        player.closeReaderAudio(id)
      },
    },
    controls: {
      disturb(by) {
        const listener = hear
        // The player itself takes a pause that it wasn't asked for as the system's.
        if (by !== 'system') hear = undefined
        element.pause()
        if (by !== 'system') listener?.(EVENTS[by], timeMs())
      },
      skipTo: (toMs) => void (element.currentTime = toMs / 1000),
      timeMs: () => (element.paused ? undefined : timeMs()),
    },
  }
}
