/*
 * Opens the setup of the promo video page against an imitation server with two answers, one for
 * the release and one for the preview. Tests exchange these between loads, let fake time pass, and
 * compare what the page then shows. They cover refused and unfit releases, broken previews,
 * leaving and coming back, changes of the signed-in user, and the two ways of closing the player.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { sampleEntry, samplePreview } from '../../../../tests/support/home-feed'
import { openFeedApp, type FeedApp, type FeedReply } from '../../../../tests/support/home-page'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { usePromoVideoPage } from './use-promo-video-page'

const card = { ...sampleEntry('p1').publicContentCard, contentKind: 'promo_video', title: '先导预告' }
const consumptionCapability = {
  kind: 'promo_video',
  state: 'ready',
  reasonCode: null,
  componentIds: [],
  episodeCount: 0,
}
/**
 * The changes go into the card, so a single field such as contentKind can make an otherwise
 * fitting release unfit.
 */
const releaseOf = (changes: object = {}): FeedReply => ({
  data: { publicContentCard: { ...card, ...changes }, consumptionCapability, publishedAt: null },
})
/**
 * A 500 is not among the statuses that count as gone, so the page offers a retry.
 */
const TROUBLE: FeedReply = { status: 500, error: 'boom' }

let app: FeedApp
let release: FeedReply
let preview: FeedReply
beforeEach(() => {
  vi.useFakeTimers()
  app = openFeedApp()
  release = releaseOf()
  preview = { data: samplePreview('p1') }
  // Functions, so that each request reads the variable anew and a test can exchange the answer
  // between two loads.
  app.server.answers['GET /api/v1/releases/p1'] = () => release
  app.server.answers['GET /api/v1/releases/p1/promo-preview'] = () => preview
})
afterEach(() => {
  closePageSetups()
  app.close()
  vi.useRealTimers()
})

const pass = (ms = 1000) => vi.advanceTimersByTimeAsync(ms)

async function open(query: Record<string, string> = {}) {
  const page = openPageSetup(usePromoVideoPage, { releaseId: 'p1', ...query })
  await pass()
  const { video, canPlay } = page.result
  return {
    ...page,
    // Reads the refs at each call, so one page can be looked at before and after a change. The
    // message about the details goes before the one about playback.
    seen: () => ({
      phase: video.value.phase,
      title: video.value.card?.title,
      notice: video.value.message || video.value.playbackMessage,
      canPlay: canPlay.value,
      hasVideo: video.value.videoUrl !== null,
    }),
  }
}
const NOTHING = { phase: 'empty', title: undefined, canPlay: false, hasVideo: false }

// The preview stays intact and the query asks for playing, so the release alone is what prevents
// it. The statuses 404 and 401 count as gone, while the wrong kind and the private card count as
// foreign.
it.each<[string, () => FeedReply, string]>([
  ['a withdrawn video', () => ({ status: 404, error: 'gone' }), '视频已下架或暂不可访问'],
  ['a video for members, to guests', () => ({ status: 401, error: 'unauthorized' }), '视频已下架或暂不可访问'],
  ['a story', () => releaseOf({ contentKind: 'novel' }), '该作品不是可查看的宣发视频'],
  ['a private video', () => releaseOf({ availability: 'private' }), '该作品不是可查看的宣发视频'],
])('never plays %s, even when its preview is there', async (_name, answer, notice) => {
  release = answer()
  const page = await open({ play: '1' })
  expect(page.seen()).toEqual({ ...NOTHING, notice })
})

it.each<[string, FeedReply, string]>([
  ['can not be had', TROUBLE, '播放资源暂不可用，请重试'],
  ['can not be read', { data: { ...samplePreview('p1'), sources: [] } }, '播放资源暂不可用，请重试'],
])('tells about the video also when its preview %s', async (_name, answer, notice) => {
  preview = answer
  const page = await open()
  expect(page.seen()).toEqual({ phase: 'ready', title: '先导预告', notice, canPlay: false, hasVideo: false })
})

it('keeps what it shows while the server is in trouble, and plays again after a retry', async () => {
  release = TROUBLE
  const page = await open()
  expect(page.seen()).toMatchObject({ phase: 'error', notice: '详情暂时无法加载，请重试' })
  release = releaseOf()
  page.result.load()
  await pass()
  // Set before the page is shown again, since showing it loads anew. The first failure had nothing
  // to keep and gave 'error'; this one leaves the title and the phase as they were and only stops
  // playback.
  release = TROUBLE
  page.hide()
  page.show()
  await pass()
  expect(page.seen()).toMatchObject({ phase: 'ready', title: '先导预告', notice: '详情暂时无法加载，请重试' })
  expect(page.seen().canPlay).toBe(false)
})

it('goes on where the viewer left, and from the start when the video was made anew', async () => {
  const page = await open({ play: '1' })
  const { video, rememberPlace } = page.result
  const leaveAndReturn = async () => {
    page.hide()
    expect(video.value.videoUrl).toBeNull()
    // The player that goes away reports its beginning once more.
    rememberPlace(0)
    page.show()
    await pass()
    return video.value.startSeconds
  }
  rememberPlace(12.5)
  expect(await leaveAndReturn()).toBe(12.5)
  // Another generation means another video, so the remembered 12.5 s no longer apply.
  preview = { data: { ...samplePreview('p1'), generation: 2 } }
  expect(await leaveAndReturn()).toBe(0)
})

it('plays on for a guest who becomes known, and shows nothing more of somebody who leaves', async () => {
  const page = await open()
  page.result.play()
  const { videoUrl } = page.result.video.value
  // Emptied so that the count at the end covers only what the sign-in causes.
  app.server.calls.length = 0
  release = releaseOf({ title: '预告' })
  // If the page took over this preview, playing would stop; the address staying the same shows
  // that it keeps the one it has.
  preview = { data: { ...samplePreview('p1'), sources: [] } }
  app.signIn('ana')
  const seen = () => [page.result.isOverlayShown.value, page.result.video.value.videoUrl, page.seen().canPlay]
  // Looked at before any time passes, so even a short interruption would be seen.
  expect(seen()).toEqual([true, videoUrl, true])
  await pass()
  expect([seen(), page.seen().title]).toEqual([[true, videoUrl, true], '预告'])
  // Only the release's path ends in '/p1'; the preview's ends in '/promo-preview'. The sign-in may
  // load the release just once.
  expect(app.server.calls.filter(({ path }) => path.endsWith('/p1'))).toHaveLength(1)

  preview = { data: samplePreview('p1') }
  app.restart()
  // Again without waiting: the old video must be gone before the new answers arrive.
  expect([page.seen().phase, page.result.isOverlayShown.value]).toEqual(['loading', false])
  await pass()
  expect(page.seen()).toMatchObject({ phase: 'ready', canPlay: true })
})

it('closes its player, but leaves the page that only plays', async () => {
  const detail = await open()
  detail.result.play()
  detail.result.closePlayer()
  expect(detail.result.isOverlayShown.value).toBe(false)
  const player = await open({ play: '1' })
  player.result.closePlayer()
  player.result.openDetail()
  // Closing the player over the details adds no entry. With play=1 the player is the page itself,
  // so closing it goes back.
  expect(app.opened).toEqual(['back', '/pages/consume/promo-video-detail?releaseId=p1'])
})
