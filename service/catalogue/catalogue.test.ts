// @vitest-environment node
import { randomUUID } from 'node:crypto'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { decodeFeedEnvelope } from '@/features/consume/content/feed-envelope'
import type { FeedContentItem } from '@/features/consume/content/feed-item'
import { fetchPlaybackDescriptor } from '@/features/consume/content/fetch-playback-descriptor'
import { decodeHomePreviewDescriptor } from '@/features/consume/content/playback-descriptor'
import { fetchReleaseConsumption } from '@/features/consume/content/release-consumption'
import { answer } from '../index'

/**
 * Set anew before each test and sent along by ask as a header, so no test names the world of
 * another.
 */
let worldName: string

/**
 * Takes a path as well as a full address, since descriptors hold both. On the media host,
 * /videos/a/720p.mp4 becomes /media/videos/a/720p.mp4, and the query stays because it carries the
 * signature.
 */
const ask = (address: string, init: RequestInit = {}): Promise<Response> => {
  const { pathname, search, hostname } = new URL(address, 'http://localhost')
  const path = hostname === 'media.tavlo.test' ? `/media${pathname}` : pathname
  const request = new Request(`http://localhost${path}${search}`, init)
  request.headers.set('x-service-world', worldName)
  return answer(request, { isLocal: true })
}

async function read(path: string, token?: string): Promise<unknown> {
  const response = await ask(path, token ? { headers: { Authorization: `Bearer ${token}` } } : {})
  const { data, error } = (await response.json()) as { data?: unknown; error?: { code: string } }
  // A refusal comes back as its bare code, so a test can compare it with a string.
  return data ?? error?.code
}

async function signIn(name: string): Promise<string> {
  // Signing in takes two steps: the development route gives the body that the refresh route wants,
  // and only the refresh reply holds the access token.
  const body = JSON.stringify({ ...((await read(`/dev/sign-in?as=${name}`)) as object), clientChannel: 'native' })
  const response = await ask('/api/v1/auth/refresh', {
    method: 'POST',
    body,
    headers: { 'Content-Type': 'application/json' },
  })
  return ((await response.json()) as { data: { accessToken: string } }).data.accessToken
}

const readFeed = async (query = '', token?: string) => decodeFeedEnvelope(await read(`/api/v1/feed?${query}`, token))
const isContent = (item: { itemType: string }): item is FeedContentItem => item.itemType === 'content'

async function readWholeFeed() {
  const pages = [await readFeed('feed_type=recommend&limit=5')]
  // The first page holds 5 entries and the later ones 10, which shows that a cursor doesn't depend
  // on the limit it was made with. The loop ends when the newest page has no cursor.
  for (let cursor = pages[0]?.envelope.nextCursor; cursor; cursor = pages.at(-1)?.envelope.nextCursor) {
    pages.push(await readFeed(`feed_type=recommend&limit=10&cursor=${cursor}`))
  }
  return pages
}

beforeEach(() => {
  worldName = randomUUID()
  // Only Date is faked, so awaited requests still finish. The clock stands still until a test
  // moves it, which makes the expiry checks exact to the millisecond.
  vi.useFakeTimers({ toFake: ['Date'] })
  // The app's own calls reach the local back end.
  vi.stubGlobal('fetch', (address: string, init: RequestInit) => ask(address, init))
})
afterEach(() => void vi.useRealTimers())

it('pages through a feed of every kind, all of it readable and as of one moment', async () => {
  const pages = await readWholeFeed()
  const items = pages.flatMap((page) => page.items)
  expect(pages.flatMap((page) => page.decodeIssues)).toEqual([])
  expect(new Set(pages.map(({ envelope }) => envelope.asOf)).size).toBe(1)
  // An entry skipped between two pages would leave this set smaller than the total that the first
  // page announced.
  expect(new Set(items.map(({ feedItemId }) => feedItemId)).size).toBe(pages[0]?.envelope.total)
  expect(items.length).toBeGreaterThanOrEqual(40)
  const kinds = items.map((item) => item.publicContentCard?.contentKind ?? 'ad')
  expect(new Set(kinds)).toEqual(new Set(['drama', 'novel', 'promo_video', 'ad']))
  // Novels carry no preview playback, so they alone may be unavailable. A drama or promo video in
  // this set means that its descriptor couldn't be used.
  const unplayable = items.filter(isContent).filter((item) => item.previewAvailability === 'unavailable')
  expect(new Set(unplayable.map((item) => item.publicContentCard.contentKind))).toEqual(new Set(['novel']))
})

it('renews the addresses of a page, and refuses those and the cursor when their time is over', async () => {
  const { nextCursor } = (await readFeed('limit=5')).envelope
  // Reads the same page each time, because the cursor stays the same.
  const readVideos = async () =>
    (await readFeed(`limit=10&cursor=${nextCursor}`)).items.filter(isContent).flatMap(({ previewPlayback }) => {
      // Takes out the parts that change with each reading, so that the rest can be compared as a
      // whole. The fallback only lets null be taken apart; such items are dropped in the next
      // step.
      const { sources, expiresAt, firstFramePath, ...video } = previewPlayback ?? { sources: [] }
      return previewPlayback ? [{ video, url: sources[0]?.url ?? '', expiresAt, firstFramePath }] : []
    })
  const first = await readVideos()
  // At nine minutes the first addresses have a minute left. The second reading gets new ones,
  // which run until minute nineteen.
  vi.advanceTimersByTime(9 * 60_000)
  const second = await readVideos()
  expect(second.map(({ video }) => video)).toEqual(first.map(({ video }) => video))
  const statusOf = async (address = '') => (await ask(address)).status
  expect([await statusOf(first[0]?.url), await statusOf(first[0]?.firstFramePath)]).toEqual([200, 200])
  // Now it is minute ten: the first addresses end exactly here, while those of the second reading
  // still work.
  vi.advanceTimersByTime(60_000)
  expect([await statusOf(first[0]?.url), await statusOf(first[0]?.firstFramePath)]).toEqual([403, 403])
  expect(await statusOf(second[0]?.url)).toBe(200)
  // A later expiry written into the address by hand no longer fits its signature.
  expect(await statusOf(second[0]?.url.replace(/until=\d/, 'until=9'))).toBe(403)
  // This makes fifteen minutes since the first page. The cursor must be younger than that, so it
  // is refused at the very limit.
  vi.advanceTimersByTime(5 * 60_000)
  expect(await read(`/api/v1/feed?cursor=${nextCursor}`)).toBe('invalid_cursor')
})

it('plays every episode of a drama, piece by piece, until its addresses are ended early', async () => {
  const release = await fetchReleaseConsumption('drama-seventh-key')
  if (!release.ok) throw new Error(release.message)
  const { componentIds } = release.data.capability
  expect([componentIds.length, release.data.originalStory?.state]).toEqual([79, 'ready'])
  // Index 78 is the last of the 79 episodes, so a list of components that is cut short fails here.
  const episode = await fetchPlaybackDescriptor('drama-seventh-key', componentIds[78] ?? '')
  if (!episode.ok) throw new Error(episode.message)
  const { url = '' } = episode.data.sources.find(({ quality }) => quality === '540p') ?? {}
  const list = await (await ask(url)).text()
  // In an HLS playlist, lines with a leading # are tags or comments; the other lines that aren't
  // empty name the pieces.
  const pieces = list.split('\n').filter((line) => line && !line.startsWith('#'))
  expect(pieces.length * 2).toBeGreaterThanOrEqual(20)
  // Piece names may be relative, so they are resolved against the address of their playlist. Bytes
  // 4 to 7 of an MP4 box hold its type, and a fragment that starts with its header box reads moof
  // there.
  const askPiece = (address = '') => ask(new URL(address, url).href, { headers: { Range: 'bytes=4-7' } })
  expect(await (await askPiece(pieces.at(-1))).text()).toBe('moof')

  const order = JSON.stringify({ path: '/media/videos/*', does: 'expire' })
  // Ends the addresses of all videos at once, without moving the clock, so the 403 below can't
  // come from ordinary expiry.
  await ask('/dev/faults', { method: 'POST', body: order, headers: { 'Content-Type': 'application/json' } })
  expect((await askPiece(pieces[0])).status).toBe(403)
  // The clock has to move by a millisecond, so that the new addresses are made later than those
  // just ended.
  vi.advanceTimersByTime(1)
  const renewed = await fetchPlaybackDescriptor('drama-seventh-key', componentIds[78] ?? '')
  expect((await ask((renewed.ok && renewed.data.sources[0]?.url) || '')).status).toBe(200)
})

it('knows the viewer: what they follow, like and may earn points with', async () => {
  const token = await signIn('xiaoman')
  expect(await read('/api/v1/feed?feed_type=following')).toBe('unauthorized')
  const [followed] = (await readFeed('feed_type=following', token)).items.filter(isContent)
  const { releaseId = '' } = followed ?? {}
  const headers = { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' }
  await ask('/api/v1/likes', { method: 'POST', headers, body: JSON.stringify({ releaseId, enabled: true }) })
  const again = (await readFeed('feed_type=following', token)).items.filter(isContent)
  // Exactly one id may come back: the like has to reach the next reading, and no other followed
  // work may appear as liked.
  expect(again.filter(({ viewerLiked }) => viewerLiked).map((item) => item.releaseId)).toEqual([releaseId])

  const renew = () => read('/api/v1/feed/drama-umbrella/watch-preview', token).then(decodeHomePreviewDescriptor)
  // Every renewal hands out a grant of its own, even when the clock hasn't moved in between.
  const [first, second] = [await renew(), await renew()]
  expect(first.watchGrant?.token).toMatch(/./)
  expect(second.watchGrant?.token).not.toBe(first.watchGrant?.token)
})

it('counts wishes for a drama, until there is one', async () => {
  const token = await signIn('linwan')
  const wish = async (releaseId: string) => {
    const headers = { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' }
    const body = JSON.stringify({ releaseId, enabled: true })
    // Gives back the whole reply, since the checks below look at data in one case and at error in
    // the other.
    return (await ask('/api/v1/wishes', { method: 'POST', headers, body })).json()
  }
  const path = '/api/v1/wishes/me?release_id=story-bookshop'
  // The count is read beforehand, so the test holds whatever number of wishes the world starts
  // with.
  const before = (await read(path, token)) as { wishCount: number }
  expect(await wish('story-bookshop')).toMatchObject({ data: { wished: true, wishCount: before.wishCount + 1 } })
  expect(await read(path, token)).toMatchObject({ wished: true })
  expect(await wish('story-umbrella')).toMatchObject({ error: { code: 'wish_closed_by_adaptation' } })
})
