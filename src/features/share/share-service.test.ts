/*
 * Checks one share from request to outcome, first through dispatchNativeShare with a phone made of
 * plain functions, then through shareWithTimeout with its timer. The phone records each card it
 * receives, so a test can prove that no other app was called. Several cases flip isCurrent at a
 * chosen moment to imitate a sign-out during a share. The reading of failures is tested here as
 * well.
 */
import { afterEach, expect, it, vi } from 'vitest'
import type { ShareRuntime } from '@/platform/share'
import { classifyShareFailure, type ShareOutcome, type ShareRequest } from './share-outcome'
import { dispatchNativeShare, shareWithTimeout } from './share-service'

/**
 * The blanks are deliberate input: title and link must arrive trimmed, and a summary of blanks
 * must count as empty.
 */
const card: ShareRequest = {
  channel: 'wechat-chat',
  title: ' 雨夜 ',
  summary: ' ',
  href: ' https://share.tavlo.example/pages/h5/share-page?id=1 ',
}

function phone(changes: Partial<ShareRuntime> = {}) {
  const cards: object[] = []
  // Serves both ways of sharing: it keeps the card, reports that the share was taken, and
  // resolves.
  const take = async (shared: object, onInvoked?: () => void) => {
    cards.push(shared)
    onInvoked?.()
  }
  const runtime: ShareRuntime = {
    platform: 'app',
    getShareProviders: async () => ['weixin'],
    share: take,
    shareWithSystem: take,
    ...changes,
  }
  return { cards, runtime }
}

// Runs after a failed test too, so faked timers don't reach the next one.
afterEach(() => void vi.useRealTimers())

it('hands a card with the logo to WeChat, and a plain text to the system', async () => {
  const { cards, runtime } = phone()
  expect(await dispatchNativeShare(card, runtime)).toEqual({ kind: 'handed_off', channel: 'wechat-chat' })
  expect(await dispatchNativeShare({ ...card, channel: 'system' }, runtime)).toMatchObject({ kind: 'handed_off' })
  // WeChat gets the logo because the request has no image. The system gets the title as its
  // summary because the trimmed summary is empty.
  expect(cards).toMatchObject([
    { scene: 'WXSceneSession', title: '雨夜', imageUrl: '/static/lumo-logo.png' },
    { type: 'text', summary: '雨夜', href: card.href.trim() },
  ])
})

// The browser case also has a broken link, which shows that the platform is checked before the
// link.
it.each<[string, Partial<ShareRuntime>, Partial<ShareRequest>, string]>([
  ['in a browser', { platform: 'web' }, { href: 'nonsense' }, 'app_only'],
  ['with a broken link', {}, { href: 'http://share.tavlo.example/' }, 'invalid_link'],
  ['without WeChat', { getShareProviders: async () => [] }, {}, 'wechat_unavailable'],
  [
    'when the phone does not say who can share',
    { getShareProviders: () => Promise.reject(new Error('no')) },
    {},
    'wechat_unavailable',
  ],
])('calls no other app %s', async (_name, changes, request, reasonCode) => {
  const { cards, runtime } = phone(changes)
  expect(await dispatchNativeShare({ ...card, ...request }, runtime)).toMatchObject({ reasonCode })
  expect(cards).toEqual([])
})

it('shares nothing for somebody who has signed out while the phone was asked', async () => {
  let isCurrent = true
  const { cards, runtime } = phone({
    getShareProviders: async () => {
      // The first check has passed by now, so only the check after the providers are known can
      // stop this share.
      isCurrent = false
      return ['weixin']
    },
  })
  expect(await dispatchNativeShare(card, runtime, () => isCurrent)).toMatchObject({ reasonCode: 'context_changed' })
  expect(cards).toEqual([])
})

it('counts what another app has taken, but reports it to nobody who has signed in since', async () => {
  let isCurrent = true
  const counted: string[] = []
  const { runtime } = phone({
    async shareWithSystem(_card, onInvoked) {
      onInvoked?.()
      // The sign-out comes after the phone has taken the share; earlier, the onInvoked hook would
      // not run at all.
      isCurrent = false
    },
  })
  const hooks = {
    onInvoked() {
      counted.push('invoked')
      // A hook that throws must neither turn the share into a failure nor keep onHandedOff from
      // running.
      throw new Error('a counter that fails')
    },
    onHandedOff: () => void counted.push('handed off'),
  }
  const outcome = await dispatchNativeShare({ ...card, channel: 'system' }, runtime, () => isCurrent, hooks)
  expect(outcome).toMatchObject({ reasonCode: 'context_changed' })
  expect(counted).toEqual(['invoked', 'handed off'])
})

it.each([
  ['share:fail cancel', 'cancelled'],
  [{ errMsg: '用户取消了操作' }, 'cancelled'],
  [new Error('Canceled by user'), 'cancelled'],
  [{ code: '-2' }, 'cancelled'],
  ['fail while cancelling', 'failed'],
  [undefined, 'failed'],
])('reads the failure %o as %s', (failure, kind) => {
  // "fail while cancelling" counts as a failure because only the complete words for a cancelled
  // share match.
  expect(classifyShareFailure(failure).kind).toBe(kind)
})

it('tells when the other app does not answer, and takes one share at a time', async () => {
  vi.useFakeTimers()
  const told: string[] = []
  const service = shareWithTimeout({
    // This promise never settles, so only the time limit can end the share. The limit of -1 is not
    // positive and gives way to the default of 15 seconds.
    invoke: () => new Promise<ShareOutcome>(() => undefined),
    notify: (text) => told.push(text),
    timeoutMs: -1,
  })
  const first = service.share('system', card)
  expect(await service.share('system', card)).toMatchObject({ reasonCode: 'share_pending' })
  await vi.advanceTimersByTimeAsync(15_000)
  expect(await first).toMatchObject({ reasonCode: 'native_share_timeout' })
  // One message, not two: the call that was refused as pending returns its outcome without
  // notifying.
  expect(told).toEqual(['分享应用未响应，请重试或复制链接'])
  expect(service.pending.value).toBe(false)
})
