/*
 * Drives the reader page with a fake server, a fake phone and fake timers, to check listening from
 * the tap to the end of the story. `open` sets up the page, taps and answers the request for the
 * position; after that, tests speak for the player with `phone.say` and move the clock with
 * `pass`. `phone.log` shows which file was prepared from where, and `phone.kept` which files are
 * still on the phone.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openFeedApp, type FeedApp, type FeedReply } from '../../../../../tests/support/home-page'
import { closePageSetups, openPageSetup } from '../../../../../tests/support/page-setup'
import type { ReaderAudioEvent, ReaderAudioListener } from '@/platform/shell'
import { readerChapterCache } from '../page/chapter-list-cache'
import { useReaderPage } from '../page/use-reader-page'
import type { ListenSegment } from './request-listen-segment'

const CHAPTERS = 'GET /api/v1/releases/s/chapters'
/**
 * The async variant also lets promises settle between timers, which the chain of download,
 * preparation and playback needs.
 */
const pass = (ms = 1000) => vi.advanceTimersByTimeAsync(ms)

let app: FeedApp
let phone: ReturnType<typeof createPhone>

beforeEach(() => {
  // Comes before the app opens, so that timers set while opening are fake as well.
  vi.useFakeTimers()
  app = openFeedApp()
  phone = createPhone()
  Object.assign(window.tavloShell?.modules ?? {}, { lumoPremiereCeremonyNative: phone.player, files: phone.files })
  // The paragraphs have 5 and 8 characters. Joined without the blank line they make the 13 that
  // `segmentAt` counts in.
  const chapters = ['a', 'b', 'c'].map((id) => ({ chapterId: id, title: id, body: '一二三四。\n\n五六七八。九十。' }))
  app.server.answers[CHAPTERS] = () => ({ data: { title: '雨', chapters, listeningAvailable: true } })
  for (const id of ['a', 'b', 'c']) answerSegments(id, ({ offset }) => ({ data: segmentAt(Number(offset)) }))
  app.signIn('ana')
})
afterEach(() => {
  closePageSetups()
  // The cache is shared by the tests of this module, so chapters left in it could answer for the
  // next test's server.
  readerChapterCache.drop({ kind: 'release', releaseId: 's' })
  app.close()
  vi.useRealTimers()
})

function answerSegments(chapterId: string, answer: (body: Record<string, unknown>) => FeedReply): void {
  app.server.answers[`POST /api/v1/releases/s/chapters/${chapterId}/listen`] = ({ body }) => answer(body)
}

/** A chapter has 13 characters and two segments; a character takes a second. */
function segmentAt(offset: number): ListenSegment {
  // Offsets below 10 get cues at 0 and 5000 ms; the rest get one cue at 0, because times count
  // from the start of each segment's own file.
  const isFirst = offset < 10
  const sentences: [number, number][] = isFirst
    ? [
        [0, 5],
        [5, 10],
      ]
    : [[10, 13]]
  const [startOffset, endOffset] = isFirst ? [0, 10] : [10, 13]
  return {
    startOffset,
    endOffset,
    audioUrl: `https://media.test/${startOffset}.m4a`,
    nextOffset: isFirst ? 10 : null,
    cues: sentences.map(([start, end]) => ({
      startMs: (start - startOffset) * 1000,
      startOffset: start,
      endOffset: end,
      sentenceStart: start,
      sentenceEnd: end,
    })),
  }
}

/** A phone whose player does nothing by itself but get ready and play. */
function createPhone() {
  const kept = new Set<string>()
  const log: string[] = []
  // Replaced by each preparation, so `say` reaches the listener of the file prepared last.
  let hear: ReaderAudioListener = () => undefined
  const phone = {
    log,
    kept,
    getsReady: true,
    plays: true,
    downloadMs: 100,
    say: (event: ReaderAudioEvent, timeMs = 0) => hear(event, timeMs),
    files: {
      async download(url: string) {
        // The delay is read when a download starts, so a test can slow down the later ones only.
        await new Promise((resolve) => setTimeout(resolve, phone.downloadMs))
        kept.add(url)
        return { status: 200, temporaryPath: url }
      },
      remove: async (path: string) => void kept.delete(path),
    },
    player: {
      prepareReaderAudio(_id: string, path: string, startMs: number, listener: ReaderAudioListener) {
        log.push(`${/\d+/.exec(path)?.[0]} from ${startMs}`)
        hear = listener
        if (phone.getsReady) listener('ready', startMs)
      },
      // Reports `playing` from a timer, not within the call, so a test can see the state in
      // between.
      playReaderAudio: () => phone.plays && setTimeout(() => hear('playing', 0)),
      pauseReaderAudio: () => void log.push('pause'),
      closeReaderAudio: () => undefined,
    },
  }
  return phone
}

async function open(offset = 0) {
  const page = openPageSetup(useReaderPage, { releaseId: 's' })
  await pass()
  const { listening, story } = page.result
  const listen = (at: number, chapterKey = 's:1'): void => {
    listening.listen()
    // The tap only asks for a position. The answer has to carry the id of that request, which is
    // why it is read after `listen`.
    const requestId = listening.positionRequest.value
    listening.startAt({ requestId, chapterKey, offset: at, ratio: 0.25, page: 1, pages: 1 })
  }
  listen(offset)
  await pass()
  return { ...page, listening, story, listen }
}

// Offset 7 lies in the sentence from 5 to 10, so the sound begins at its cue, 5000 ms. Offset 3
// falls back to the start of its sentence, and 10 opens the second file.
it.each([
  [0, '0 from 0'],
  [3, '0 from 0'],
  [7, '0 from 5000'],
  [10, '10 from 0'],
])('begins with the sentence on screen (%s)', async (offset, begun) => {
  const { listening } = await open(offset)
  expect(phone.log).toEqual([begun])
  expect(listening.speech.value).toMatchObject({ key: 's:1', follow: true })
})

it('goes on from segment to segment and chapter to chapter, until the story is over', async () => {
  const { listening, story } = await open(10)
  // Listening starts in the second segment of `a`, so in each round the first `ended` turns the
  // page and the second one stays within the new chapter.
  for (const chapterId of ['b', 'c']) {
    phone.say('ended')
    await pass()
    expect([story.currentChapterId, listening.status.value]).toEqual([chapterId, 'playing'])
    phone.say('ended')
    await pass()
  }
  expect(phone.log).toEqual(['10 from 0', '0 from 0', '10 from 0', '0 from 0', '10 from 0'])
  phone.say('ended')
  await pass()
  expect([listening.status.value, listening.speech.value, phone.kept.size]).toEqual(['idle', null, 0])
})

it('goes on where a call came in', async () => {
  const { listening } = await open()
  phone.say('progress', 2900)
  // The time of the interruption, 3000, replaces the 2900 of the last progress. The file is given
  // up, so resuming downloads and prepares it again.
  phone.say('interrupted', 3000)
  await pass()
  expect([listening.status.value, phone.kept.size]).toEqual(['paused', 0])
  listening.resume()
  await pass()
  expect([listening.status.value, phone.log]).toEqual(['playing', ['0 from 0', '0 from 3000']])
})

it.each([
  ['gets ready', 12_000],
  ['plays', 10_000],
  ['is downloaded', 15_000],
])('says so when nothing %s within %s ms, and tries again', async (missing, limitMs) => {
  if (missing === 'gets ready') phone.getsReady = false
  if (missing === 'plays') phone.plays = false
  if (missing === 'is downloaded') phone.downloadMs = 20_000
  const { listening } = await open(7)
  expect(listening.status.value).toBe('loading')
  // A second has passed since the tap, which covers the 100 ms download before the player's limits
  // begin, so this wait ends beyond each limit.
  await pass(limitMs)
  expect([listening.status.value, app.toast()]).toEqual(['retry', '故事音频加载失败，请点继续重试'])
  Object.assign(phone, { getsReady: true, plays: true, downloadMs: 100 })
  listening.resume()
  await pass()
  expect([listening.status.value, phone.log.at(-1)]).toEqual(['playing', '0 from 5000'])
})

// The faults in turn: an address that isn't https, a next offset other than the end at 10, two
// ranges that don't hold offset 0, and a segment without cues.
it.each<Partial<ListenSegment>>([
  { audioUrl: 'http://media.test/0.m4a' },
  { nextOffset: 9 },
  { startOffset: 1 },
  { endOffset: 0, nextOffset: 0 },
  { cues: [] },
])('plays nothing that is not as it should be (%o)', async (fault) => {
  answerSegments('a', () => ({ data: { ...segmentAt(0), ...fault } }))
  const { listening } = await open()
  expect([listening.status.value, phone.log]).toEqual(['retry', []])
})

it('can be paused before there is anything to hear', async () => {
  const { listening, listen } = await open()
  listening.cancel()
  listen(0)
  listening.pause()
  await pass()
  // The one log entry comes from `open`; the second tap was paused before its file reached the
  // player.
  expect([listening.status.value, phone.log, phone.kept.size]).toEqual(['paused', ['0 from 0'], 0])
  listening.resume()
  await pass()
  expect(listening.status.value).toBe('playing')
})

it('leaves no file behind, also when the next one comes late', async () => {
  const { listening } = await open()
  phone.downloadMs = 2000
  // The segment at 10 was loaded during `open` and plays at once, so the slow download is the one
  // for chapter `b`. The cancel falls in its middle, and the file that still arrives must go.
  phone.say('ended')
  await pass()
  listening.cancel()
  await pass(5000)
  expect([listening.status.value, phone.kept.size]).toEqual(['idle', 0])
})

it('stops for another chapter and for another person, and only pauses for a selection and a hidden page', async () => {
  const { listening, listen, hide, result } = await open()
  listening.noteSelection(true)
  expect([listening.status.value, listening.isEnabled.value]).toEqual(['paused', false])
  listening.noteSelection(false)
  listening.resume()
  await pass()
  hide()
  expect(listening.status.value).toBe('paused')
  // Not awaited, because listening has to stop at once and not when the chapter is open.
  void result.chapters.openChapter('b')
  expect(listening.status.value).toBe('idle')
  await pass()
  listen(0, 's:2')
  await pass()
  expect(listening.status.value).toBe('playing')
  app.signIn('ben')
  expect(listening.status.value).toBe('idle')
})

it('asks a guest to sign in, and leads back to the place', async () => {
  app.restart()
  const { listening } = await open()
  // The ratio 0.25 is the one `open` sends with the position, and `a` is the chapter on screen.
  const target = encodeURIComponent('/pages/consume/novel-read-content?releaseId=s&chapter=a&readerRatio=0.25')
  expect([app.opened.at(-1), listening.status.value]).toEqual([expect.stringContaining(target), 'idle'])
})

it('reads nothing aloud to somebody who has signed in since the tap', async () => {
  const { listening } = openPageSetup(useReaderPage, { releaseId: 's' }).result
  await pass()
  listening.listen()
  const requestId = listening.positionRequest.value
  // The person changes between the tap and the position that answers it.
  app.signIn('ben')
  listening.startAt({ requestId, chapterKey: 's:1', offset: 0, ratio: 0, page: 1, pages: 1 })
  expect(listening.status.value).toBe('idle')
})

it('answers the last of two taps only', async () => {
  const { listening } = await open()
  listening.cancel()
  listening.listen()
  const first = listening.positionRequest.value
  listening.listen()
  const position = { chapterKey: 's:1', offset: 0, ratio: 0, page: 1, pages: 1 }
  listening.startAt({ ...position, requestId: first })
  expect(listening.status.value).toBe('idle')
  // The id is right this time, but the position belongs to `s:2` while `s:1` is on screen.
  listening.startAt({ ...position, requestId: listening.positionRequest.value, chapterKey: 's:2' })
  expect(listening.status.value).toBe('idle')
})
