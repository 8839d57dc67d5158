import { createElementAudio } from './element-audio'
import { nativePathOf } from './local-file/local-file-paths'
import { nativeFileModule } from './native-files'
import { shellModule, type ReaderAudioModule } from './shell'

export type { ReaderAudioEvent, ReaderAudioListener } from './shell'

let element: ReturnType<typeof createElementAudio> | undefined
const elementAudio = () => (element ??= createElementAudio(new Audio()))
const phoneAudio = (): ReaderAudioModule | undefined => shellModule('lumoPremiereCeremonyNative')
const player = (): ReaderAudioModule => phoneAudio() ?? elementAudio()

/** Plays what is read aloud: on the phone's own player, or on an audio element where there is none. */
export const readerAudio: ReaderAudioModule = {
  prepareReaderAudio: (id, path, startMs, listener) =>
    player().prepareReaderAudio(id, localPathOf(path), startMs, listener),
  playReaderAudio: (id) => player().playReaderAudio(id),
  pauseReaderAudio: (id) => player().pauseReaderAudio(id),
  closeReaderAudio: (id) => player().closeReaderAudio(id),
}

/** Call it inside the tap that asks for a voice: some browsers refuse a sound that begins later. */
export function wakeReaderAudio(): void {
  if (!phoneAudio()) elementAudio().wake()
}

/** A file of this phone, as its players and pictures know it. */
export const localPathOf = (path: string): string =>
  /^(file:|blob:|\/)/.test(path) ? path : nativePathOf(path, nativeFileModule())
