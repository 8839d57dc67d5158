/*
 * Mounts the delivery screen and follows the requests it sends until a video can be played. The
 * stubbed fetch notes each request in a shared list and answers with whatever the shared video
 * holds at that moment, so assigning it changes what the server says. Time passes only through the
 * fake timers. The list is emptied before each test, and open sets the video before mounting,
 * since the first request goes out at once.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import * as identity from '@/features/account/login-identity'
import PromoFinalDelivery from './PromoFinalDelivery.vue'

const asked: string[] = []
let video: object

beforeEach(() => {
  vi.useFakeTimers()
  asked.length = 0
  vi.stubGlobal('fetch', async (address: string, init?: RequestInit) => {
    // A request with an idempotency key is noted by that key, others by the end of their path, so
    // one list shows retries and reads in their order.
    const key = new Headers(init?.headers).get('Idempotency-Key')
    asked.push(key ?? new URL(address).pathname.replace('/api/v1/promo-videos/', ''))
    return new Response(JSON.stringify({ data: video }))
  })
  vi.spyOn(identity, 'getConsumerLoginIdentity').mockReturnValue({ userId: 'owner' } as never)
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  vi.useRealTimers()
})

/**
 * Matches the asset, owner and medium of the delivery that open passes in, so it counts as the
 * right film unless a test overrides a field.
 */
const cut = (more: object) => ({ assetId: 'video', ownerUserId: 'owner', finalCutMediaId: 'cut', ...more })

async function open(first: object) {
  video = first
  const screen = mount(PromoFinalDelivery, {
    props: {
      active: true,
      title: '雨停之前',
      ownerId: 'owner',
      receivingBusy: false,
      receivingError: '',
      delivery: { state: 'stored', asset_id: 'video', media_id: 'cut' } as const,
      pointsStatus: '',
    },
  })
  await flushPromises()
  return screen
}
const pass = async (ms: number) => {
  await vi.advanceTimersByTimeAsync(ms)
  await flushPromises()
}

it('asks every ten seconds until the video can be played, and only while it is on show', async () => {
  // Ready without an address still counts as preparing, so the screen has to ask again.
  const screen = await open(cut({ vodState: 'ready' }))
  await pass(10_000)
  expect(asked).toEqual(['video', 'video/vod:refresh'])
  await screen.setProps({ active: false })
  await pass(30_000)
  expect([asked.length, screen.text().includes('正在准备播放')]).toEqual([2, true])

  video = cut({ vodState: 'ready', assetUrl: 'https://media.tavlo.test/cut.mp4' })
  // Showing the page again starts with a plain read at once, not with a refresh ten seconds later.
  await screen.setProps({ active: true })
  await flushPromises()
  expect([asked.at(-1), screen.get('h2').text()]).toEqual(['video', '成片可以播放'])
  screen.unmount()
})

it('goes on with its own waiting when the page has read the same delivery again', async () => {
  const screen = await open(cut({ vodState: 'transcoding' }))
  const readAgain = () => screen.setProps({ delivery: { state: 'stored', asset_id: 'video', media_id: 'cut' } })
  // Nine seconds, the same delivery again, then one more second: had the waiting begun anew, a
  // second plain read would be in the list and the refresh would be missing.
  await pass(9000)
  await readAgain()
  video = cut({ vodState: 'ready', assetUrl: 'https://media.tavlo.test/cut.mp4' })
  await pass(1000)
  await readAgain()
  expect([asked, screen.get('h2').text()]).toEqual([['video', 'video/vod:refresh'], '成片可以播放'])
  screen.unmount()
})

// The key ends in medium, generation and attempt: a failed attempt 2 gives cut:5:3, and without an
// attempt it starts with 1. Without a generation there is nothing to retry, so the button only
// checks again.
it.each([
  ['a failure that can be retried', { vodState: 'failed', vodAttempt: 2, mediaGeneration: 5 }, 'cut:5:3'],
  ['a first failure', { vodState: 'failed', mediaGeneration: 5 }, 'cut:5:1'],
  ['a failure without a generation', { vodState: 'failed' }, null],
  ['the film of somebody else', { vodState: 'ready', ownerUserId: 'other' }, null],
])('offers what helps after %s', async (_, more, retry) => {
  const screen = await open(cut(more))
  const button = screen.findAll('button').at(-1)
  expect([screen.get('h2').text(), button?.text()]).toEqual(['暂时无法播放成片', retry ? '重试播放准备' : '重新检查'])
  await button?.trigger('click')
  await flushPromises()
  expect(asked.slice(1)).toEqual(retry ? [`promo-vod-retry:video:${retry}`, 'video'] : ['video'])
  screen.unmount()
})
