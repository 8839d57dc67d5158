/*
 * Drives `useNovelDetailPage` against a fake feed app, from loading and failing to sharing,
 * signing in and editing. The release address replies with whatever `answer` holds at that moment,
 * so a test changes `answer` and then triggers a load. Time is faked: nothing that waits on a
 * timer moves until `pass` is called.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { queueStoryShareAction } from '@/features/share/story-share-actions'
import { pageNavigator } from '@/platform/page-host/host'
import { sampleEntry } from '../../../../tests/support/home-feed'
import { openFeedApp, type FeedApp, type FeedReply } from '../../../../tests/support/home-page'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { inboxOf, storyOf as toldStory } from '../../../../tests/support/story-inbox'
import { DEMO_NOVEL_RELEASES } from '../content/demo-novels'
import { rememberedAssetCovers } from '../detail/detail-prefetch'
import { getHomeFeedStore } from '../home/feed/home-feed-store'
import { useNovelDetailPage } from './use-novel-detail-page'

const card = { ...sampleEntry('n1').publicContentCard, contentKind: 'novel' }
const RELEASE = 'GET /api/v1/releases/n1'
/**
 * `changes` are spread last, so they replace the defaults: an `engagement` given there replaces
 * the guest's one with its null viewer.
 */
const storyOf = (viewCount: number, changes: object = {}): FeedReply => ({
  data: {
    releaseId: 'n1',
    versionId: 'v1',
    publicContentCard: card,
    novelDetail: {
      chapterCount: 12,
      wordCount: 30_000,
      viewCount,
      engagement: { wishCount: 7, viewer: null },
      adaptation: { state: 'wishable', dramaReleaseId: null },
      ...changes,
    },
  },
})

let app: FeedApp
let answer: FeedReply
beforeEach(() => {
  vi.useFakeTimers()
  app = openFeedApp()
  answer = storyOf(800)
  // Wrapped in a function so that a later assignment to `answer` reaches the next request.
  app.server.answers[RELEASE] = () => answer
})
afterEach(() => {
  closePageSetups()
  app.close()
  vi.useRealTimers()
})

/**
 * The async variant also lets promises settle between timers, which the chained loads need.
 */
const pass = (ms = 1000) => vi.advanceTimersByTimeAsync(ms)

function open(query: Record<string, string> = { releaseId: 'n1' }) {
  const page = openPageSetup(useNovelDetailPage, query)
  const { story, phase } = page.result
  return {
    ...page,
    // `views` comes from the detail alone, so undefined means that the server's answer has not
    // been taken in yet.
    seen: () => ({ phase: phase.value, message: story.value.message, views: story.value.detail?.viewCount }),
  }
}
const askedForStory = () => app.server.calls.filter(({ path }) => path.endsWith('/releases/n1')).length

it('shows the story that the feed knows while its own answer is on the way', async () => {
  const feed = vi.spyOn(getHomeFeedStore(), 'getSnapshot')
  // An available card is enough for the phase "ready", even while the load is still running.
  feed.mockReturnValue({ ...getHomeFeedStore().getSnapshot(), cards: [card] })
  const page = open()
  expect(page.seen()).toEqual({ phase: 'ready', message: '', views: undefined })
  await pass()
  expect(page.seen().views).toBe(800)
  feed.mockRestore()
})

// Refusals that mean "not for you" or "gone" end as "empty"; a failure that a retry may mend ends
// as "error". A view count of -1 makes the answer unusable, and it is told like a failed request.
it.each<[string, FeedReply, object]>([
  ['guests of a story for members', { status: 401, error: 'unauthorized' }, { phase: 'empty', message: '' }],
  ['a story that was taken down', { status: 404, error: '作品已下架' }, { phase: 'empty', message: '作品已下架' }],
  ['a server in trouble', { status: 500, error: 'boom' }, { phase: 'error', message: '详情暂时无法加载，请重试' }],
  ['half an answer', storyOf(-1), { phase: 'error', message: '详情暂时无法加载，请重试' }],
])('tells %s in words that a reader knows', async (_name, reply, expected) => {
  answer = reply
  const page = open()
  expect(page.seen().phase).toBe('loading')
  await pass()
  expect(page.seen()).toMatchObject(expected)
})

it('asks for new counts once after a share that was recorded while the page was covered', async () => {
  app.signIn('ana')
  app.server.answers['POST /api/v1/releases/n1/story-share-actions'] = () => ({ data: {} })
  const page = open()
  await pass()
  page.hide()
  answer = storyOf(801)
  // While the page is hidden the recorded share only leaves a refresh owed, so the count of
  // requests stays at 1 until `show`.
  queueStoryShareAction('n1', '', { actionId: 'a1', channel: 'copy_link' })
  await pass()
  expect([page.seen().views, askedForStory()]).toEqual([800, 1])
  page.show()
  await pass()
  expect([page.seen().views, askedForStory()]).toEqual([801, 2])
})

it('says nothing when new counts can not be had, and empties when the story is gone', async () => {
  vi.spyOn(pageNavigator, 'run').mockResolvedValue({ ok: true })
  const page = open()
  await pass()
  const readAndReturn = async (reply: FeedReply) => {
    answer = reply
    // Opening the reader successfully leaves a refresh owed, and the `show` after it pays that
    // with a quiet load.
    await page.result.read()
    page.show()
    await pass()
    return page.seen()
  }
  // The quiet load failed, so the 800 views from before stay and no message appears. A 404 is
  // different: it empties the page even in a quiet load.
  expect(await readAndReturn({ status: 500, error: 'boom' })).toEqual({ phase: 'ready', message: '', views: 800 })
  expect(await readAndReturn({ status: 404, error: '作品已下架' })).toMatchObject({
    phase: 'empty',
    message: '作品已下架',
  })
})

it('lends the cover of the list that was tapped, once', async () => {
  const coverUrl = 'https://media.tavlo.test/a.jpg'
  rememberedAssetCovers.set('n1', { coverUrl })
  // Both pages open the same story, but the first takes the remembered cover away, so the second
  // has none.
  const [first, second] = [open(), open()]
  await pass()
  expect([first, second].map(({ result }) => result.shownCard.value?.coverUrl)).toEqual([coverUrl, null])
})

it('tells a guest who becomes known what is theirs, without taking anything away meanwhile', async () => {
  const page = open()
  await pass()
  const { story, isKnown } = page.result
  page.result.share()
  answer = storyOf(800, { engagement: { wishCount: 7, viewer: { wished: true, favorited: false } } })
  app.signIn('ana')
  // Checked before time passes: the reload has begun, yet the guest's state must remain until the
  // new answer replaces it.
  expect([page.seen().phase, story.value.interactionState, isKnown.value]).toEqual(['ready', 'guest', true])
  await pass()
  const { interaction, interactionState } = story.value
  // The share sheet was opened as a guest and has to survive the sign-in.
  expect([interaction.wished, interactionState, page.result.isShareOpen.value]).toEqual([true, 'ready', true])
})

it('shows which edition its creator reads, until somebody else is signed in', async () => {
  app.signIn('ana')
  answer = storyOf(800, { creatorEdition: 'family' })
  const { result } = open()
  await pass()
  expect(result.creatorEdition.value).toBe('family')
  app.signIn('ben')
  // No `pass` before this line: the edition must vanish with the change of account, not with the
  // next answer.
  expect(result.creatorEdition.value).toBeUndefined()
})

// The teller's story is on the second page, so the inbox is asked with no cursor and then with
// "2". Another account must not ask at all.
it.each([
  ['u1', true, ['', '2']],
  ['ana', false, []],
])('lets its teller edit a story, however old it is, and nobody else (%s)', async (account, isCreator, cursors) => {
  const published = { confirmationState: 'confirmed', reviewState: 'published', releaseId: 'n1' } as const
  app.server.answers['GET /api/v1/creation/story-inbox'] = ({ query }) => ({
    data: query.cursor
      ? inboxOf({ items: [toldStory('a1', published)], nextCursor: '2' })
      : inboxOf({ items: [toldStory('a2')], nextCursor: '2' }),
  })
  // Loaded ahead, so that the page's own lazy import finds the module already there.
  await import('@/features/create/stories/inbox/story-inbox-store')
  app.signIn(account)
  const { result } = open()
  await vi.waitFor(() => expect(result.creatorStory.value !== undefined).toBe(isCreator))
  // For "ana" the wait above is over at once; this gives an unwanted inbox request time to show
  // up.
  await pass()
  const asked = app.server.calls.filter(({ path }) => path.endsWith('/story-inbox'))
  expect(asked.map(({ query }) => query.cursor ?? '')).toEqual(cursors)
  const opening = vi.spyOn(pageNavigator, 'run').mockResolvedValue({ ok: true })
  await result.edit()
  expect(opening).toHaveBeenCalledTimes(isCreator ? 1 : 0)
  app.signIn('ben')
  expect(result.creatorStory.value).toBeUndefined()
})

it('opens the comment of a notice once the story is there, and not again', async () => {
  const { result, hide, show } = open({ releaseId: 'n1', commentId: 'c1' })
  expect(result.isCommentsOpen.value).toBe(false)
  await pass()
  expect(result.isCommentsOpen.value).toBe(true)
  // Clearing the id is how the comments are closed. Showing the page again doesn't bring it back,
  // as only `onLoad` reads the query.
  result.focusCommentId.value = ''
  hide()
  show()
  await pass()
  expect(result.isCommentsOpen.value).toBe(false)
})

it('asks nobody for sample data, nor without a story', async () => {
  const releaseId = DEMO_NOVEL_RELEASES[0]?.releaseId ?? ''
  // In order: a known sample, a sample mark on a story that is no sample, and an id that is blank
  // once trimmed.
  const phases = [
    open({ releaseId, visualSeed: '1' }),
    open({ releaseId: 'n1', visualSeed: '1' }),
    open({ releaseId: ' ' }),
  ].map((page) => page.seen())
  await pass()
  expect(phases).toMatchObject([
    { phase: 'ready', message: '' },
    { phase: 'empty', message: '' },
    { phase: 'empty', message: '缺少作品标识' },
  ])
  expect(app.server.calls).toEqual([])
})
