/*
 * Checks which stories are offered for production, with `fetch` replaced by a server that answers
 * from the query string. The tests look at the titles that come out and at the queries that went
 * in.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { openAccountApp, signInAs } from '../../../../tests/support/account-app'
import { listProductionSourceStories } from './mine-stories'

/**
 * A complete entry that passes the decoder. The facts come last, so they override the defaults,
 * and the title equals the id so that results can be told apart.
 */
const story = (assetId: string, facts: object = {}) => ({
  assetId,
  versionId: `${assetId}-v1`,
  title: assetId,
  summary: '',
  tags: [],
  itemCount: 3,
  visibility: 'public',
  releaseId: null,
  reviewState: 'unsubmitted',
  stats: { likeCount: 0, viewCount: 0 },
  ...facts,
})

/** A server that answers by what the query says. */
function openServer(answer: (query: URLSearchParams) => { items: object[]; nextCursor: string | null }) {
  const app = openAccountApp()
  onTestFinished(app.close)
  signInAs('lin')
  const queries: string[] = []
  vi.stubGlobal('fetch', async (address: string) => {
    const { search, searchParams } = new URL(address)
    queries.push(search)
    return Response.json({ data: answer(searchParams) })
  })
  // The array goes on filling after it is returned, so a test can read it once its calls are done.
  return queries
}

const titlesOf = async (query: object) => {
  const result = await listProductionSourceStories(() => true, query)
  return result.ok ? result.data.map(({ title }) => title) : result.message
}

it('gives the wanted story alone when it can be produced, and else all that can', async () => {
  const queries = openServer((query) => {
    const wanted = query.get('storyAssetId')
    // "a1" has a version to produce, "a2" has none. The query for "a2" therefore finds the story
    // but can't use it, and a second one fetches the general list.
    const found = story(wanted ?? '', { productionVersionId: wanted === 'a1' ? 'a1-v1' : null })
    return { items: wanted ? [found] : [story('a1'), story('a3')], nextCursor: null }
  })
  expect(await titlesOf({ requestedStoryAssetId: 'a1' })).toEqual(['a1'])
  expect(await titlesOf({ requestedStoryAssetId: 'a2' })).toEqual(['a1', 'a3'])
  expect(queries).toEqual([
    '?limit=1&productionOnly=true&storyAssetId=a1',
    '?limit=1&productionOnly=true&storyAssetId=a2',
    '?limit=20&productionOnly=true',
  ])
})

it('ends a list that the server would never end', async () => {
  // Gives back the cursor it was sent, or "c2" when there was none. The first page is therefore
  // fine, and asking with "c2" gets "c2" again, which fails.
  openServer((query) => ({ items: [story('a1')], nextCursor: query.get('cursor') ?? 'c2' }))
  expect(await titlesOf({})).toEqual(['a1'])
  expect(await titlesOf({ cursor: 'c2' })).toBe('作品列表暂不可用')
})
