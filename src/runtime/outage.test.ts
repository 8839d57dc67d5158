/*
 * Measures how often the app asks its server again, on a fresh phone with fake timers for each
 * test. Most cases count in phone.sent how many requests leave in a minute: first while all goes
 * well, then while the server refuses, then after it has recovered. LOOKS holds what runs for as
 * long as a page is open, STORY_LOOKS what waits for a story. The token test uses the same
 * stepping of time merely to let two hours go by.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { shallowRef } from 'vue'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { createDirectionLoop } from '@/features/create/tab/story/direction-loop'
import { createHandoffWatch } from '@/features/create/tab/writing/generation/handoff-watch'
import { createOpenOrders } from '@/features/create/tab/writing/generation/open-orders'
import { getStoryInboxStore } from '@/features/create/stories/inbox/story-inbox-store'
import { refreshInboxBadge, setInboxBadgeVisible } from '@/features/social/inbox/inbox-badge'
import { useTrailerGenerating } from '@/features/promo/results/generating/use-trailer-generating'
import { useChatThread } from '@/features/social/thread/use-chat-thread'
import { useWatchRoom } from '@/features/social/watch/use-watch-room'
import { openOwnPhone, type OwnPhone } from '../../tests/support/own-phone'

const MINUTE_MS = 60_000

let phone: OwnPhone
beforeEach(async () => {
  vi.useFakeTimers()
  phone = await openOwnPhone()
})
afterEach(() => {
  phone.close()
  vi.useRealTimers()
})

/** How many calls there are in the busiest of these minutes. */
async function countCalls(minutes: number): Promise<number> {
  // The peak counts and not the average, so a single burst of repeats can't hide among quiet
  // minutes. It takes at least one minute, as Math.max of nothing is -Infinity.
  const counts: number[] = []
  for (let minute = 0; minute < minutes; minute += 1) {
    const before = phone.sent.length
    // The async form lets promises settle between timers, so a request that follows an answer
    // falls into the right minute.
    await vi.advanceTimersByTimeAsync(MINUTE_MS)
    counts.push(phone.sent.length - before)
  }
  return Math.max(...counts)
}

/**
 * Without an order it is a plain GET, with one a POST. A list gives its first item, anything else
 * the data itself. An empty list gives the data too, where the wanted id is missing; hence the
 * defaults below.
 */
async function ask(path: string, order?: object): Promise<Record<string, string>> {
  const options = order && { method: 'POST', body: JSON.stringify(order) }
  const { data } = await getConsumerApiClient().request(`/api/v1/${path}`, options)
  const { items } = data as { items?: Record<string, string>[] }
  return items?.[0] ?? (data as Record<string, string>)
}

/** What is looked at again and again. Each gives the call that ends it. */
const LOOKS = {
  badge() {
    setInboxBadgeVisible(true)
    // Two tries a minute, since refreshInboxBadge doesn't repeat itself here.
    const timer = setInterval(() => void refreshInboxBadge(), MINUTE_MS / 2)
    return () => clearInterval(timer)
  },
  stories() {
    getStoryInboxStore().startObserving()
    return () => getStoryInboxStore().stopObserving()
  },
  async conversation() {
    const { conversationId = '' } = await ask('conversations')
    return phone.open(() => useChatThread(conversationId, () => true)).close
  },
  async 'watch room'() {
    const { releaseId } = await ask('feed')
    const { partyId = '' } = await ask('watch-parties', { releaseId })
    return phone.open(useWatchRoom, { partyId }).close
  },
  async 'promo video'() {
    await phone.signInAs('heqingshan')
    return phone.open(useTrailerGenerating, { assetId: 'promo-told-sewing-machine-1' }).close
  },
}

/**
 * One refusal names no time to wait, the other asks for 120 seconds, twice the minute that is
 * counted.
 */
const OUTAGES: { status: number; headers: Record<string, string> }[] = [
  { status: 503, headers: {} },
  { status: 429, headers: { 'Retry-After': '120' } },
]

it.each(
  Object.keys(LOOKS).flatMap((name) => OUTAGES.map((outage) => ({ name: name as keyof typeof LOOKS, ...outage }))),
)(
  'asks no more often for $name while a server answers with $status for an hour, and goes on when it works again',
  async ({ name, status, headers }) => {
    const stop = await LOOKS[name]()
    // What opening the page asks for falls into this minute and would otherwise raise the good
    // day's peak.
    await vi.advanceTimersByTimeAsync(MINUTE_MS)
    // The token is renewed once.
    const onGoodDay = await countCalls(20)
    const send = fetch
    // The call still goes through, so phone.sent goes on counting, but its real answer is thrown
    // away for the refusal. Each call needs a new Response, because a body can be read only once.
    vi.stubGlobal('fetch', async (address: string, init: RequestInit) => {
      await send(address, init)
      return new Response('{}', { status, headers })
    })
    const duringOutage = await countCalls(60)
    vi.stubGlobal('fetch', send)
    // A wait of 120 seconds that began just before the recovery may still be running, so these two
    // minutes aren't judged.
    await countCalls(2)
    const afterwards = await countCalls(3)
    stop()
    expect(duringOutage).toBeLessThanOrEqual(onGoodDay)
    expect(afterwards).toBeGreaterThan(1)
  },
)

it('answers the first tap of somebody whose token has ended while a server was busy for two hours', async () => {
  const stop = LOOKS.badge()
  const send = fetch
  for (const { status, headers } of OUTAGES) {
    vi.stubGlobal('fetch', async () => new Response('{}', { status, headers }))
    await countCalls(60)
  }
  // The timer ends before the server works again, so it can't renew the token ahead of the tap
  // below.
  stop()
  vi.stubGlobal('fetch', send)
  // So long at most a server is left alone that has refused to renew a token.
  await vi.advanceTimersByTimeAsync(MINUTE_MS)
  expect(await ask('auth/me')).toMatchObject({ publicUserId: '218604913' })
})

const always = () => true
const visit = {
  isActive: always,
  isFollowing: always,
  // Each capture gives a function that says the visit still holds, so no look stops because
  // somebody has left.
  capture: () => always,
  captureVisit: () => always,
  storyId: () => 'story',
  ownerId: () => 'owner',
} as never

/** What is looked at every few seconds while a story comes about. On a good day that is soon over. */
const STORY_LOOKS = {
  direction() {
    const loop = { id: 'loop', phase: 'processing' } as never
    const api = { fetchLoopById: () => ask('creation/loops/loop') }
    const findOwn = async () => ({ status: 'found', loop }) as const
    void createDirectionLoop(visit, api as never, { findOwn, mayCommit: always }).read()
  },
  order: () =>
    createOpenOrders(visit, { work: { isBusy: shallowRef(false) } as never, onBegun: vi.fn() }).note('story'),
  writing: () => createHandoffWatch(visit).follow({ storyId: 'story', nativeHandoffId: 'handoff' }),
}

it.each(Object.entries(STORY_LOOKS))(
  'asks but once a minute for the %s of a story that a server says nothing of',
  async (_name, begin) => {
    const send = vi.fn(async () => new Response('{}', { status: 429, headers: { 'Retry-After': '120' } }))
    vi.stubGlobal('fetch', send)
    const { close } = phone.open(() => [begin()])
    await countCalls(10)
    // The first ten minutes may hold the quick early tries. Only the record is cleared; the
    // refusing answer stays in place.
    send.mockClear()
    await countCalls(10)
    close()
    // Nine to twelve calls in ten minutes: about one a minute, with room for where the first one
    // falls. Too few would mean that the look has given up.
    expect(send.mock.calls.length).toBeGreaterThan(8)
    expect(send.mock.calls.length).toBeLessThan(13)
  },
)
