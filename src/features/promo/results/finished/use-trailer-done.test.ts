import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openFeedApp, type FeedApp } from '../../../../../tests/support/home-page'
import { closePageSetups, openPageSetup } from '../../../../../tests/support/page-setup'
import { sampleVideo } from '../test-video'
import { useTrailerDone } from './use-trailer-done'

let app: FeedApp
beforeEach(() => {
  vi.useFakeTimers()
  app = openFeedApp()
  app.server.latencyMs = 0
  app.signIn('lin')
})
afterEach(() => {
  closePageSetups()
  app.close()
  vi.useRealTimers()
})

const OTHER_CUT = '原制作的成片暂不可播放，请返回重新检查'
const NOT_READY = '成片暂不可用，请返回查看处理进度'

// An empty message is the mark of success: the last check expects showSuccess exactly when the
// message is ''. 'other' differs from the id of the sample's cut, so that case is turned down
// before the video is shown.
it.each<[string, Record<string, string>, object, string]>([
  ['the film that was made', { finalMediaId: 'cut' }, {}, ''],
  ['another cut', { finalMediaId: 'other' }, {}, OTHER_CUT],
  ['a film without an address', {}, { vodState: 'transcoding' }, NOT_READY],
  ['a film that was never saved', {}, { draftSequence: 0 }, NOT_READY],
  ['no film at all', { assetId: '' }, {}, '缺少宣发视频信息，请返回我的作品重新进入'],
])('tells of success only for what is there: %s', async (_name, query, changes, message) => {
  app.server.answers['GET /api/v1/promo-videos/v1'] = () => ({ data: sampleVideo(changes) })
  const { view } = openPageSetup(useTrailerDone, { assetId: 'v1', ...query }).result
  expect(view.value.loading).toBe(true)
  await vi.advanceTimersByTimeAsync(10)
  const { loading, statusMessage, showSuccess } = view.value
  expect([loading, statusMessage, showSuccess]).toEqual([false, message, message === ''])
})

// 12.34 is rounded as 123.4 to 123 and gives 12.3, while 44.96 is rounded to 450 tenths and gives
// 45 without a trailing zero. The 0 case holds only if the reading turns 0 into null, since null
// alone is worded as unknown.
it.each([
  [45, '45 秒'],
  [12.34, '12.3 秒'],
  [44.96, '45 秒'],
  [0, '时长待确认'],
])('writes %s seconds as %s', async (finalCutDurationSeconds, text) => {
  app.server.answers['GET /api/v1/promo-videos/v1'] = () => ({ data: sampleVideo({ finalCutDurationSeconds }) })
  const { view } = openPageSetup(useTrailerDone, { assetId: 'v1' }).result
  await vi.advanceTimersByTimeAsync(10)
  expect(view.value.context.durationLabel).toBe(text)
})
