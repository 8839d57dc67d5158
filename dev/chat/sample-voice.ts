/*
 * Imitates recording and playing voice messages, and builds sample voice rows. Each of the two
 * creators returns a reactive view along with the operations that change it, so a component only
 * has to read the one and call the other. The recorder moves on by a timer, while playback just
 * switches between fixed states. What has no effect here is passed to the `note` callback.
 */
import { reactive, shallowReactive } from 'vue'
import type { ChatDisplayMessage } from '@/features/create/chat/messages/display-message'
import type { VoiceBubble } from '@/features/create/chat/messages/voice-bubble'
import { voiceRow } from '@/features/create/chat/messages/voice-rows'
import type {
  RecordingOperations,
  RecordingView,
  VoiceRowOperations,
  VoicesView,
} from '@/features/create/tab/screen/screen-types'

/**
 * Takes `readonly` off the fields, because the operations here write to a view that its readers
 * may not change.
 */
type Changeable<View> = { -readonly [Name in keyof View]: View[Name] }

const LIMIT_SECONDS = 180
const silence = (): number[] => Array.from({ length: 40 }, () => 0)
/** Three syllables a second, and a breath between two sentences. */
const levelAt = (ms: number): number => Math.abs(Math.sin(ms / 160)) * Math.max(0.08, Math.sin(ms / 1900)) ** 0.5

/** A microphone that hears somebody murmur. */
export function createSampleRecording(inputMode: RecordingView['inputMode'], note: (name: string) => () => void) {
  const view: Changeable<RecordingView> = shallowReactive({
    inputMode,
    isRecording: false,
    elapsedSeconds: 0,
    waveform: silence(),
    limitReached: false,
    countdownSeconds: 0,
    countdownVisible: false,
  })
  let timer: ReturnType<typeof setInterval> | undefined

  // The elapsed seconds stay as they are, and `voiceStart` counts on from them.
  function end(): void {
    clearInterval(timer)
    Object.assign(view, { isRecording: false, waveform: silence(), countdownVisible: false })
  }

  const operations: RecordingOperations = {
    toggleInputMode: () => void (view.inputMode = view.inputMode === 'voice' ? 'text' : 'voice'),
    voiceStart() {
      // The start is moved back by what was already recorded: after 12 seconds the next tick goes
      // on from 12, not from 0.
      const startedAt = Date.now() - view.elapsedSeconds * 1000
      view.isRecording = true
      timer = setInterval(() => {
        const spokenMs = Date.now() - startedAt
        // At 170 seconds the countdown shows 10. At 180 it is 0, so it is hidden and the limit
        // counts as reached. The timer itself runs on until `voiceEnd` or `voiceCancel` clears it.
        view.elapsedSeconds = Math.min(LIMIT_SECONDS, Math.floor(spokenMs / 1000))
        view.countdownSeconds = LIMIT_SECONDS - view.elapsedSeconds
        view.countdownVisible = view.countdownSeconds <= 10 && view.countdownSeconds > 0
        view.limitReached = view.countdownSeconds === 0
        // The oldest level drops out as a new one comes in, so there are always 40, about 3.2
        // seconds of sound. It has to be a new array, since a shallow view doesn't notice changes
        // inside the old one.
        view.waveform = [...view.waveform.slice(1), levelAt(spokenMs)]
      }, 80)
    },
    voiceEnd: () => (end(), note('voiceEnd')()),
    voiceCancel: () => (end(), note('voiceCancel')()),
  }
  return { view, operations }
}

/** Voice messages that play without a sound. */
export function createSampleVoices(note: (name: string) => (value?: unknown) => void) {
  // This view is deeply reactive, unlike the recorder's, because the set of transcripts is changed
  // in place.
  const view = reactive({
    playback: { voiceMessageId: null as string | null, state: 'idle' as VoicesView['playback']['state'], progress: 0 },
    expandedTranscripts: new Set<string>(),
  })
  const operations: VoiceRowOperations = {
    toggleVoicePlay(id) {
      // Only the message that is playing can be paused. Pressing another one takes the playback
      // over at once.
      const isSame = view.playback.voiceMessageId === id
      const state = isSame && view.playback.state === 'playing' ? 'paused' : 'playing'
      view.playback = { voiceMessageId: id, state, progress: 0.4 }
    },
    toggleVoiceTranscript(id) {
      // `delete` returns false if the id wasn't there, and only then is it added.
      if (!view.expandedTranscripts.delete(id)) view.expandedTranscripts.add(id)
    },
    retryVoice: note('retryVoice'),
    recoverVoice: note('recoverVoice'),
    discardVoice: note('discardVoice'),
  }
  return { view, operations }
}

const waveform = { version: 1, values: Array.from({ length: 40 }, (_, index) => levelAt(index * 230)) }
const words = '外婆在巷口等我，雪落在她那把红伞上，一动也不动。'

/**
 * The overrides come last, so an explicit `waveform: undefined` removes the default one.
 */
const told = (id: string, more: Partial<VoiceBubble>): ChatDisplayMessage =>
  voiceRow(
    { voiceMessageId: id, state: 'ready', durationMs: 24_000, waveform, transcript: words, ...more },
    { timestamp: Date.now() },
  )

/** Voice messages in every state that somebody can find them in. */
export const SPOKEN_ROWS: readonly ChatDisplayMessage[] = [
  told('short', { durationMs: 1400 }),
  told('usual', {}),
  told('longest', { durationMs: 180_000 }),
  told('without-wave', { waveform: undefined, transcript: '' }),
  told('heard', { state: 'sending', transcript: '' }),
  told('sent', { state: 'sending' }),
  told('unknown', { state: 'sending', recoveryPending: true }),
  told('unsent', { state: 'failed', failureCode: 'creation_voice_not_sent' }),
  told('silent', { state: 'failed', failureCode: 'creation_voice_transcript_missing', transcript: '' }),
  told('over', { state: 'failed', failureCode: 'creation_voice_retry_pending' }),
]
