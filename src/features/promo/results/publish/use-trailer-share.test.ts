/*
 * Runs the publishing page against a fake server with fake timers, covering cover saving, handing
 * in and leaving halfway. Tests change the shared video to decide what the next read returns, and
 * latencyMs to keep a request on its way while something else happens. Time moves only when a test
 * advances it, so the order of the awaits and of the changes to video and latencyMs matters.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openFeedApp, type FeedApp, type FeedReply } from '../../../../../tests/support/home-page'
import { closePageSetups, openPageSetup } from '../../../../../tests/support/page-setup'
import { onWorkListsChanged } from '@/features/create/works/work-lists-changed'
import { sampleVideo } from '../test-video'
import { useTrailerShare } from './use-trailer-share'

const PATH = '/api/v1/promo-videos/v1'
const CENTER = '/pages/trailer/promo-share-center?assetId=v1'

let app: FeedApp
let video: FeedReply
beforeEach(() => {
  vi.useFakeTimers()
  app = openFeedApp()
  app.server.latencyMs = 0
  app.signIn('lin')
  video = { data: sampleVideo() }
  // Reads video anew on each call, so assigning it in a test changes what later reads give.
  app.server.answers[`GET ${PATH}`] = () => video
})
afterEach(() => {
  closePageSetups()
  app.close()
  vi.useRealTimers()
})

/**
 * Ten milliseconds let requests without latency finish, while those with a latency of 100 stay
 * under way.
 */
const pass = () => vi.advanceTimersByTimeAsync(10)
const submissions = () => app.server.calls.filter(({ path }) => path === `${PATH}/submit`)

async function open() {
  const { result, show } = openPageSetup(useTrailerShare, { assetId: 'v1' })
  await pass()
  return {
    comeBack(): Promise<unknown> {
      show()
      return pass()
    },
    view: result.view,
    selectOriginal: result.selectOriginalCover,
    save: result.saveInfo,
    // Time has to advance while the submission runs, since awaiting it alone would leave the fake
    // timers standing still.
    submit: () => Promise.all([result.submitForReview(), pass()]),
  }
}

it('hands a video in as it stands, and shows it as handed in afterwards', async () => {
  video = { data: sampleVideo({ reviewStatus: 'rejected', reviewReason: '画面模糊' }) }
  app.server.answers[`POST ${PATH}/submit`] = () => ({ data: { submissionId: 's1', state: 'pending' } })
  const { view, submit } = await open()
  expect(view.value.statusMessage).toBe('审核未通过：画面模糊')
  await submit()
  // The sequence is the one the video was read with, and the owner's id goes along as the
  // confirmation.
  expect(submissions()[0]?.body).toEqual({
    expectedDraftSequence: 3,
    declaredAiUsage: 'yes',
    submitterConfirmationId: 'lin',
  })
  expect([app.opened, view.value.reviewing, view.value.statusMessage]).toEqual([[CENTER], true, ''])
})

it('lets a video be handed in again that was rejected while its owner looked elsewhere', async () => {
  video = { data: sampleVideo({ reviewStatus: 'reviewing' }) }
  const { view, comeBack } = await open()
  video = { status: 503, error: 'upstream' }
  await comeBack()
  // A failed read after coming back leaves the review on show and puts no error in its place.
  expect([view.value.reviewing, view.value.statusMessage]).toEqual([true, ''])
  video = { data: sampleVideo({ reviewStatus: 'rejected', reviewReason: '画面模糊' }) }
  await comeBack()
  expect([view.value.canPublish, view.value.statusMessage]).toEqual([true, '审核未通过：画面模糊'])
})

it('believes the newest answer, not the one that comes last', async () => {
  video = { data: sampleVideo({ reviewStatus: 'reviewing' }) }
  const { view, comeBack } = await open()
  app.server.latencyMs = 100
  await comeBack()
  app.server.latencyMs = 0
  video = { data: sampleVideo({ reviewStatus: 'rejected' }) }
  // This second read starts later but is back within the ten milliseconds, while the first still
  // waits out its 100. When the slow one arrives it is no longer current and is dropped.
  await comeBack()
  await vi.advanceTimersByTimeAsync(100)
  expect(view.value).toMatchObject({ canPublish: true, reviewing: false })
})

it('finds out whether the server has it before anything is handed in again', async () => {
  // The 502 leaves open whether the video arrived, and the reads that should settle it fail with
  // 503 from here on.
  app.server.answers[`POST ${PATH}/submit`] = () => {
    video = { status: 503, error: 'upstream' }
    return { status: 502, error: 'bad gateway' }
  }
  const listsToldOf = vi.fn()
  const stopHearing = onWorkListsChanged(listsToldOf)
  const { submit } = await open()
  await submit()
  expect([app.toast(), app.opened]).toEqual(['还不知道有没有提交，请稍后重试', []])
  video = { data: sampleVideo({ reviewStatus: 'reviewing' }) }
  // The fresh read shows the video under review, so the page treats it as handed in and goes on to
  // the share centre. The count stays at one POST, and the lists are told once.
  await submit()
  expect([submissions().length, app.opened]).toEqual([1, [CENTER]])
  expect(listsToldOf.mock.calls).toEqual([[['promos']]])
  stopHearing()
})

// The video has no cover of its own at first; the pending poster is enough to allow publishing.
// Restoring it raises the sequence from 3 to 4, and the order must carry 4, which it does because
// the video is read again after the cover is saved.
it('saves the chosen cover first, and hands the video in with it', async () => {
  const own = { originalCoverMediaId: 'c0', originalCoverUrl: '/c0.jpg' }
  video = { data: sampleVideo({ ...own, coverMediaId: null }) }
  app.server.answers[`POST ${PATH}/cover:restore`] = () => {
    video = { data: sampleVideo({ ...own, coverMediaId: 'c0', draftSequence: 4 }) }
    return { data: { mediaId: 'c0', coverLabel: '海报' } }
  }
  app.server.answers[`POST ${PATH}/submit`] = () => ({ data: { submissionId: 's1', state: 'pending' } })
  const { selectOriginal, submit } = await open()
  selectOriginal()
  await submit()
  expect([submissions()[0]?.body.expectedDraftSequence, app.toast(), app.opened]).toEqual([4, undefined, [CENTER]])
})

it('hands a video in with the cover that was still on its way when its page was opened again', async () => {
  const own = { originalCoverMediaId: 'c0', originalCoverUrl: '/c0.jpg' }
  video = { data: sampleVideo(own) }
  app.server.answers[`POST ${PATH}/submit`] = () => ({ data: { submissionId: 's1', state: 'pending' } })
  const first = await open()
  first.selectOriginal()
  // Set after the first page has loaded, so that the restore is slow and outlives the page that
  // began it.
  app.server.latencyMs = 100
  app.server.answers[`POST ${PATH}/cover:restore`] = () => ({ data: { mediaId: 'c0', coverLabel: '海报' } })
  void first.save()
  await pass()
  closePageSetups()
  app.server.latencyMs = 0
  const { view, submit } = await open()
  await submit()
  // The reopened page has found the earlier save and counts as saving, so this submission returns
  // before sending anything.
  expect([view.value.saving, submissions()]).toEqual([true, []])
  video = { data: sampleVideo({ ...own, coverMediaId: 'c0', draftSequence: 4 }) }
  // The restore ends within this time, and the page then reads the video again, which gives it the
  // poster and sequence 4.
  await vi.advanceTimersByTimeAsync(100)
  expect(view.value).toMatchObject({ saving: false, originalCover: true })
  await submit()
  expect(submissions()[0]?.body.expectedDraftSequence).toBe(4)
})

it('says at once why a video was refused', async () => {
  app.server.answers[`POST ${PATH}/submit`] = () => ({ status: 422, error: '片名里有广告' })
  const { submit } = await open()
  await submit()
  expect([app.toast(), app.opened]).toEqual(['片名里有广告', []])
})

// Closing the page does not stop the request. A refusal now names the video, because the toast
// appears away from its page, while the test above gets the bare reason. No share centre opens in
// either case.
it.each([
  ['tells the lists of works', { data: { submissionId: 's1', state: 'pending' } }, [[['promos']]], undefined],
  ['names it when it is refused', { status: 422, error: '片名里有广告' }, [], '《先导预告》：片名里有广告'],
])('hands a video in although its owner leaves at once, and %s', async (_name, answer, told, toast) => {
  app.server.answers[`POST ${PATH}/submit`] = () => answer
  const listsToldOf = vi.fn()
  const stopHearing = onWorkListsChanged(listsToldOf)
  const { submit } = await open()
  const submitting = submit()
  closePageSetups()
  await submitting
  expect([submissions().length, listsToldOf.mock.calls, app.opened, app.toast()]).toEqual([1, told, [], toast])
  stopHearing()
})

it('shows as handed in what its owner comes back to while that is still under way', async () => {
  app.server.answers[`POST ${PATH}/submit`] = () => ({ data: { submissionId: 's1', state: 'pending' } })
  const { submit } = await open()
  app.server.latencyMs = 100
  const submitting = submit()
  closePageSetups()
  // The read before handing in takes the first 100 milliseconds, so at 110 the POST is still on
  // its way.
  await vi.advanceTimersByTimeAsync(110)
  app.server.latencyMs = 0
  const { view } = await open()
  // The server still gives the old state at this point, so the new page offers publishing until
  // the POST is answered.
  expect(view.value.canPublish).toBe(true)
  video = { data: sampleVideo({ reviewStatus: 'reviewing' }) }
  // The POST succeeds and the lists are told; the new page listens for that and reads the video
  // again.
  await vi.advanceTimersByTimeAsync(100)
  await submitting
  expect(view.value).toMatchObject({ canPublish: false, reviewing: true })
})

// A name of 14 characters just passes. The transcoding row has a good name and a cover, so it gets
// the general message. A published video has no problem to show, because its review no longer
// offers publishing.
it.each([
  [{ title: '十四个字的名字刚刚好可以发布' }, true, undefined],
  [{ title: '十五个字的名字就已经不能再发布了' }, false, '作品名不超过 14 个字'],
  [{ title: '一' }, false, '作品名至少 2 个字'],
  [{ coverMediaId: null }, false, '请先上传封面'],
  [{ vodState: 'transcoding' }, false, '作品暂时无法发布，请返回查看进度'],
  [{ reviewStatus: 'published' }, false, undefined],
])('lets a video with %j be published: %s', async (changes, canPublish, problem) => {
  video = { data: sampleVideo(changes) }
  const { view } = await open()
  expect([view.value.canPublish, view.value.problem]).toEqual([canPublish, problem])
})
