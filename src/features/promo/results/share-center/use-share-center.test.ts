/*
 * Runs the share center's setup against a fake server and a fake clock. A test sets what the
 * server answers, opens the page, lets time pass, and then looks at the view, the toasts and the
 * pages that were opened. Answers and clock are shared through `app`, which is made anew for every
 * test.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import { messages } from '@/platform/messages/message-state'
import { sampleEntry } from '../../../../../tests/support/home-feed'
import { openFeedApp, type FeedApp } from '../../../../../tests/support/home-page'
import { closePageSetups, openPageSetup } from '../../../../../tests/support/page-setup'
import { sampleVideo } from '../test-video'
import { useShareCenter } from './use-share-center'

const VIDEO = 'GET /api/v1/promo-videos/v1'
const PRIVATE = { state: 'private', preview: { assetId: 's1', title: '外婆的信' } }

let app: FeedApp
let video: object
beforeEach(() => {
  vi.useFakeTimers()
  app = openFeedApp()
  app.server.latencyMs = 0
  app.signIn('lin')
  video = sampleVideo()
  // `video` is read at each request, so a test that assigns another one changes the next answer.
  app.server.answers[VIDEO] = () => ({ data: video })
})
afterEach(() => {
  closePageSetups()
  messages.setDrawn(false)
  app.close()
  vi.useRealTimers()
})

const pass = (ms = 10) => vi.advanceTimersByTimeAsync(ms)
/**
 * Goes by the path alone and would count a DELETE as well; the test that uses it sends none.
 */
const countReads = () => app.server.calls.filter(({ path }) => path === '/api/v1/promo-videos/v1').length

async function open(query: Record<string, string> = {}) {
  const page = openPageSetup(useShareCenter, { assetId: 'v1', ...query })
  await pass()
  return { ...page, center: page.result, view: page.result.view }
}

// ' -' after a label stands for a disabled action.
it.each([
  ['draft', ['继续创作 -', '发布视频'], true],
  ['rejected', ['继续创作 -', '发布视频'], true],
  ['reviewing', ['审核中 -'], false],
  ['approved', ['待发布 -'], false],
  ['archived', ['状态待确认 -'], false],
  ['published', ['分享好友'], false],
])('offers what can be done with a video that is %s', async (reviewStatus, actions, canDelete) => {
  video = sampleVideo({ reviewStatus, releaseId: reviewStatus === 'published' ? 'r1' : null })
  const { view } = await open()
  expect(view.value.actions.map(({ label, disabled }) => label + (disabled ? ' -' : ''))).toEqual(actions)
  expect(view.value.canDeletePromo).toBe(canDelete)
})

it('asks three times for an address that is missing, says so, and takes that back when it comes', async () => {
  // The first load isn't news and counts no miss. Polls at about 2, 4 and 6 seconds do, so the
  // message is still empty after 4 seconds and there after 6. The pending review keeps the polling
  // going beyond the third miss, which is how the address can still arrive.
  video = sampleVideo({ assetUrl: null, reviewStatus: 'pending' })
  const { view } = await open()
  await pass(4000)
  expect(view.value.statusMessage).toBe('')
  await pass(2000)
  expect(view.value.statusMessage).toBe('成片暂不可用，请稍后刷新')
  video = sampleVideo({ reviewStatus: 'approved' })
  await pass(2000)
  expect([view.value.statusMessage, view.value.assetUrl]).toEqual(['', 'https://media.test/v1.mp4'])
})

it('follows a review to its end, and only while it is on show', async () => {
  video = sampleVideo({ reviewStatus: 'reviewing' })
  const { view, hide, show } = await open()
  hide()
  await pass(10_000)
  // Only the read at opening: hiding has stopped the polling.
  expect(countReads()).toBe(1)
  show()
  await pass(2010)
  // Showing the page reads at once, the second read, and the poll 2 seconds later is the third.
  // The extra 10 ms leave room for the answer that starts the polling.
  expect(countReads()).toBe(3)
  video = sampleVideo({ reviewStatus: 'published', releaseId: 'r1' })
  await pass(10_000)
  // The fourth read brings the end of the review, so the rest of the 10 seconds adds none.
  expect([countReads(), view.value.published]).toEqual([4, true])
})

it('goes on with the film and the covers that it shows while news of the video bring other addresses of them', async () => {
  const sendAddresses = (until: number) => {
    const card = { ...sampleEntry('s1').publicContentCard, contentKind: 'novel', coverMediaId: 'c2' }
    video = sampleVideo({
      reviewStatus: 'pending',
      assetUrl: `https://media.test/v1.mp4?until=${until}`,
      coverUrl: `/c1.jpg?${until}`,
      originalStory: { state: 'ready', card: { ...card, coverUrl: `https://media.test/c2.jpg?${until}` } },
    })
  }
  sendAddresses(1)
  const { center, view } = await open({ play: '1' })
  sendAddresses(2)
  await pass(2000)
  const { assetUrl, coverUrl, originalStory } = view.value
  const storyCover = originalStory?.state === 'ready' ? originalStory.card.coverUrl : ''
  const addresses = [assetUrl, center.watching.previewUrl.value, coverUrl, storyCover]
  // The last digit tells which answer an address came from. Only `assetUrl` moves on to 2; the
  // running preview keeps the address it began with, and both covers keep theirs because their
  // `coverMediaId` is the same.
  expect(addresses.map((url) => url?.at(-1)).join('')).toBe('2111')
})

it.each<[string, (center: ReturnType<typeof useShareCenter>) => void, string[]]>([
  ['leaves after watching', (center) => center.watching.close(), ['back']],
  ['stays to read about it', (center) => center.watching.showDetail(), []],
])('lets whoever came to watch: %s', async (_name, end, opened) => {
  const { center } = await open({ play: '1' })
  end(center)
  expect([center.watching.previewUrl.value, app.opened]).toEqual(['', opened])
})

it('leads back from a video that was to be watched and cannot be', async () => {
  // The sample still has its `assetUrl`, so this also expects that the address isn't played while
  // the video is being transcoded.
  video = sampleVideo({ vodState: 'transcoding' })
  await open({ play: '1' })
  expect([app.toast(), app.opened]).toEqual(['视频暂不可播放，请稍后重试', ['back']])
})

it('shows a private story to its owner alone', async () => {
  video = sampleVideo({ originalStory: PRIVATE })
  const { view } = await open()
  expect(view.value.originalStory).toEqual(PRIVATE)
  // The page stays open here, so the story it already holds has to go. The page opened next must
  // not take it up at all.
  app.signIn('chen')
  expect(view.value.originalStory).toBeUndefined()
  const { view: others } = await open()
  expect(others.value.originalStory).toBeUndefined()
})

it.each([
  ['先导预告', '先导预告'],
  ['', '宣发视频'],
])('tells an owner who has left the page that a video is still there: "%s"', async (title, name) => {
  video = sampleVideo({ title })
  messages.setDrawn(true)
  // `slice(4)` cuts off 'GET ' and leaves the path.
  app.server.answers[`DELETE ${VIDEO.slice(4)}`] = () => ({ status: 503, error: 'promo_delete_busy' })
  const { center, close } = await open()
  void center.deletePromo()
  messages.state.modals[0]?.answer('confirmed')
  // Lets the confirmed deletion start before the page closes; its answer comes only afterwards.
  await nextTick()
  close()
  await pass()
  expect(app.toast()).toBe(`《${name}》：上传正在收尾，请稍后重试`)
})

it('keeps what it shows when a later answer fails', async () => {
  const { view, center } = await open()
  app.server.answers[VIDEO] = () => ({ status: 500, error: 'boom' })
  // `load` waits for an answer that comes by the fake clock, so time has to pass alongside it.
  await Promise.all([center.load(), pass()])
  expect([view.value.hydrateFailed, view.value.title]).toEqual([false, '先导预告'])
})

it('leads on from a deleted video, though the first answer was lost and the owner looked elsewhere', async () => {
  messages.setDrawn(true)
  const { view, center, hide, show } = await open()
  const remove = async () => {
    void center.deletePromo()
    messages.state.modals[0]?.answer('confirmed')
    await pass()
  }
  app.server.answers[`DELETE ${VIDEO.slice(4)}`] = () => ({ status: 503, error: 'promo_delete_busy' })
  await remove()
  expect(view.value.deletionFailure).toBe('上传正在收尾，请稍后重试')

  // The answer to the deletion is lost, and from then on reading the video fails too, so the
  // outcome stays unknown.
  app.server.answers[`DELETE ${VIDEO.slice(4)}`] = () => {
    app.server.answers[VIDEO] = () => ({ status: 502, error: 'upstream' })
    return { status: 502, error: 'upstream' }
  }
  await remove()
  expect(view.value.deletionFailure).toBe('还不知道有没有删除，请稍后再试')

  app.server.answers[`DELETE ${VIDEO.slice(4)}`] = app.server.answers[VIDEO] = () => ({ status: 404, error: 'gone' })
  // With 100 ms for each answer, the load hears 404 at 100 and the deletion goes out again by
  // itself. The page is hidden at 110, before the second answer at 200, so the redirect has to
  // wait for `show`.
  app.server.latencyMs = 100
  void center.load()
  await pass(110)
  hide()
  await pass(100)
  expect(app.opened).toEqual([])
  show()
  await pass()
  expect(app.opened).toEqual(['/pages/me/my-novels'])
})
