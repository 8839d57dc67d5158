/*
 * Runs useReaderPage against a simulated server and a fake clock, and checks what its reader would
 * see. A test sets the server's answers, opens the page with a query, lets time go by with pass()
 * and compares seen(). Answers can be replaced between two steps, so a failure can be followed by
 * a success on the same page. The fake clock lets late replies, sign-ins and retries meet in a
 * chosen order.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openFeedApp, type FeedApp, type FeedReply } from '../../../../../tests/support/home-page'
import { pageNavigator } from '@/platform/page-host/host'
import { closePageSetups, openPageSetup } from '../../../../../tests/support/page-setup'
import { readerChapterCache } from './chapter-list-cache'
import { pendingManuscriptReads } from './manuscript-read'
import { useReaderPage } from './use-reader-page'

const CHAPTERS = 'GET /api/v1/releases/s/chapters'
const pass = (ms = 1000) => vi.advanceTimersByTimeAsync(ms)

let app: FeedApp
/** Chapters without a text, unless the server is asked for them. */
let missing: string[]

beforeEach(() => {
  vi.useFakeTimers()
  app = openFeedApp()
  missing = []
  app.server.answers[CHAPTERS] = ({ query }) => ({ data: storyOf(query.chapter) })
  app.server.answers['GET /api/v1/novels/n/chapters'] = ({ query }) => ({ data: storyOf(query.chapter) })
})
afterEach(() => {
  closePageSetups()
  // The chapter cache and localStorage outlive a page. Left filled, they would let the next test
  // open from this one's copy or bookmark.
  readerChapterCache.drop({ kind: 'release', releaseId: 's' })
  app.close()
  window.localStorage.clear()
  vi.useRealTimers()
})

/**
 * The blank line parts a body into two paragraphs. With missing = ['b'], a plain list brings b
 * without text, and a query that names b brings it whole.
 */
const storyOf = (wanted?: string): FeedReply['data'] => ({
  title: '雨',
  chapters: ['a', 'b', 'c', 'd'].map((chapterId) => ({
    chapterId,
    title: chapterId,
    body: missing.includes(chapterId) && chapterId !== wanted ? '' : `${chapterId}一\n\n${chapterId}二`,
  })),
})

function open(query: Record<string, string> = { releaseId: 's' }) {
  const page = openPageSetup(useReaderPage, query)
  const { story, chapters } = page.result
  // Empty parts are dropped, so a failed load without a chapter gives just its error.
  const seen = (): string => [story.currentChapterId, ...story.paragraphs, story.loadError].filter(Boolean).join(' ')
  return { ...page, story, chapters, seen }
}

// The first visit fills the chapter cache, so the second shows a within 50 ms, before its list has
// come. The late list must not bring the page back from c to a.
it('stays where the reader has gone while the list was on its way', async () => {
  open()
  await pass()
  closePageSetups()
  const { chapters, seen } = open()
  await pass(50)
  expect(seen()).toBe('a a一 a二')
  void chapters.openChapter('c')
  await pass()
  expect(seen()).toBe('c c一 c二')
})

it('asks for the text of the chapter that it opens', async () => {
  missing = ['b']
  const { seen } = open({ releaseId: 's', chapter: 'b' })
  await pass()
  expect(seen()).toBe('b b一 b二')
})

it('says why a text is missing, and gets it when asked again', async () => {
  missing = ['a']
  // The plain list succeeds, but asking for a by name fails. So a opens with an error in place of
  // its text, and the retry asks for a as the current chapter.
  app.server.answers[CHAPTERS] = ({ query }) => (query.chapter ? { status: 503, error: 'busy' } : { data: storyOf() })
  const { seen, result } = open()
  await pass()
  expect(seen()).toBe('a 章节加载失败')
  app.server.answers[CHAPTERS] = ({ query }) => ({ data: storyOf(query.chapter) })
  result.retryLoad()
  await pass()
  expect(seen()).toBe('a a一 a二')
})

it('still opens the wanted chapter when only the second try succeeds', async () => {
  const { [CHAPTERS]: answer } = app.server.answers
  app.server.answers[CHAPTERS] = () => ({ status: 503, error: 'busy' })
  // The first try opens no chapter, so currentChapterId stays empty and retryLoad repeats the last
  // load, in which c is still the requested chapter.
  const { seen, result } = open({ releaseId: 's', chapter: 'c' })
  await pass()
  expect(seen()).toBe('章节加载失败')
  if (answer) app.server.answers[CHAPTERS] = answer
  result.retryLoad()
  await pass()
  expect(seen()).toBe('c c一 c二')
})

it('offers a version for adoption also when only the second try succeeds', async () => {
  app.signIn('ana')
  const { 'GET /api/v1/novels/n/chapters': answer } = app.server.answers
  app.server.answers['GET /api/v1/novels/n/chapters'] = () => ({ status: 503, error: 'busy' })
  const { seen, result } = open({ novelId: 'n', storyPreview: '1', storyId: 's1', draftSequence: '2' })
  await pass()
  expect([seen(), result.adoption.candidate.value]).toEqual(['章节加载失败', undefined])
  if (answer) app.server.answers['GET /api/v1/novels/n/chapters'] = answer
  const draft = {
    assetId: 'n',
    assetSourceKind: 'platform_ai',
    draftSequence: 2,
    metadataRevision: 1,
    chapterIds: ['a'],
  }
  app.server.answers['GET /api/v1/novels/n'] = () => ({ data: { ...draft, metadata: { title: '雨' } } })
  app.server.answers['GET /api/v1/novels/n/confirmation'] = () => ({
    data: { assetId: 'n', state: 'unconfirmed', metadataRevision: 1 },
  })
  result.retryLoad()
  // Modules that come by import() don't follow the fake clock, so advancing it alone would not
  // bring them in.
  await vi.dynamicImportSettled()
  await pass()
  expect([seen(), result.adoption.candidate.value]).toEqual(['a a一 a二', expect.objectContaining({ storyId: 's1' })])
})

it('does not wait for a place that comes late, and still goes there', async () => {
  app.signIn('ana')
  const place = { releaseId: 's', componentId: 'c', lastPosition: 5000, updatedAt: 'now', clientSequence: 1 }
  // The delay is set while a request is answered, so each of the two gets its own: 100 ms for the
  // list, 5000 for the place.
  app.server.answers['GET /api/v1/reading-progress'] = () => {
    app.server.latencyMs = 5000
    return { data: { data: place } }
  }
  app.server.answers[CHAPTERS] = () => {
    app.server.latencyMs = 100
    return { data: storyOf() }
  }
  const { seen, story } = open()
  // The list is in after 100 ms and the 1000 ms of patience are over, so the first chapter shows
  // without the place. At 5000 ms the place arrives, the text is still untouched, and the page
  // moves to c; lastPosition 5000 becomes ratio 0.5.
  await pass(2000)
  expect(seen()).toBe('a a一 a二')
  await pass(5000)
  expect([seen(), story.ratio]).toEqual(['c c一 c二', 0.5])
})

it.each([
  ['c', 'c c一 c二'],
  // Old records know only the chapter's number.
  ['novel', 'a a一 a二'],
])(
  'opens the chapter that a list of what was read names when the place itself is lost: %s',
  async (component, text) => {
    app.signIn('ana')
    // Neither server nor phone knows a place here, so componentId decides: c is in the list, while
    // novel names no chapter and the story opens at its start.
    app.server.answers['GET /api/v1/reading-progress'] = () => ({ status: 503, error: 'busy' })
    const { seen } = open({ releaseId: 's', componentId: component })
    await pass()
    expect(seen()).toBe(text)
  },
)

it('opens the chapter that a guest has asked for who becomes known', async () => {
  missing = ['d']
  const { story, chapters, seen } = open()
  await pass()
  void chapters.openChapter('d')
  expect(story.openPending).toBe(true)
  // The request for d is still on its way at the sign-in. Although the session changes under it,
  // the page must come to d and stop waiting.
  app.signIn('ana')
  await pass()
  expect([story.openPending, seen()]).toEqual([false, 'd d一 d二'])
})

it('keeps text and place when a retry fails, and empties when the story is gone', async () => {
  const { story, seen, result } = open({ releaseId: 's', chapter: 'b', readerRatio: '0.5' })
  await pass()
  expect(story.ratio).toBe(0.5)
  app.server.answers[CHAPTERS] = () => ({ status: 503, error: 'busy' })
  result.retryLoad()
  await pass()
  expect([seen(), story.ratio]).toEqual(['b b一 b二 章节加载失败', 0.5])
  // The 503 left the text standing beside its error. Now the story itself is gone, so chapter and
  // text are emptied and the message moves into the session.
  app.server.answers[CHAPTERS] = () => ({ status: 404, error: 'release_delisted' })
  result.retryLoad()
  await pass()
  expect([seen(), story.session?.message]).toEqual(['', '故事已下架'])
})

it('keeps a place only for the chapter that it was reported for', async () => {
  const { story, result } = open({ releaseId: 's', chapter: 'b' })
  await pass()
  // b is the second chapter, so the key on screen is s:2. A report with s:1 belongs to another
  // chapter and must leave the ratio at 0.
  result.follow({ ratio: 0.7, chapterKey: 's:1' })
  expect(story.ratio).toBe(0)
  result.follow({ ratio: 0.7, chapterKey: 's:2' })
  await pass()
  expect(JSON.parse(JSON.parse(localStorage.getItem('lumo.reader.bookmark.release:s') ?? '""'))).toMatchObject({
    chapterId: 'b',
    ratio: 0.7,
  })
})

it('counts a notice as read once its manuscript is on screen, and hides it from the next person', async () => {
  const confirm = vi.fn()
  pendingManuscriptReads.set('notice', { novelId: 'n', confirm })
  app.signIn('ana')
  const { result, story, hide, show } = open({ novelId: 'n', notificationManuscriptRead: 'notice' })
  await pass()
  const { bodyRenderRevision } = result.manuscriptRead
  hide()
  // Text rendered on a hidden page doesn't count as read. After show() it does, and a second
  // report must not confirm again.
  result.noteBodyRendered(bodyRenderRevision.value)
  expect(confirm).not.toHaveBeenCalled()
  show()
  result.noteBodyRendered(bodyRenderRevision.value)
  result.noteBodyRendered(bodyRenderRevision.value)
  expect(confirm).toHaveBeenCalledOnce()

  app.signIn('ben')
  expect([story.paragraphs, story.session?.message]).toEqual([[], '阅读资源不可用'])
})

it('keeps what is wanted also when the server knows more than the page', async () => {
  app.signIn('ana')
  const marks = { wished: true, favorited: true }
  // With the details unread, the page doesn't know that the story is already a favorite. The tap
  // means to keep it, so enabled: true has to go out; flipping the server's mark would send false
  // and undo it.
  app.server.answers['GET /api/v1/releases/s'] = () => ({ status: 503, error: 'busy' })
  const { result } = open()
  await pass()
  app.server.answers['GET /api/v1/releases/s'] = () => ({ data: detailOf(marks) })
  const sent: unknown[] = []
  app.server.answers['POST /api/v1/favorites'] = ({ body }) => {
    sent.push(body)
    return { data: { interactionId: 'i', releaseId: 's', state: 'enabled' } }
  }
  void result.engagement.toggleFavorite()
  await pass()
  expect([sent, result.engagement.marks.favorited]).toEqual([[{ releaseId: 's', enabled: true }], true])
})

it.each<[string, boolean, string | undefined]>([
  ['nothing more of a story that they kept', true, undefined],
  ['that a story was not kept', false, '《雨》：收藏状态加载失败，请重试'],
])('tells who has gone on %s', async (_case, isReachable, said) => {
  app.signIn('ana')
  app.server.answers['GET /api/v1/releases/s'] = () => ({ status: 503, error: 'busy' })
  app.server.answers['POST /api/v1/favorites'] = () => ({
    data: { interactionId: 'i', releaseId: 's', state: 'enabled' },
  })
  const { engagement } = open().result
  await pass()
  // What it is to its reader has to be read first.
  if (isReachable) {
    app.server.answers['GET /api/v1/releases/s'] = () => ({ data: detailOf({ wished: false, favorited: false }) })
  }
  void engagement.toggleFavorite()
  // An empty stack stands for a reader who has left the page. A failure is then told with the
  // story's title, since no page shows which one is meant.
  vi.spyOn(pageNavigator, 'stack').mockReturnValue([])
  await pass()
  expect([engagement.marks.favorited, app.toast()]).toEqual([isReachable, said])
})

function detailOf(viewer: { wished: boolean; favorited: boolean }): object {
  return {
    releaseId: 's',
    versionId: 'v',
    publicContentCard: {
      releaseId: 's',
      contentKind: 'novel',
      title: '雨',
      subtitle: '',
      coverUrl: null,
      coverMediaId: null,
      coverSource: '',
      ownerUserId: 'u',
      ownerDisplayName: '林晚',
      accessPolicy: 'public',
      lifecycle: 'published',
      tags: [],
      availability: 'available',
      filingNumber: null,
    },
    novelDetail: {
      chapterCount: 4,
      wordCount: 8,
      viewCount: 1,
      shareCount: 1,
      engagement: { wishCount: 1, viewer },
      adaptation: { state: 'wishable', dramaReleaseId: null },
    },
  }
}

it.each([
  ['failed', '暂时无法打开故事详情，请重试'],
  ['cancelled', undefined],
] as const)(
  'tells only a reader who waits for it that the page about the story is missing: %s',
  async (reason, text) => {
    const { result } = open()
    await pass()
    // openDetails does nothing while the directory is closed.
    result.panels.toggleDirectory()
    app.navigation.outcome = { ok: false, reason }
    await result.openDetails()
    expect(app.toast()).toBe(text)
  },
)
