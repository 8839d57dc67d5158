import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openFeedApp, type FeedApp, type FeedReply } from '../../../../../tests/support/home-page'
import { closePageSetups, openPageSetup } from '../../../../../tests/support/page-setup'
import { sampleVideo } from '../test-video'
import { offerLocalPreview } from './local-preview'
import { useTrailerGenerating } from './use-trailer-generating'

const PATH = '/api/v1/promo-videos/v1'

let app: FeedApp
let video: FeedReply
beforeEach(() => {
  vi.useFakeTimers()
  app = openFeedApp()
  app.server.latencyMs = 0
  app.signIn('lin')
  video = { data: sampleVideo({ vodState: 'transcoding' }) }
  // Looks `video` up at each call, so a later assignment changes the answer without registering it
  // again.
  app.server.answers[`GET ${PATH}`] = () => video
})
afterEach(() => {
  closePageSetups()
  app.close()
  vi.useRealTimers()
})

const pass = (ms = 10) => vi.advanceTimersByTimeAsync(ms)
const countReads = () => app.server.calls.filter(({ path }) => path === PATH).length

it('asks until the film is ready, not after it was left, and again when somebody comes back', async () => {
  const { result: trailer, hide, show } = openPageSetup(useTrailerGenerating, { assetId: 'v1' })
  expect(trailer.view.value.headline).toBe('正在转码宣发视频…')
  await pass(4010)
  // One read goes out at opening and two more follow within the 4010 ms.
  expect(countReads()).toBe(3)
  trailer.leave()
  hide()
  await pass(10_000)
  expect(countReads()).toBe(3)
  video = { data: sampleVideo() }
  show()
  await pass(10_000)
  // The return brings a single read. It finds the film ready, which ends the polling, so the rest
  // of the ten seconds adds none.
  expect([countReads(), trailer.view.value.phase]).toEqual([4, 'ready'])
})

it('retries one failure under one key, however often it is pressed', async () => {
  video = { data: sampleVideo({ vodState: 'failed', vodAttempt: 2 }) }
  const keys: (string | null)[] = []
  const send = globalThis.fetch
  vi.stubGlobal('fetch', (url: string, init: RequestInit) => {
    if (url.endsWith('vod:retry')) keys.push(new Headers(init.headers).get('Idempotency-Key'))
    return send(url, init)
  })
  const { result: trailer } = openPageSetup(useTrailerGenerating, { assetId: 'v1' })
  await pass()
  await Promise.all([trailer.retry(), trailer.retry(), pass()])
  // Two presses give one key, because the second finds the first still running. The key ends in 3,
  // the attempt after the vodAttempt of 2 that the film reported.
  expect([keys, app.toast()]).toEqual([['promo-vod-retry:v1:cut:1:3'], '重试转码失败，请稍后重试'])

  // The server has heard it, and its answer is lost.
  app.server.answers[`POST ${PATH}/vod:retry`] = () => {
    video = { data: sampleVideo() }
    return { status: 502, error: 'upstream' }
  }
  await Promise.all([trailer.retry(), pass()])
  // The film still reported attempt 2 after the first failure, so the second press names attempt 3
  // again and the key is the same. The read that follows the lost answer finds the film ready, so
  // the page goes on as after a success.
  expect([keys[1], trailer.view.value.phase]).toEqual([keys[0], 'ready'])
})

it('believes that a retry of which nobody has heard has failed only when the film says so', async () => {
  video = { data: sampleVideo({ vodState: 'failed' }) }
  const { result: trailer, hide, show } = openPageSetup(useTrailerGenerating, { assetId: 'v1' })
  await pass()
  // Both the retry and the look after it fail, so nothing tells whether the retry took effect. The
  // page then says that it can't read the progress and shows no failure toast.
  app.server.answers[`POST ${PATH}/vod:retry`] = () => {
    video = { status: 502, error: 'upstream' }
    return { status: 502, error: 'upstream' }
  }
  await Promise.all([trailer.retry(), pass()])
  expect([app.toast(), trailer.view.value.message]).toEqual([undefined, '处理进度暂时读不到，正在重试…'])
  trailer.leave()
  hide()
  show()
  video = { data: sampleVideo({ vodState: 'failed' }) }
  // Polling resumes on return although the last known state is 'failed', since the retry is still
  // open. The first readable answer settles it and clears the message.
  await pass(3000)
  expect(trailer.view.value).toMatchObject({ phase: 'failed', message: '' })
})

it('tells an owner who has left that the film can not be made ready again', async () => {
  video = { data: sampleVideo({ vodState: 'failed' }) }
  const { result: trailer, close } = openPageSetup(useTrailerGenerating, { assetId: 'v1' })
  await pass()
  app.server.answers[`POST ${PATH}/vod:retry`] = () => ({ status: 409, error: 'vod_retry_exhausted' })
  // Not awaited, so that the page is closed while the request is still under way.
  void trailer.retry()
  close()
  await pass()
  expect(app.toast()).toBe('宣发视频：重试转码失败，请稍后重试')
})

it('gives the uploaded file back when the film is ready', async () => {
  const release = vi.fn()
  offerLocalPreview({ assetId: 'v1', tempFilePath: '/v1.mp4', release })
  const { result: trailer } = openPageSetup(useTrailerGenerating, { assetId: 'v1' })
  await pass()
  expect([trailer.view.value.localPath, release.mock.calls.length]).toEqual(['/v1.mp4', 0])
  video = { data: sampleVideo() }
  await pass(2000)
  // The read that finds the film ready also lets go of the file, exactly once.
  expect([trailer.view.value.localPath, release.mock.calls.length]).toEqual([undefined, 1])
})
