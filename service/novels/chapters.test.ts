// @vitest-environment node
import { randomUUID } from 'node:crypto'
import { beforeEach, expect, it, vi } from 'vitest'
import { fetchReaderChapters } from '@/features/consume/reader/fetch-reader-chapters'
import { splitReaderParagraphs } from '@/features/consume/reader/reader-paragraphs'
import { answer } from '../index'
import { novels } from './novels'
import { speech } from './speech/speech'

/**
 * One world serves all tests of the file, so what a read changes there, such as the count for the
 * broken chapter, lasts from one read to the next.
 */
const world = randomUUID()
beforeEach(() => {
  // Hands requests straight to the back end's `answer`, without a server. The local origin is
  // needed because the reader's addresses may be relative, which `Request` doesn't take in Node.
  vi.stubGlobal('fetch', (address: string, init: RequestInit) => {
    const { pathname, search } = new URL(address, 'http://localhost')
    const request = new Request(`http://localhost${pathname}${search}`, init)
    request.headers.set('x-service-world', world)
    return answer(request, { isLocal: true })
  })
})

/**
 * An empty chapter id asks for no particular chapter, and the token is left out altogether when
 * there is none.
 */
const read = async (releaseId: string, chapter = '', token?: string) =>
  fetchReaderChapters({ kind: 'release', releaseId, ...(token && { token }) }, undefined, chapter)

it('names all chapters, and sends the text of the wanted one and of both beside it', async () => {
  const story = await read('story-umbrella', 'story-umbrella-c20')
  const chapters = story.ok ? story.chapters : []
  expect(chapters).toHaveLength(40)
  // All 40 chapters are named, but only the wanted one and its two neighbours carry text.
  expect(chapters.filter(({ body }) => body).map(({ ordinal }) => ordinal)).toEqual([19, 20, 21])
})

it('holds a chapter of more than 20,000 characters', async () => {
  const story = await read('story-anthology')
  const paragraphs = story.ok ? splitReaderParagraphs(story.chapters[0]?.body ?? '') : []
  expect(paragraphs.join('').length).toBeGreaterThan(20_000)
})

it('opens a private story with its link only', async () => {
  expect(await read('story-grandma-letter')).toMatchObject({ ok: false, resourceState: 'expired' })
  expect(await read('story-grandma-letter', '', 'for-the-family')).toMatchObject({ ok: true, title: '外婆的信' })
})

// Each visit asks for the broken chapter by its id, which raises the count to 1, 2 and 3. Only 3
// is above the limit of 2, so the third visit finds it ready.
it('mends a broken chapter after a while', async () => {
  const states: unknown[] = []
  for (let visit = 0; visit < 3; visit += 1) {
    const story = await read('story-salt-lake', 'story-salt-lake-c3')
    states.push(story.ok && story.chapters[2]?.contentState)
  }
  expect(states).toEqual(['format_error', 'format_error', 'ready'])
})

it('reads every sentence of the story aloud, as it is written now', () => {
  for (const [index, { body }] of novels['moon-fever'].entries()) {
    const text = splitReaderParagraphs(body).join('')
    const cues = speech['story-moon-fever']?.[index]?.flatMap((segment) => segment.cues) ?? []
    const sentences = cues.map(({ startOffset, endOffset }) => text.slice(startOffset, endOffset))
    // Joined without gaps, the cues must give back the whole chapter, so a missing, doubled or
    // shifted sentence shows up here, as does a text changed after the recording.
    expect(sentences.join('')).toBe(text)
    // Lists the sentences that don't end in a full stop, exclamation or question mark, with or
    // without a closing quote, so that a failure shows them.
    expect(sentences.filter((sentence) => !/[。！？][”’]?$/.test(sentence))).toEqual([])
  }
})
