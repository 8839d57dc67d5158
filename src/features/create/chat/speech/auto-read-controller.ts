import { computed, shallowRef } from 'vue'
import type { ReadAloudRef } from '../api/chat-records'
import type { AutoReadRequest } from '../conversation/conversation-types'
import type { ReadAloudTarget } from '../messages/display-message'
import { readAloudTargetKey } from '../messages/read-aloud-ref'
import { runDetached } from '../requests/detached'
import type { SpeechEvent } from '../stream/reply-stream-types'
import { createAnnouncedSpeech } from './announced-speech'
import type { ReadAloudCapability } from './read-aloud-api'
import type { ReadAloudPlayer } from './read-aloud-player'
import {
  readAtOnce,
  readInPieces,
  type RefreshAudioUrl,
  type ResolveAudio,
  type SpeechSource,
  type StreamAudio,
} from './speech-sources'

export const READ_ALOUD_FAILED_MESSAGE = '朗读未完成，请点喇叭重试'

export interface AutoReadPorts {
  playback: ReadAloudPlayer
  readPreference(): boolean
  writePreference(isWanted: boolean): void
  isPageActive(): boolean
  notifyError?(message: string): void
  /** Preferred to `resolveAudio`. Without either, the stream of a reply brings its sound. */
  streamAudio?: StreamAudio
  resolveAudio?: ResolveAudio
  refreshAudioUrl?: RefreshAudioUrl
  /** A message was read to its end. */
  onPlaybackEnded?(target: ReadAloudTarget): void
}

interface CurrentReading {
  target: ReadAloudTarget
  key: string
  /** "manual": somebody has asked for this very message. */
  mode: 'auto' | 'manual'
}

export type AutoReadController = ReturnType<typeof createAutoReadController>

/** For an interrupted reading: its caller must not go on to the next sound. */
const waitForEver = (): Promise<never> => new Promise(() => undefined)

/** Shared by all controllers: nobody reads what an earlier one was asked for. */
let lastGeneration = 0

/** Reads the interviewer's replies aloud, one at a time: by itself when a turn has ended, or when somebody asks for it. */
export function createAutoReadController(ports: AutoReadPorts) {
  const { playback, streamAudio, resolveAudio, refreshAudioUrl } = ports
  const capability = shallowRef<ReadAloudCapability>('unknown')
  const enabled = shallowRef(ports.readPreference())
  const phase = shallowRef<'idle' | 'waiting_audio' | 'playing'>('idle')
  const current = shallowRef<CurrentReading | null>(null)
  const announced = createAnnouncedSpeech()
  const ownSource = chooseSource()
  let generation = lastGeneration
  let ending = new AbortController()

  function chooseSource(): SpeechSource | undefined {
    if (streamAudio) return readInPieces(streamAudio, refreshAudioUrl)
    return resolveAudio && readAtOnce(resolveAudio)
  }

  function rest(): void {
    phase.value = 'idle'
    current.value = null
    announced.forget()
  }

  function interrupt(): void {
    lastGeneration += 1
    generation = lastGeneration
    rest()
    ending.abort()
    playback.stop()
  }

  function fail(): void {
    interrupt()
    if (ports.isPageActive()) ports.notifyError?.(READ_ALOUD_FAILED_MESSAGE)
  }

  async function read(target: ReadAloudTarget, mode: CurrentReading['mode'], source?: SpeechSource): Promise<void> {
    interrupt()
    if (!source) return fail()
    ending = new AbortController()
    const { signal } = ending
    current.value = { target, mode, key: readAloudTargetKey(target) }
    phase.value = 'waiting_audio'

    async function play(url: string) {
      if (signal.aborted) return waitForEver()
      const failure = await playback.play(url, () => void (phase.value = 'playing'))
      // A caller speaks now.
      if (failure === 'stopped') interrupt()
      if (signal.aborted) return waitForEver()
      phase.value = 'waiting_audio'
      return failure
    }
    const prepare = (url: string): void => void (signal.aborted || playback.prepare(url))

    try {
      await source({ target, requestId: createReadId(), signal, play, prepare })
    } catch {
      return signal.aborted ? undefined : fail()
    }
    if (signal.aborted) return
    rest()
    runDetached(() => ports.onPlaybackEnded?.(target))
  }

  /** Reads the reply to a request that was captured under this generation. */
  function expectRef(target: ReadAloudRef, ofGeneration = generation): void {
    const isWanted = capability.value === 'ready' && enabled.value && ports.isPageActive()
    if (!isWanted || ofGeneration !== generation || current.value?.mode === 'manual') return
    void read(target, 'auto', ownSource ?? announced.source(ofGeneration))
  }

  function setEnabled(isWanted: boolean): void {
    if (isWanted === enabled.value) return
    enabled.value = isWanted
    ports.writePreference(isWanted)
    if (!isWanted && current.value?.mode !== 'manual') interrupt()
  }

  return {
    capability,
    enabled,
    phase,
    /** Names what is being read. */
    activeKey: computed(() => current.value?.key ?? null),
    /** Grows with every interruption. */
    generation: () => generation,
    setCapability(value: ReadAloudCapability): void {
      capability.value = value
      if (value !== 'ready') interrupt()
    },
    setEnabled,
    toggleEnabled: (): void => setEnabled(!enabled.value),
    /** Reads a message, or stops when it is the one that is being read. */
    readMessage(target: ReadAloudTarget): void {
      if (!ports.isPageActive()) return
      if (current.value?.key === readAloudTargetKey(target)) interrupt()
      else void read(target, 'manual', ownSource)
    },
    /** Call it when a turn begins, and give the generation back with its reply. */
    captureRequest: (): AutoReadRequest => ({
      autoRead: capability.value === 'ready' && enabled.value && ports.isPageActive(),
      generation,
      deferAudio: ownSource !== undefined,
    }),
    expectRef,
    expectTurn: (seq: number, ofGeneration?: number): void => expectRef({ kind: 'turn', seq }, ofGeneration),
    onReady: announced.onReady,
    onError(event: SpeechEvent, ofGeneration: number): void {
      if (!announced.isExpected(event, ofGeneration)) return
      if (event.code === 'creation_tts_in_progress') interrupt()
      else fail()
    },
    interrupt,
  }
}

const createReadId = (): string => `read-${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 12)}`
