/*
 * Runs the stash of danmaku written before sign-in against an app opened for each test. The drafts
 * go in through one function and come out by scope key or by the home feed's own call, and the
 * tests compare what is handed back. All of them share one module-level stash, so the order of
 * calls within a test matters.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { openAccountApp, type AccountApp } from '../../../../tests/support/account-app'
import {
  consumeDanmakuLoginIntent,
  consumeHomeDanmakuLoginIntent,
  discardHomeDanmakuLoginIntent,
  stashDanmakuLoginIntent,
} from './danmaku-login-intent'

let app: AccountApp
beforeEach(() => (app = openAccountApp()))
afterEach(() => {
  // The stash lives in the module and outlasts a test; consuming empties it under whatever key is
  // given.
  consumeDanmakuLoginIntent('')
  app.close()
})

const fromPlayer = { scopeKey: 'vod:r1:e1', draft: '', returnRoute: '/pages/consume/player?releaseId=r1' }
const homeTarget = { releaseId: 'r1', feedType: 'follow', positionSeconds: 4.5 } as const
const fromHome = { scopeKey: 'home:video:r1:m1', draft: '好看', returnRoute: '/pages/consume/home', homeTarget }

it('keeps a draft for the video that it was written for', async () => {
  await stashDanmakuLoginIntent(fromPlayer)
  expect(app.opened).toEqual([
    'navigate /pages/auth/login?gate=1&redirect=%2Fpages%2Fconsume%2Fplayer%3FreleaseId%3Dr1',
  ])
  // Asking for e2 finds no match but still empties the stash, so e1 gets null right after and the
  // draft has to be stashed again.
  expect(consumeDanmakuLoginIntent('vod:r1:e2')).toBeNull()
  expect(consumeDanmakuLoginIntent('vod:r1:e1')).toBeNull()
  await stashDanmakuLoginIntent(fromPlayer)
  expect(consumeDanmakuLoginIntent('vod:r1:e1')).toEqual(fromPlayer)
})

it('gives the home feed its own drafts only', async () => {
  await stashDanmakuLoginIntent(fromPlayer)
  // The player's draft has no homeTarget, so the home calls return before they touch it.
  discardHomeDanmakuLoginIntent()
  expect(consumeHomeDanmakuLoginIntent()).toBeNull()
  expect(consumeDanmakuLoginIntent(fromPlayer.scopeKey)).toEqual(fromPlayer)
  await stashDanmakuLoginIntent(fromHome)
  expect(consumeHomeDanmakuLoginIntent()).toEqual(fromHome)
  expect(consumeHomeDanmakuLoginIntent()).toBeNull()
})

it.each([
  [{ scopeKey: ' ' }, 'scopeKey must be non-empty'],
  [{ returnRoute: 'https://evil.test/pages/' }, 'returnRoute must be a safe internal /pages route'],
  [{ returnRoute: '/pages/common/web?url=https://evil.test' }, 'returnRoute must be a safe internal /pages route'],
  [{ returnRoute: '/pages/consume/player', homeTarget }, 'invalid home danmaku return target'],
  [{ ...fromHome, homeTarget: { ...homeTarget, positionSeconds: -1 } }, 'invalid home danmaku return target'],
])('refuses %j and keeps what it had', async (change, message) => {
  await stashDanmakuLoginIntent(fromPlayer)
  // Decoding throws before the stash is assigned, so the earlier draft survives a refused one.
  await expect(stashDanmakuLoginIntent({ ...fromPlayer, ...change })).rejects.toThrow(message)
  expect(consumeDanmakuLoginIntent(fromPlayer.scopeKey)).toEqual(fromPlayer)
})
