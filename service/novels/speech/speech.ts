import { readFileSync } from 'node:fs'
import moonFever from './moon-fever.json'

interface SpokenSegment {
  file: string
  /** One for each sentence. */
  cues: { startMs: number; startOffset: number; endOffset: number }[]
}

/** The segments of each chapter of the stories that can be listened to, made by `speak.ts`. */
export const speech: Record<string, SpokenSegment[][] | undefined> = { 'story-moon-fever': moonFever }

export function readSpeech(file: string): Uint8Array<ArrayBuffer> | undefined {
  const isKnown = Object.values(speech).some((chapters) => chapters?.flat().some((segment) => segment.file === file))
  return isKnown ? new Uint8Array(readFileSync(new URL(`./${file}.m4a`, import.meta.url))) : undefined
}
