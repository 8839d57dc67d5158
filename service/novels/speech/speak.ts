// Reads a sample story aloud for the local back end. Needs espeak-ng and ffmpeg. Run by hand after its text has changed:
//   node tools/run.mjs service/novels/speech/speak.ts
import { execFileSync } from 'node:child_process'
import { readdirSync, rmSync, writeFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { splitReaderParagraphs } from '../../../src/features/consume/reader/reader-paragraphs'
import { novels } from '../novels'

const STORY = 'moon-fever'
const WORDS_A_MINUTE = 220
/** What espeak-ng writes: one channel of 16 bits a sample. */
const SAMPLE_RATE = 22_050
/**
 * The raw samples are joined below, so each sentence's header is cut off; left in, it would be
 * played as sound and shift the later cues.
 */
const WAVE_HEADER_BYTES = 44
const PAUSE_MS = 350
/** A segment ends with the sentence that reaches this length. */
const SEGMENT_CHARACTERS = 60

interface Sentence {
  text: string
  /** In the paragraphs of the chapter, joined with nothing. */
  start: number
}

interface Cue {
  startMs: number
  startOffset: number
  endOffset: number
}

const here = fileURLToPath(new URL('.', import.meta.url))

/**
 * Offsets count UTF-16 units over the joined paragraphs, so `start` runs on from one paragraph to
 * the next. Sentences of 12 and 9 units start at 0 and 12. Closing quotes stay with the sentence
 * before them.
 */
function sentencesOf(body: string): Sentence[] {
  let start = 0
  return splitReaderParagraphs(body)
    .flatMap((paragraph) => paragraph.match(/[^。！？]+[。！？]*[”’]*/g) ?? [])
    .map((text) => {
      const sentence = { text, start }
      start += text.length
      return sentence
    })
}

/**
 * Sentences of 25, 30, 20 and 40 characters make two segments: the sum reaches 75 at the third,
 * and the fourth stands alone. No new segment is opened after the last sentence, which would leave
 * an empty recording.
 */
function segmentsOf(sentences: Sentence[]): Sentence[][] {
  const segments: Sentence[][] = [[]]
  for (const sentence of sentences) {
    const segment = segments.at(-1) ?? []
    segment.push(sentence)
    const length = segment.reduce((sum, { text }) => sum + text.length, 0)
    if (length >= SEGMENT_CHARACTERS && sentence !== sentences.at(-1)) segments.push([])
  }
  return segments
}

function speak(text: string): Buffer {
  const options = ['-v', 'cmn', '-s', String(WORDS_A_MINUTE), '-z', '--stdout', text]
  // The sound comes back through the pipe, so the buffer limit is raised to 64 MiB; a longer
  // output would make the call throw.
  return execFileSync('espeak-ng', options, { maxBuffer: 1 << 26 }).subarray(WAVE_HEADER_BYTES)
}

/**
 * Two bytes make a sample, so 44,100 bytes are 22,050 samples, or 1000 ms.
 */
const msOf = ({ length }: Buffer): number => Math.round((length / 2 / SAMPLE_RATE) * 1000)

function record(segment: Sentence[], file: string): Cue[] {
  // Rounds to whole samples before doubling. An odd number of bytes would put all later samples
  // out of step.
  const pause = Buffer.alloc(2 * Math.round((SAMPLE_RATE * PAUSE_MS) / 1000))
  let sound = Buffer.alloc(0)
  const cues = segment.map(({ text, start }) => {
    // Has to be taken before the sentence is added: the length of the sound so far, pauses
    // included, is where this sentence starts.
    const cue = { startMs: msOf(sound), startOffset: start, endOffset: start + text.length }
    sound = Buffer.concat([sound, speak(text), pause])
    return cue
  })
  const coding = `-y -loglevel error -f s16le -ar ${SAMPLE_RATE} -ac 1 -i - -c:a aac -b:a 24k -movflags +faststart`
  execFileSync('ffmpeg', [...coding.split(' '), here + file], { input: sound })
  return cues
}

// Old recordings go first, because a changed text may give fewer segments and leave files that no
// cue list names.
for (const file of readdirSync(here)) if (file.endsWith('.m4a')) rmSync(here + file)

const chapters = novels[STORY].map(({ body }, index) =>
  segmentsOf(sentencesOf(body)).map((segment, part) => {
    // Chapter and part count from 1, as in "moon-fever-2-3". The same name goes into the cue list
    // without its extension.
    const file = `${STORY}-${index + 1}-${part + 1}`
    return { file, cues: record(segment, `${file}.m4a`) }
  }),
)
// Written last, so the cue list is replaced only after all recordings have succeeded.
writeFileSync(`${here}${STORY}.json`, `${JSON.stringify(chapters, undefined, 2)}\n`)
