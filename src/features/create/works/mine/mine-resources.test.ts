/*
 * Runs the cache on fake time against a stub that answers after 10 ms and writes each request into
 * `asked`. The tests of the cache move the clock between two events, then compare which requests
 * went out and what there is to show. `open` remembers each cache for the clean-up. Only the last
 * test goes through the sign-in state, with real timers.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getAccountState } from '@/features/account/account-state'
import { createPageCache, type PageCache } from '@/platform/page-cache'
import { storage } from '@/platform/storage'
import { openAccountApp, signInAs, signOut } from '../../../../../tests/support/account-app'
import type { MineStoriesPage, MineStoryItem } from '../mine-stories'
import { notifyWorkListsChanged } from '../work-lists-changed'
import { createMineResourceCache, type MineResourceCache } from './mine-resource-cache'
import { MINE_RESOURCES, type MineResourceKind, type MineResources } from './mine-resource-kinds'
import { getMineResources } from './mine-resources'
import { mergeStories } from './stories-pages'

const story = (assetId: string, facts: Partial<MineStoryItem> = {}): MineStoryItem => ({
  assetId,
  kind: 'novel',
  title: assetId,
  summary: '',
  tags: [],
  itemCount: 1,
  visibility: 'private_draft',
  reviewState: 'unsubmitted',
  visualStatus: 'unpublished',
  confirmedVersionId: 'v1',
  releasePreset: null,
  coverUrl: null,
  coverMediaId: null,
  publishedReleaseId: null,
  publishedVersionId: null,
  publishedAt: null,
  stats: { likeCount: 0, viewCount: 0, playCount: 0 },
  ...facts,
})

/** Three pages of stories; of everything else there is nothing. */
const pages: Record<string, MineStoriesPage> = {
  first: { items: [story('a1'), story('a2')], nextCursor: 'c2', cursors: [] },
  c2: { items: [story('a3')], nextCursor: 'c3', cursors: [] },
  c3: { items: [story('a4')], nextCursor: null, cursors: [] },
}

const asked: string[] = []
const server = {
  pages,
  hasFailed: false,
  hasMovedOn: false,
  load: async (kind: MineResourceKind, cursor = 'first'): Promise<unknown> => {
    // Noted before the wait, so a request that is given up later still counts.
    asked.push(kind === 'novels' ? `novels ${cursor}` : kind)
    await new Promise((resolve) => setTimeout(resolve, 10))
    if (server.hasFailed) throw new Error('down')
    return kind === 'novels' ? server.pages[cursor] : []
  },
}

const opened: MineResourceCache[] = []
function open(cache: PageCache = createPageCache()): MineResourceCache {
  const resources = createMineResourceCache({
    accountId: 'lin',
    isCurrent: () => true,
    cache,
    load: <Kind extends MineResourceKind>(kind: Kind, _signal: AbortSignal, cursor?: string) =>
      server.load(kind, cursor) as Promise<MineResources[Kind]>,
    checkStatuses: async () => {
      asked.push('statuses')
      return server.hasMovedOn
    },
    validate: (kind, data) => MINE_RESOURCES[kind].canShowCopy(data, 'lin'),
  })
  opened.push(resources)
  return resources
}

const pass = (ms: number): Promise<unknown> => vi.advanceTimersByTimeAsync(ms)
const titles = (resources: MineResourceCache) => resources.state('novels').data?.items.map(({ title }) => title)

beforeEach(() => {
  vi.useFakeTimers()
  localStorage.clear()
  asked.length = 0
  Object.assign(server, { pages, hasFailed: false, hasMovedOn: false })
})
afterEach(async () => {
  // Disposing starts to drop the copies without waiting; `pass(0)` lets that run on before real
  // timers return. The last test has already left fake time, hence the check.
  for (const resources of opened.splice(0)) resources.dispose()
  if (vi.isFakeTimers()) await pass(0)
  vi.useRealTimers()
})

it('asks once for what is fresh, and shows the phone’s copy after a start', async () => {
  const first = open()
  first.show()
  void first.ensure('novels')
  await pass(20)
  await first.ensure('novels')
  expect(asked).toEqual(['profile', 'novels first'])

  server.hasFailed = true
  const next = open()
  // Past the 30 s of a fresh answer, but within the 5 minutes of a copy: the copy is shown and the
  // server is asked all the same.
  await pass(30_000)
  next.show()
  await pass(5)
  expect(titles(next)).toEqual(['a1', 'a2'])
  await pass(20)
  expect(next.state('novels')).toMatchObject({ loaded: true, error: false })
  // The stub's empty array was stored for the profile too, but is not accepted as one, so nothing
  // is left to show.
  expect(next.state('profile')).toMatchObject({ loaded: false, error: true })
})

it('reads on while the list loads, and reads as many pages again', async () => {
  const resources = open()
  void resources.ensure('novels')
  await pass(1)
  // Both calls come while the first page is being read, and share one request for `c2`.
  await Promise.all([resources.loadMore(), resources.loadMore(), pass(50)])
  await Promise.all([resources.loadMore(), pass(50)])
  expect(titles(resources)).toEqual(['a1', 'a2', 'a3', 'a4'])
  expect(resources.paging).toEqual({ busy: false, failed: false, hasMore: false })
  const before = resources.state('novels').data
  await Promise.all([resources.ensure('novels', true), pass(50)])
  // The first three entries are the reads so far. The list has followed two cursors, so the forced
  // read asks for three pages.
  expect(asked.slice(3)).toEqual(['novels first', 'novels c2', 'novels c3'])
  // Equal content keeps the old object, which `toBe` checks by identity.
  expect(resources.state('novels').data).toBe(before)
})

it('reads on from the top when the server has forgotten where the list ended', async () => {
  const resources = open()
  await Promise.all([resources.ensure('novels'), pass(20)])
  const load = server.load
  const isOld = (cursor?: string) => cursor === 'c2'
  server.load = async (kind, cursor) => {
    if (isOld(cursor)) throw Object.assign(new Error('gone'), { status: 410 })
    return load(kind, cursor)
  }
  server.pages = { first: { items: [story('a0'), story('a1')], nextCursor: 'new', cursors: [] }, new: pages.c3! }
  await Promise.all([resources.loadMore(), pass(60)])
  // `beforeEach` does not put `load` back, so it is done here.
  server.load = load
  // Status 410 made `loadMore` start over from the first page. The new reading replaces the old
  // list, so `a2` is gone.
  expect([titles(resources), resources.paging.failed]).toEqual([['a0', 'a1', 'a4'], false])
})

it('keeps what it has when the server leads in a circle', async () => {
  server.pages = { ...pages, c2: { items: [story('a3')], nextCursor: 'c2', cursors: [] } }
  const resources = open()
  await Promise.all([resources.ensure('novels'), pass(20)])
  await Promise.all([resources.loadMore(), pass(20)])
  // `c2` names itself as the next page. What it brought is refused as a whole, so `a3` does not
  // appear.
  expect(resources.paging).toEqual({ busy: false, failed: true, hasMore: true })
  expect(titles(resources)).toEqual(['a1', 'a2'])
})

it('reads a list again at once when something of it has changed', async () => {
  const resources = open()
  resources.show()
  await pass(20)
  resources.hide()
  resources.invalidate(['novels', 'dramas'])
  // Nothing was read while hidden, as no read was under way. Showing reads only the expired
  // novels: the profile is still fresh, and dramas are not the open tab.
  resources.show()
  await pass(20)
  expect(asked).toEqual(['profile', 'novels first', 'novels first'])
})

it('reads a list again that was being read when something of it changed, and keeps only what came then', async () => {
  const resources = open()
  void resources.ensure('novels')
  await pass(5)
  resources.invalidate(['novels'])
  // Now 12 ms have passed. The first answer came at 10 ms and was thrown away; the second read
  // began at 5 ms and ends at 15.
  await pass(7)
  expect(titles(resources)).toBeUndefined()
  await pass(10)
  expect(titles(resources)).toEqual(['a1', 'a2'])
})

it('gives up a tab that is left, without calling it a failure', async () => {
  const resources = open()
  resources.show()
  await pass(1)
  resources.select('promos')
  // Choosing the open tab again returns at once. Otherwise it would abandon the read of `promos`
  // that has just been started.
  resources.select('promos')
  await pass(20)
  expect(asked).toEqual(['profile', 'novels first', 'promos'])
  expect(resources.state('novels')).toEqual({ data: undefined, loaded: false, pending: false, error: false })
})

it('looks after works under review: every 5 s, and less often while that fails', async () => {
  const resources = open()
  resources.show()
  await pass(20)
  resources.visiblePending(['a1'])
  await pass(5000)
  resources.visiblePending(['a1'])
  expect(asked.slice(2)).toEqual(['statuses'])
  Object.assign(server, { hasMovedOn: true, hasFailed: true })
  await pass(5020)
  expect(asked.slice(3)).toEqual(['statuses', 'novels first'])
  await pass(5000)
  // After the failed reading nothing goes out for 5 s. The longer wait ends within the next 5 s,
  // with one more check and one more reading: 5 entries become 7.
  expect(asked).toHaveLength(5)
  await pass(5020)
  expect(asked).toHaveLength(7)
  resources.hide()
  await pass(100_000)
  expect(asked).toHaveLength(7)
})

it('loads the next tab ahead, once, where the network allows it', async () => {
  const resources = open()
  resources.show()
  // No list has arrived yet, so this call is ignored. A refusal by the network does not use up the
  // one attempt; the third call does, with `promos`, which follows `novels`.
  resources.stable(async () => true)
  await pass(1000)
  expect(asked).toEqual(['profile', 'novels first'])
  resources.stable(async () => false)
  await pass(1000)
  resources.stable(async () => true)
  await pass(1000)
  resources.select('dramas')
  await pass(1000)
  resources.stable(async () => true)
  await pass(1000)
  expect(asked.slice(2)).toEqual(['promos', 'dramas'])
})

it('prefers a published record of a story', () => {
  const online = story('a1', { publishedReleaseId: 'r1' })
  // For `a1` the published record wins and takes its own later place behind `a2`. For `a2`,
  // published in neither list, the earlier record stays.
  expect(mergeStories([story('a1'), story('a2')], [online, story('a2', { title: 'later' })])).toEqual([
    story('a2'),
    online,
  ])
})

it.each<[string, MineResourceKind, unknown, boolean]>([
  ['stories as they are stored', 'novels', pages.first, true],
  ['cursors that repeat', 'novels', { ...pages.first, cursors: ['c2'] }, false],
  [
    'a published story without its release',
    'novels',
    { ...pages.first, items: [story('a', { visualStatus: 'published' })] },
    false,
  ],
  ['a profile of somebody else', 'profile', { userId: 'mei' }, false],
  ['a text', 'dramas', 'text', false],
])('judges a stored copy: %s', (_what, kind, data, isGood) => {
  expect(MINE_RESOURCES[kind].canShowCopy(data, 'lin')).toBe(isGood)
})

it('belongs to one sign-in, and takes its copies with it', async () => {
  vi.useRealTimers()
  const stories = { items: [], nextCursor: null }
  const app = openAccountApp({ '/api/v1/creator/mine-stories': () => ({ data: stories }) })
  expect(getMineResources()).toBeNull()
  signInAs('lin')
  getAccountState().login('lin')
  const resources = getMineResources()
  expect(getMineResources()).toBe(resources)
  await resources?.ensure('novels')
  // Without this the second `ensure` would find an answer younger than 30 s and send nothing.
  notifyWorkListsChanged('novels')
  await resources?.ensure('novels')
  expect(app.sent).toHaveLength(2)
  const copies = () => storage.keys().filter((key) => key.includes('me.mineResource'))
  await vi.waitFor(() => expect(copies()).toHaveLength(1))
  signOut()
  await vi.waitFor(() => expect(copies()).toEqual([]))
  expect(getMineResources()).toBeNull()
  app.close()
})
