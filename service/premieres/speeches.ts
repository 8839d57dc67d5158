import { CEREMONY_PHASE_DURATIONS_MS } from '@/features/launch/room/ceremony/ceremony-phases'
import { createWav } from '../../dev/wav-file'
import { addSound } from '../creation/speech/read-aloud'
import { speak } from '../creation/speech/speak'
import type { World } from '../world'

/** "silent" speeches are words alone; a "refused" one has an address that answers 403, until it is asked for again. */
export const SPEECH_KINDS = ['short', 'long', 'silent', 'refused'] as const
export type SpeechKind = (typeof SPEECH_KINDS)[number]

/** What the author says before and after the film, and the music between the two. */
export interface Speech {
  mediaId: string
  text: string | null
  seconds: number
}
export type SpeechName = 'opening' | 'credits' | 'curtain'

export type SpeechWords = Record<'opening' | 'curtain', string>

const WORDS: SpeechWords = {
  opening: '谢谢你们今晚来。这部短剧写了三年，现在交给你们。',
  curtain: '灯亮了。谢谢每一个看到最后的人，我们下次再见。',
}
const MORE_WORDS: SpeechWords = {
  opening:
    '写第一集的时候，我还在便利店上夜班。雨下得很大，一个陌生人把伞留在了门口，再也没有回来取。' +
    '我等了他三年，后来想，不如替他写一个结局。今天晚上，这把伞终于有人来接了。',
  curtain:
    '有人问我，故事里的人后来怎么样了。我想，他们和我们一样，也在某个下雨的晚上看着同一块银幕。' +
    '请替我问候送你们来的人，路上小心，把伞带好。',
}

const SAMPLE_RATE = 16_000
const MUSIC_SECONDS = 41
const NOTE_SECONDS = 0.75
/** Of a scale of five notes, in half tones above the lowest. */
const MELODY = [0, 7, 12, 14, 16, 14, 12, 7, -3, 4, 9, 12, 14, 12, 9, 4]

let music: Uint8Array<ArrayBuffer> | undefined

/** Bells that fade away, one after the other. */
function playMusic(): Uint8Array<ArrayBuffer> {
  const notes = Array.from({ length: Math.floor(MUSIC_SECONDS / NOTE_SECONDS) }, (_, index) => {
    const hertz = 220 * 2 ** ((MELODY[index % MELODY.length] ?? 0) / 12)
    const samples = new Int16Array(NOTE_SECONDS * SAMPLE_RATE)
    return samples.map((_sample, at) => {
      const loudness = Math.min(1, at / 200) * (1 - at / samples.length) ** 2
      return 7000 * loudness * Math.sin((2 * Math.PI * hertz * at) / SAMPLE_RATE)
    })
  })
  return createWav(notes, SAMPLE_RATE)
}

/** `words`: what the author has written for their evening. */
export function makeSpeeches(world: World, kind: SpeechKind, words?: SpeechWords): Record<SpeechName, Speech> {
  const keep = (file: Uint8Array<ArrayBuffer>, text: string | null): Speech => ({
    mediaId: addSound(world, file),
    text,
    seconds: file.byteLength / 2 / SAMPLE_RATE,
  })
  const say = (name: 'opening' | 'curtain'): Speech => {
    const text = words?.[name] ?? WORDS[name] + (kind === 'long' ? MORE_WORDS[name] : '')
    return keep(speak(text), text)
  }
  return { opening: say('opening'), credits: keep((music ??= playMusic()), null), curtain: say('curtain') }
}

/** Else everybody would come late to the film. */
export function secondsToHold(name: 'opening' | 'curtain', { seconds }: Speech): number {
  const { intro, outro } = CEREMONY_PHASE_DURATIONS_MS[name]
  return Math.ceil(seconds + (intro + outro) / 1000)
}
