/*
 * Drives the creators lookup through a feed app with a fake server, whose answers are keyed by
 * method and path. The tests cover the two requests that follow each other, first the release and
 * then its author's profile, and what is listed when either fails. Timers are fake, so a test
 * starts `load` and then moves the clock until the answers are in.
 */
import { effectScope } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { sampleEntry } from '../../../../tests/support/home-feed'
import { getAccountState } from '@/features/account/account-state'
import { openFeedApp, type FeedApp, type FeedReply } from '../../../../tests/support/home-page'
import { invalidateProfileCache } from '../content/public-profile'
import { useCreators } from './use-creators'

const consumptionCapability = { kind: 'drama', state: 'ready', reasonCode: null, componentIds: [], episodeCount: 0 }

let app: FeedApp
let release: FeedReply
beforeEach(() => {
  vi.useFakeTimers()
  app = openFeedApp()
  // The server's answer reads this variable at each request, so a test can swap the reply between
  // two calls.
  release = { data: { publicContentCard: sampleEntry('d1').publicContentCard, consumptionCapability } }
  app.server.answers['GET /api/v1/releases/d1'] = () => release
})
afterEach(() => {
  // The profile cache outlives a single test, and a profile left in it would spare the next test
  // its request.
  invalidateProfileCache('u1')
  app.close()
  vi.useRealTimers()
})

const profile = { publicUserId: '123456789', displayName: '晚晚', avatarUrl: 'https://media.tavlo.test/a.jpg' }

// The first row logs in while the profile is being answered. In the second, 503 is a passing
// failure: the name comes from the card, but the user id stays.
it.each([
  ['the guest becomes known meanwhile', () => (getAccountState().login('ben'), { data: profile }), '晚晚'],
  ['their profile cannot be read just now', () => ({ status: 503, error: 'down' }), '林晚'],
])('leads to the author though %s', async (_what, answer, name) => {
  app.server.answers['GET /api/v1/profiles/u1'] = answer
  const { creators, load } = effectScope().run(useCreators) ?? {}
  // Not awaited, because the promise may need the fake clock to move before it can settle.
  void load?.('d1', 'token')
  await vi.advanceTimersByTimeAsync(1000)
  expect(creators?.value.list).toMatchObject([{ name, userId: 'u1' }])
})

it('lists the author after a retry, with a way to the profile when there is one', async () => {
  const { creators, load } = effectScope().run(useCreators) ?? {}
  const ask = async () => {
    void load?.('d1', 'token')
    await vi.advanceTimersByTimeAsync(1000)
    return creators?.value
  }
  const told = release
  release = { status: 500, error: 'boom' }
  expect(await ask()).toEqual({ list: [], isLoading: false, message: '主创资料暂不可用', isRetryable: true })
  release = told
  // No profile answer is set up yet, so the name is the card's and there is no user id to open.
  expect((await ask())?.list).toEqual([{ name: '林晚', role: '作者', userId: '', avatarUrl: null }])
  app.server.answers['GET /api/v1/profiles/u1'] = () => ({ data: profile })
  expect((await ask())?.list).toEqual([{ name: '晚晚', role: '作者', userId: 'u1', avatarUrl: profile.avatarUrl }])
  // The first call is the release request, which must carry the share token.
  expect(app.server.calls[0]?.query).toEqual({ t: 'token' })
})
