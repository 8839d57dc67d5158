import { pathOfFile } from '../choose-file'
import { shellModule } from '../shell'
import { hasNativeAudioRecorder } from './native-audio-recorder'
import { removeRecordedFile, startPhoneTake } from './phone-take'
import { webMicrophone, type WebMicrophone } from './web-microphone'

export interface VoiceFile {
  filePath: string
  /** Browsers have it, phones don't. */
  file?: File
}

/** One recording, by the phone's recorder or a browser's. */
export interface VoiceTake {
  /** There once it was stopped. Fails when nothing was recorded, or the recorder breaks. Give it back with `removeVoiceFile`. */
  readonly file: Promise<VoiceFile>
  stop(): void
  /** Gives it up. */
  cancel(): void
}

export interface TakeRecorder {
  /** The browser asks whether it may listen, and so does nobody else. */
  readonly asksItself: boolean
  /** Fails when it can't begin. */
  open(): Promise<VoiceTake>
}

const PHONE_SETTINGS = {
  format: 'aac',
  sampleRate: 16_000,
  numberOfChannels: 1,
  encodeBitRate: 48_000,
  duration: 600_000,
}
const WEB_FORMATS = ['audio/mp4', 'audio/webm;codecs=opus', 'audio/ogg;codecs=opus']

/** Undefined where nothing can record. */
export function findTakeRecorder(): TakeRecorder | undefined {
  if (hasNativeAudioRecorder() || shellModule('recorderManager')) return { asksItself: false, open: openPhoneTake }
  const microphone = webMicrophone()
  return microphone && { asksItself: true, open: () => openWebTake(microphone) }
}

async function openPhoneTake(): Promise<VoiceTake> {
  const { file, stop, cancel } = await startPhoneTake(PHONE_SETTINGS)
  const taken = file.then(({ tempFilePath }) => {
    if (!tempFilePath) throw new Error('nothing_recorded')
    return { filePath: tempFilePath }
  })
  return { file: heard(taken), stop, cancel }
}

async function openWebTake(microphone: WebMicrophone): Promise<VoiceTake> {
  const { audio, stop, close } = await microphone.open(WEB_FORMATS)
  let isCancelled = false
  const taken = audio.then((recorded) => {
    if (!recorded || isCancelled) throw new Error('nothing_recorded')
    const ending = ['mp4', 'ogg'].find((format) => recorded.type.includes(format)) ?? 'webm'
    const name = `self-voice.${ending === 'mp4' ? 'm4a' : ending}`
    const file = new File([recorded], name, { type: recorded.type })
    return { filePath: pathOfFile(file), file }
  })
  const cancel = (): void => {
    isCancelled = true
    close()
  }
  return { file: heard(taken), stop, cancel }
}

/** A take that was given up may fail without a listener. */
function heard(file: Promise<VoiceFile>): Promise<VoiceFile> {
  file.catch(() => undefined)
  return file
}

/** Also for a file that was picked in a browser. Files that a phone's picker has handed over stay where they are. */
export function removeVoiceFile(path: string): void {
  if (path.startsWith('blob:')) URL.revokeObjectURL(path.replace(/#.*/, ''))
  else removeRecordedFile(path)
}
