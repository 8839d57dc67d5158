/*
 * Taps likes and favourites on a home page with a fake server, and checks the toast, the heart
 * with its number and how often the server was asked. Replies are kept by method and path, so a
 * test can change them between two taps. Work `a` starts with 7 likes and without the viewer's
 * own, `b` as liked.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { signOut } from '../../../../../tests/support/account-app'
import { sampleEntry } from '../../../../../tests/support/home-feed'
import {
  feedPage,
  openFeedApp,
  openHomePage,
  type FeedApp,
  type FeedReply,
  type HomePage,
} from '../../../../../tests/support/home-page'
import { fetchHomeFeedPage } from './home-feed-page'

const LIKES = 'POST /api/v1/likes'
const RELEASE = 'GET /api/v1/releases/a'
const lost: FeedReply = { status: 500, error: 'busy' }
const { publicContentCard: card } = sampleEntry('a')

let app: FeedApp
let page: HomePage

beforeEach(async () => {
  vi.useFakeTimers()
  app = openFeedApp()
  app.signIn('ana')
  app.server.pages = { '': feedPage([sampleEntry('a', { likeCount: 7 }), sampleEntry('b', { viewerLiked: true })]) }
  page = openHomePage()
  await pass(1000)
})
afterEach(() => {
  page.close()
  app.close()
  vi.useRealTimers()
})

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
/**
 * Without a state the reply confirms nothing, and the code has to look the work up.
 */
const written = (state?: string): FeedReply => ({ data: { interactionId: 'i1', state } })
const read = (viewerLiked: boolean): FeedReply => {
  const consumptionCapability = { kind: 'drama', state: 'ready', componentIds: [], episodeCount: 0 }
  return { data: { publicContentCard: card, consumptionCapability, viewerLiked } }
}
const tap = async (times = 1) => {
  // The taps aren't awaited, so a second one meets the first while it is still under way.
  for (let count = 0; count < times; count += 1) void page.feed.like(card)
  await pass(1000)
}
const heart = (place = 0) => {
  const item = page.feed.items.value[place]
  return item?.itemType === 'content' ? [item.viewerLiked, item.likeCount] : []
}
const asked = (call: string) => app.server.calls.filter(({ method, path }) => `${method} ${path}` === call).length

// Each row gives the reply to the write, the reply to the look-up, the toast, the heart with its
// number, and whether the like stays unconfirmed. It does so only in the last two rows, where
// neither reply settles it. In the fourth the look-up does, so the like is known to be off
// although the write failed.
it.each<[string, FeedReply, FeedReply, string, [boolean, number], boolean]>([
  ['is confirmed', written('enabled'), lost, '已点赞', [true, 8], false],
  ['is not confirmed, but found', written(), read(true), '已点赞', [true, 8], false],
  ['gets lost, but took effect', lost, read(true), '已点赞', [true, 8], false],
  ['gets lost before it arrives', lost, read(false), '点赞结果未知，请刷新后重试', [false, 7], false],
  ['is answered with something else', written('archived'), lost, '暂时无法确认点赞状态，请重试', [false, 7], true],
  ['gets lost with the whole connection', lost, lost, '点赞结果未知，请刷新后重试', [false, 7], true],
])('tells the truth when a like %s', async (_name, write, state, toast, shown, isOpen) => {
  app.server.answers[LIKES] = () => write
  app.server.answers[RELEASE] = () => state
  await tap()
  expect([app.toast(), heart(), page.feed.interactionUnconfirmed('a', 'like')]).toEqual([toast, shown, isOpen])
})

it('looks first when nobody knows how the last tap ended, and writes nothing then', async () => {
  app.server.answers[LIKES] = () => lost
  await tap()
  // The first tap has left the state unknown. The second only reads, so the writes stay at one and
  // the toast tells what was found.
  app.server.answers[RELEASE] = () => read(false)
  await tap()
  expect([app.toast(), asked(LIKES), page.feed.interactionUnconfirmed('a', 'like')]).toEqual(['当前未点赞', 1, false])
})

it('names the work whose like has failed once its viewer looks at another one', async () => {
  app.server.answers[LIKES] = () => lost
  void page.feed.like(card)
  // The viewer moves on before the reply arrives, so the failure can't rely on the card beside it.
  page.feed.onActiveIndex(1)
  await pass(1000)
  expect(app.toast()).toBe(`《${card.title}》：点赞结果未知，请刷新后重试`)
})

it('sends a double tap once, and takes a like back without counting below nothing', async () => {
  app.server.answers[LIKES] = ({ body }) => written(body.enabled ? 'enabled' : 'disabled')
  await tap(2)
  expect([asked(LIKES), heart()]).toEqual([1, [true, 8]])
  const other = sampleEntry('b').publicContentCard
  void page.feed.like(other)
  await pass(1000)
  expect([app.toast(), heart(1)]).toEqual(['已取消点赞', [false, 0]])
})

it('shows that it has heard the tap until the server answers', async () => {
  app.server.answers[LIKES] = () => written('enabled')
  const isPending = () => page.feed.interactionPending('a', 'like')
  void page.feed.like(card)
  // The heart isn't changed in advance: it stays at 7 until the server has confirmed the like.
  expect([isPending(), heart()]).toEqual([true, [false, 7]])
  await pass(1000)
  expect([isPending(), heart()]).toEqual([false, [true, 8]])
})

it('keeps quiet when somebody else is signed in by the time the answer comes, and asks guests to sign in', async () => {
  app.server.answers[LIKES] = () => written('enabled')
  void page.feed.like(card)
  // The session changes while the reply is on its way, so it belongs to nobody who is still there.
  app.restart()
  app.signIn('ben')
  await pass(1000)
  expect(app.toast()).toBeUndefined()
  page.show()
  await pass(1000)
  expect(heart()).toEqual([false, 7])

  app.restart()
  // Nobody is signed in after the restart, so the tap asks for a login under the name of the
  // action and sends no request.
  void page.feed.favorite(card)
  expect([page.feed.loginAction.value, asked('POST /api/v1/favorites')]).toEqual(['收藏', 0])
})

it('shows a guest who signs in their own likes on the works that were there before', async () => {
  page.close()
  signOut()
  app.server.pages = { '': feedPage([sampleEntry('a', { likeCount: 7 }), sampleEntry('b', { likeCount: 2 })]) }
  app.server.answers[RELEASE] = () => read(true)
  const { publicContentCard } = sampleEntry('b')
  app.server.answers['GET /api/v1/releases/b'] = () => ({ data: { ...(read(true).data as object), publicContentCard } })
  page = openHomePage()
  await pass(1000)
  page.hide()
  app.signIn('ana')
  await pass(1000)
  page.show()
  await pass(1000)
  // Only `a` is on stage, so only its like has been read. Its number stays 7, because it included
  // the like before. `b` waits for its turn.
  expect([heart(), heart(1)]).toEqual([
    [true, 7],
    [false, 2],
  ])
  // The film on stage gets a new address, with the page that it came from. The number has counted the viewer's like all along.
  app.server.pages = { '': feedPage([sampleEntry('b', { likeCount: 2, viewerLiked: true })]) }
  void fetchHomeFeedPage('recommend')
  await pass(1000)
  expect(heart(1)).toEqual([true, 2])
  page.feed.onActiveIndex(1)
  await pass(1000)
  // Coming on stage reads `b` as well, and its like still isn't counted a second time, which would
  // give 3.
  expect(heart(1)).toEqual([true, 2])
})
