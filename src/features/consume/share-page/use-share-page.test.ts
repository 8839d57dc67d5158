/*
 * Runs the share page's setup against a posed server and a fake clock, and checks where a shared
 * link leads and what is left to see when it leads nowhere. A case sets the server's answers,
 * opens the page with the query of a link, lets time pass and reads the refs of the page next to
 * the list of pages the app opened. An answer is a function kept by route, so a case can swap it
 * between two loads. Closing the setups, the app and the fake clock after each case keeps one case
 * from reaching into the next.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { samplePreview, sampleEntry } from '../../../../tests/support/home-feed'
import { AS_OF, openFeedApp, type FeedApp, type FeedReply } from '../../../../tests/support/home-page'
import { pageNavigator } from '@/platform/page-host/host'
import { closePageSetups, openPageSetup, poseOpenPages } from '../../../../tests/support/page-setup'
import { useSharePage } from './use-share-page'

let app: FeedApp

beforeEach(() => {
  vi.useFakeTimers()
  app = openFeedApp()
})
afterEach(() => {
  closePageSetups()
  app.close()
  vi.useRealTimers()
})

/**
 * Moves the fake clock on and lets promises settle on the way, so a request that was started has
 * its answer when this returns.
 */
const pass = (ms = 1000) => vi.advanceTimersByTimeAsync(ms)

/**
 * The kind goes into both the card and the capability, so that the two agree; the changes come
 * last and can override the card alone.
 */
function releaseOf(contentKind: string, changes: object = {}): FeedReply {
  const publicContentCard = { ...sampleEntry('rain').publicContentCard, contentKind, ...changes }
  const consumptionCapability = { kind: contentKind, state: 'ready', componentIds: ['e1'], episodeCount: 1 }
  return { data: { publicContentCard, consumptionCapability, publishedAt: null } }
}

/** Opens a shared link. In the phone's build the page goes on to the work's own page, which the test's phone refuses. */
async function open(release: FeedReply, preview: FeedReply = { data: samplePreview('rain') }) {
  // Both answers must stand before the page opens, because its load handler asks for the release
  // at once.
  app.server.answers['GET /api/v1/releases/rain'] = () => release
  app.server.answers['GET /api/v1/releases/rain/promo-preview'] = () => preview
  // Gives both ids, so that the requests for rain show that releaseId wins over id. The token
  // holds characters that a query must escape: it is sent as a+b= and appears in an opened path as
  // a%2Bb%3D.
  const page = openPageSetup(useSharePage, { releaseId: 'rain', id: 'other', t: 'a+b=' })
  await pass()
  return { ...page, share: page.result }
}

it.each([
  ['drama', '/pages/consume/drama-detail'],
  ['promo_video', '/pages/consume/promo-video-detail'],
])('makes way for the page of a %s in the app, with the token of the link', async (kind, path) => {
  const { share } = await open(releaseOf(kind))
  expect(share.phase.value).toBe('ready')
  expect(app.opened).toEqual([`${path}?releaseId=rain&t=a%2Bb%3D`])
  expect(share.signInReturn.value).toBe(app.opened[0])
  expect(app.server.calls.find(({ path }) => path === '/api/v1/releases/rain')?.query.t).toBe('a+b=')
})

it('leads on who had gone to another page before it knew the way, and comes back', async () => {
  app.server.answers['GET /api/v1/releases/rain'] = () => releaseOf('drama')
  const { show } = openPageSetup(useSharePage, { releaseId: 'rain' })
  // Poses an empty page stack while the release is still being fetched. The answer then arrives,
  // but no page is opened.
  const stack = vi.spyOn(pageNavigator, 'stack').mockReturnValue([])
  await pass()
  expect(app.opened).toEqual([])
  stack.mockRestore()
  poseOpenPages()
  // The release was kept although the way was not taken, so showing the page is enough to lead on
  // without a second load.
  show()
  await pass()
  expect(app.opened).toEqual(['/pages/consume/drama-detail?releaseId=rain'])
})

it('knows what people say of a shared drama', async () => {
  const reviewStats = { averageRating: 4.5, ratingCount: 12, recommendPct: 90, reviewCount: 8 }
  const data = { items: [], nextCursor: null, asOf: AS_OF, total: 8, reviewStats }
  app.server.answers['GET /api/v1/comments'] = () => ({ data })
  const { share } = await open(releaseOf('drama'))
  expect(share.reviews.reviews.value).toMatchObject({ statistics: reviewStats, isLoaded: true })
})

it('stays with a link that opens nothing, and tries again', async () => {
  const { share } = await open({ status: 404, error: 'not_found' })
  expect([share.phase.value, app.opened]).toEqual(['error', []])
  app.server.answers['GET /api/v1/releases/rain'] = () => releaseOf('drama')
  share.load()
  await pass()
  expect([share.phase.value, app.opened.length]).toEqual(['ready', 1])
})

it.each<[string, FeedReply, string]>([
  ['that is refused', { status: 403, error: 'forbidden' }, '暂无可播宣发预览'],
  ['from a server in trouble', { status: 503, error: 'down' }, '播放资源暂不可用，请重试'],
])('plays no preview %s, and says so', async (_name, preview, message) => {
  const { share } = await open(releaseOf('promo_video'), preview)
  // The work itself is available, so playing is offered; the refusal comes to light when the
  // preview is asked for.
  expect(share.canPlay.value).toBe(true)
  share.play()
  await pass()
  expect([share.preview.opened.value, share.preview.message.value]).toEqual([null, message])
})

it('plays a preview that has just come, though its address seems to have ended', async () => {
  // The last argument puts the end of the address an hour behind the clock.
  const { share } = await open(releaseOf('promo_video'), { data: samplePreview('rain', 1, -3_600_000) })
  share.play()
  await pass()
  expect(share.preview.opened.value?.url).toContain('rain')
})

it('asks for no preview of a video that is not open to everybody', async () => {
  // The message is set by the load itself, without a call to play.
  const { share } = await open(releaseOf('promo_video', { availability: 'private' }))
  expect([share.canPlay.value, share.preview.message.value]).toEqual([false, '暂无可播宣发预览'])
})

it('opens nothing when the viewer has gone on before the preview came', async () => {
  const page = await open(releaseOf('promo_video'))
  page.share.play()
  // Hides the page while the preview is still on its way. The late answer must neither open it nor
  // leave the loading mark standing, and a later play must work as usual.
  page.hide()
  await pass()
  expect([page.share.preview.opened.value, page.share.preview.isLoading.value]).toEqual([null, false])
  page.show()
  page.share.play()
  await pass()
  expect(page.share.preview.opened.value?.url).toContain('/rain-1.mp4')
})
