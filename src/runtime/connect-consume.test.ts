/*
 * Connects the share feature as the app does and reads works and interviews from a test server.
 * The clock is fake, so each test first lets the lazy imports settle and then moves the time on
 * until the answer has come.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { resolveShareContent } from '@/features/share/share-card-content'
import { shareConnections } from '@/features/share/share-connections'
import { sampleEntry } from '../../tests/support/home-feed'
import { openFeedApp, type FeedApp } from '../../tests/support/home-page'
import { connectConsume } from './connect-consume'

let app: FeedApp
beforeEach(() => {
  vi.useFakeTimers()
  app = openFeedApp()
  connectConsume()
})
afterEach(() => {
  delete shareConnections.fetchRelease
  delete shareConnections.fetchPremiere
  delete shareConnections.fetchInterviewTitle
  app.close()
  vi.useRealTimers()
})

// The share card and the direct call ask for the same work before either has an answer, yet the
// server may see one request. Its answer holds only likeCount: 1200 becomes 1.2k, and the two
// missing figures become dashes.
it('reads a shared work once, and shows it also when nobody can tell how it is watched', async () => {
  const publicContentCard = { ...sampleEntry('rain').publicContentCard, contentKind: 'drama' }
  app.server.answers['GET /api/v1/releases/rain'] = () => ({ data: { publicContentCard, likeCount: 1200 } })
  const reading = resolveShareContent({ kind: 'release', id: 'rain', url: '', route: '' })
  const owner = shareConnections.fetchRelease?.('rain')
  await vi.dynamicImportSettled()
  await vi.advanceTimersByTimeAsync(1000)
  const { available, posterStats } = await reading
  expect([available, posterStats?.map(({ value }) => value)]).toEqual([true, ['1.2k', '—', '—']])
  expect(await owner).toMatchObject({ releaseId: 'rain' })
  expect(app.server.calls).toHaveLength(1)
})

// Both rows get the same interview and title from the server and differ only in inviteState, so
// the second title has to come from the app itself.
it.each([
  ['active', '外婆的那通电话'],
  ['revoked', '分享内容暂不可查看'],
])('names the interview of an invitation only while it can be answered: %s', async (inviteState, title) => {
  const interview = { interviewId: 'call', title: '外婆的那通电话', questions: [], state: 'open' }
  app.server.answers['GET /api/v1/interview-invites/phone'] = () => ({ data: { ...interview, inviteState } })
  const reading = resolveShareContent({ kind: 'interview', id: 'phone', url: '', route: '/pages/h5/h5-accept' })
  await vi.dynamicImportSettled()
  await vi.advanceTimersByTimeAsync(1000)
  expect((await reading).title).toBe(title)
})
