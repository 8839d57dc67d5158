/*
 * Checks the reader's helpers without a server or a page: requests go to a function passed in, and
 * storage is a `Map`. The three sources below run through the tests of addresses, failures and
 * routes, since each kind has a path and refusals of its own. The rest feeds in damaged or missing
 * data and pins down what is kept, what gets a default and what is dropped.
 */
import { expect, it } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import type { ApiResponse } from '@/api/request-types'
import { fetchReaderChapters } from './fetch-reader-chapters'
import { decodeReaderChapters, type ReaderChapter } from './reader-chapters'
import { limitPreviewParagraphs, splitReaderParagraphs } from './reader-paragraphs'
import { parseReaderSource, readerRouteUrl, type ReaderSource } from './reader-source'
import { readReaderBookmark, readReaderPrefs, saveReadingPosition, type ReaderStorage } from './reader-storage'
import { selectOpeningChapter } from './select-opening-chapter'

/**
 * The space in the id shows where it is encoded: as %20 in addresses, but unchanged in storage
 * keys.
 */
const release: ReaderSource = { kind: 'release', releaseId: 'r 1', token: 't' }
const manuscript: ReaderSource = { kind: 'manuscript', novelId: 'n' }
const original: ReaderSource = { kind: 'manuscript', novelId: 'n', promoId: 'p' }

it.each([
  [release, '/api/v1/releases/r%201/chapters?t=t&chapter=c'],
  [manuscript, '/api/v1/novels/n/chapters?chapter=c'],
  [original, '/api/v1/promo-videos/p/original-story/chapters?chapter=c'],
])('asks for the chapters of %o', async (source, path) => {
  const asked: string[] = []
  const result = await fetchReaderChapters(
    source,
    async (url) => {
      asked.push(url)
      // The blank title gives way to the one in `metadata`, and "yes" for `listeningAvailable`
      // leaves no value in the result.
      const data = { title: ' ', metadata: { title: '雨' }, chapters: [{ chapterId: 'c' }], listeningAvailable: 'yes' }
      return { data } as ApiResponse
    },
    ' c ',
  )
  expect(asked).toEqual([path])
  expect(result).toEqual({ ok: true, title: '雨', chapters: [expect.objectContaining({ chapterId: 'c' })] })
})

// Status and code both matter. "release_delisted" decides even with a 400, and "chapter_not_found"
// even with a 500, but "capability_expired" needs its 403. A 401 makes only the promo's story
// unavailable; for the other two it is a failed load.
it.each<[ReaderSource, number, string, string]>([
  [release, 404, 'release_delisted', '故事已下架'],
  [release, 400, 'release_delisted', '故事已下架'],
  [release, 403, 'capability_expired', '阅读资源已失效'],
  [release, 400, 'capability_expired', '章节加载失败'],
  [release, 401, 'unauthorized', '章节加载失败'],
  [release, 403, 'anything', '阅读资源不可用'],
  [release, 500, 'chapter_not_found', '阅读资源不可用'],
  [release, 503, 'busy', '章节加载失败'],
  [manuscript, 401, 'unauthorized', '章节加载失败'],
  [original, 401, 'unauthorized', '阅读资源不可用'],
  [original, 0, 'refresh_failed', '阅读资源不可用'],
])('tells %o from %i %s why it can not be read', async (source, status, serverCode, message) => {
  const refuse = () => Promise.reject(new ApiClientError('unknown_error', 'no', { status, serverCode }))
  expect(await fetchReaderChapters(source, refuse)).toMatchObject({ ok: false, message })
})

it('skips chapters without an id, and numbers the others', () => {
  // An ordinal of 0 is not above 0, so "a" gets its place in the result, 1. The skipped entries
  // aren't counted, which makes "b" 2 and not 4. Its blank issue code leaves no key behind.
  const sent = [{ chapterId: 'a', ordinal: 0 }, { chapterId: '' }, null, { chapterId: 'b', contentIssueCode: ' ' }]
  expect(decodeReaderChapters(sent)).toEqual([
    { chapterId: 'a', title: '', body: '', ordinal: 1, contentState: 'ready' },
    { chapterId: 'b', title: '', body: '', ordinal: 2, contentState: 'ready' },
  ])
})

const chapters = ['a', 'b', 'c'].map((chapterId, index) => ({ chapterId, ordinal: index + 1 }) as ReaderChapter)
const place = { chapterId: 'b', ratio: 0.5, ordinal: null, updatedAt: '', clientSequence: 1 }
const mark = { chapterId: 'c', ratio: 0.25, updatedAt: 1 }

// The expected text reads: chapter, reason, ratio, then "adopt" for `seedFromServer` and "report"
// for `writeProgress`. A requested chapter outranks the server's place, and that outranks the
// bookmark. If the server's chapter is gone, the start opens with neither mark, and the bookmark
// at "c" isn't used instead.
it.each([
  ['what was asked for', 'c', place, mark, 'c navigate 0 report'],
  ['the start when that is gone', 'x', place, mark, 'a navigate 0 report'],
  ['the place from the server', '', place, mark, 'b resume 0.5 adopt'],
  ['a place that is only a number', '', { ...place, chapterId: '', ordinal: 3 }, null, 'c resume 0.5 adopt'],
  ['the start when that place is gone', '', { ...place, chapterId: 'x' }, mark, 'a navigate 0'],
  ["this phone's own place", '', null, mark, 'c resume 0.25 report'],
  ['the start', '', null, null, 'a navigate 0 report'],
])('opens %s', (_, requestedChapterId, restored, bookmark, expected) => {
  const opening = selectOpeningChapter({ requestedChapterId, chapters, restored, bookmark })
  const { chapter, reason, resumeRatio, seedFromServer, writeProgress } = opening
  const marks = [seedFromServer && 'adopt', writeProgress && 'report'].filter(Boolean)
  expect([chapter?.chapterId, reason, resumeRatio, ...marks].join(' ')).toBe(expected)
})

it('leads to a chapter and understands the way again', () => {
  for (const source of [release, manuscript, original]) {
    // The route has no host, and `URL` needs a base to parse it; only the query is used.
    const query = Object.fromEntries(new URL(readerRouteUrl(source, 'c 1'), 'https://app.test').searchParams)
    expect(parseReaderSource(query)).toEqual({ visualSeed: false, source, chapterId: 'c 1' })
  }
  expect(readerRouteUrl(release, 'c 1')).toBe('/pages/consume/novel-read-content?releaseId=r%201&chapter=c%201&t=t')
  // A blank `releaseId` counts as missing, so `id` takes its place.
  expect(parseReaderSource({ releaseId: ' ', id: 'x', visualSeed: '1' })).toEqual({
    visualSeed: true,
    source: { kind: 'release', releaseId: 'x' },
    chapterId: '',
  })
})

it('parts paragraphs at blank lines, and shows only the beginning to whoever may not read on', () => {
  // A single line break stays inside its paragraph. Lines of spaces or tabs count as blank, and
  // the empty piece at the end is dropped.
  expect(splitReaderParagraphs('一\n二\n \t\n\n三  \n\n')).toEqual(['一\n二', '三'])
  // Each of these characters takes two UTF-16 units. Cutting the string itself at 120 would leave
  // 60 of them, so the limit has to count code points.
  const long = '𠮷'.repeat(121)
  expect(limitPreviewParagraphs([long, 'b'], false)).toEqual([`${'𠮷'.repeat(120)}…`])
  expect(limitPreviewParagraphs(['a', 'b'], true)).toEqual(['a', 'b'])
})

it('keeps what it can read of stored settings and bookmarks', () => {
  const stored = new Map<string, string>()
  const storage: ReaderStorage = {
    get: (key) => stored.get(key) ?? null,
    // `Map.set` returns the map, so every write is reported as a success.
    set: (key, value) => Boolean(stored.set(key, value)),
  }
  expect(readReaderPrefs(storage)).toMatchObject({ readingMode: 'scroll', theme: 'day' })
  stored.set('lumo.reader.prefs', '{"theme":"pink","fontSize":"large"}')
  expect(readReaderPrefs(storage)).toEqual({
    readingMode: 'scroll',
    theme: 'day',
    fontSize: 'large',
    lineHeight: 'normal',
  })
  saveReadingPosition(storage, release, { chapterId: 'c', ratio: 0.5 })
  expect(stored.get('lumo.reader.scroll.release:r 1:c')).toBe('0.5')
  expect(readReaderBookmark(storage, release)).toMatchObject({ chapterId: 'c', ratio: 0.5 })
  const key = 'lumo.reader.bookmark.release:r 1'
  // What can be mended is mended: the id is trimmed and a ratio of 3 becomes 1.
  stored.set(key, '{"chapterId":" c ","ratio":3,"updatedAt":1}')
  expect(readReaderBookmark(storage, release)).toEqual({ chapterId: 'c', ratio: 1, updatedAt: 1 })
  // Here nothing is filled in: the whole bookmark is given up.
  stored.set(key, '{"chapterId":"c","updatedAt":"soon"}')
  expect(readReaderBookmark(storage, release)).toBeNull()
})
