/*
 * Checks how the works loader combines the page cache with requests: showing a copy before the
 * news, sharing a request, dropping answers for an account that has left, and reading again after
 * an invalidation. Each test drives a mocked client and compares `shown`, the log of everything
 * painted, in order.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import type { RequestClient } from '@/api/request-client'
import { getPageCache } from '@/platform/page-cache'
import { invalidateWorksCache } from './invalidate-works-cache'
import type { WorkItem } from './work-item'
import { loadWorksList, resetWorksLoaders, type WorksLoad, type WorksResult } from './works-loaders'

/**
 * The smallest novels that decode: an id, a draftSequence and an array of chapters.
 */
const novels = (...ids: string[]) => ({ items: ids.map((assetId) => ({ assetId, draftSequence: 1, chapterIds: [] })) })
const request = vi.fn()
let account: string | null
let shown: unknown[]

/**
 * Reduces a result to one string, so that ids, messages and 'kept' can stand in the same log.
 */
const namesIn = (result: WorksResult<WorkItem[]>) =>
  result.ok ? result.data.map(({ assetId }) => assetId).join() : result.message

function options(more: Partial<WorksLoad<WorkItem[]>> = {}): WorksLoad<WorkItem[]> {
  return {
    client: { request } as unknown as RequestClient,
    pageCache: getPageCache(),
    // A function, not a value, so a test can switch the account while a request is under way.
    getAccountId: () => account,
    paint: (result) => shown.push(namesIn(result)),
    onRefreshError: () => shown.push('kept'),
    ...more,
  }
}
const load = (more?: Partial<WorksLoad<WorkItem[]>>) => loadWorksList('/api/v1/novels', 'novel', options(more))

beforeEach(() => {
  account = 'me'
  shown = []
  request.mockReset()
})
// Loader state and page cache are shared by the tests, so both are emptied; a copy left behind
// would be painted in the next test.
afterEach(async () => {
  resetWorksLoaders()
  await getPageCache().clearAll()
})

it('shows the copy at once and then the news, and keeps the copy when there are none', async () => {
  request.mockResolvedValueOnce({ data: novels('a') }).mockResolvedValueOnce({ data: novels('a', 'b') })
  await load()
  await load()
  // The first 'a' is the first answer, the second 'a' the copy, and 'a,b' the news. `load` may
  // resolve before the news is painted, hence the waiting.
  await vi.waitFor(() => expect(shown).toEqual(['a', 'a', 'a,b']))
  request.mockRejectedValueOnce(new Error('offline'))
  await load()
  await vi.waitFor(() => expect(shown.slice(3)).toEqual(['a,b', 'kept']))
})

it('asks once for all who ask together', async () => {
  request.mockResolvedValue({ data: novels('a') })
  await Promise.all([load(), load()])
  expect(request).toHaveBeenCalledTimes(1)
  expect(shown).toEqual(['a', 'a'])
})

it('shows and keeps nothing for somebody who has gone', async () => {
  request.mockImplementation(() => {
    // The account changes after the request has started but before its answer is handled.
    account = 'somebody else'
    return Promise.resolve({ data: novels('a') })
  })
  await load()
  account = 'me'
  request.mockResolvedValue({ data: novels('b') })
  await load()
  // Had 'a' been kept for 'me', the second load would have painted it before 'b'.
  expect(shown).toEqual(['b'])
})

it('asks again for a list that has changed while it was read, and shows and keeps only the newest', async () => {
  const answers: ((reply: object) => void)[] = []
  // Each request stays open until the test answers it by hand, which leaves room to invalidate the
  // cache in between.
  request.mockImplementation(() => new Promise((resolve) => answers.push(resolve)))
  const loading = load()
  await vi.waitFor(() => expect(answers).toHaveLength(1))
  await invalidateWorksCache(['novels'])
  answers[0]?.({ data: novels('a') })
  await vi.waitFor(() => expect(answers).toHaveLength(2))
  answers[1]?.({ data: novels('a', 'b') })
  await loading
  expect(shown).toEqual(['a,b'])
  // Nobody answers this third load, so the second 'a,b' can only come from the kept copy.
  void load()
  await vi.waitFor(() => expect(shown).toEqual(['a,b', 'a,b']))
})

it('says in Chinese what went wrong', async () => {
  // The repeated id makes the list fail to decode. Nothing is kept from it, so the next failure is
  // painted as a message instead of being logged as 'kept'.
  request.mockResolvedValueOnce({ data: novels('a', 'a') })
  await load()
  request.mockRejectedValueOnce(new ApiClientError('conflict', 'no', { status: 409 }))
  await load()
  expect(shown).toEqual(['作品列表暂不可用', '作品已在其他位置更新，请刷新后重试'])
})
