import { afterEach, expect, it, vi } from 'vitest'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { findStoryProduction } from './story-production'

afterEach(() => void vi.restoreAllMocks())

const order = (state: string, more: object = {}) => ({
  state,
  sourceVersionId: 'other',
  storyAssetId: 'other',
  ...more,
})
const own = { storyAssetId: 'story' }

it.each<[string, unknown[], string]>([
  ['no orders', [{ items: [], nextCursor: null }], 'available'],
  ['this story, filmed', [{ items: [order('paid', own)] }], 'blocked'],
  ['this version, filmed', [{ items: [order('delivered', { sourceVersionId: 'v1' })] }], 'blocked'],
  ['this story, given up', [{ items: [order('refunded', own), order('awaiting_payment', own)] }], 'available'],
  ['a later page', [{ items: [order('paid')], nextCursor: 'a' }, { items: [order('accepted', own)] }], 'blocked'],
  ['an unknown story, filmed', [{ items: [order('paid', { storyAssetId: undefined })] }], 'error'],
  ['an unknown state', [{ items: [order('paused')] }], 'error'],
  ['the same page again', Array(2).fill({ items: [], nextCursor: 'a' }), 'error'],
  ['no answer', [], 'error'],
])('says whether a story can be filmed: %s', async (_name, pages, expected) => {
  const left = [...pages]
  vi.spyOn(getConsumerApiClient(), 'request').mockImplementation(async () => {
    if (left.length === 0) throw new Error('lost')
    return { data: left.shift(), status: 200, requestId: '1', headers: new Headers() }
  })
  expect(await findStoryProduction({ assetId: 'story', versionId: 'v1' })).toBe(expected)
})
