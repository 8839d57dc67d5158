/*
 * Tests how an author's filming orders decide whether a story can still be filmed, and how a list
 * of stories learns its film labels. The table feeds canned pages of orders through a mocked API
 * client to findStoryProduction. The last test runs useStoryFilms in a page that can be hidden and
 * shown, then changes the account.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { signInAs, signOut } from '../../../../tests/support/account-app'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { findStoryProduction } from './story-production'
import { useStoryFilms } from './use-story-films'

afterEach(() => {
  closePageSetups()
  signOut()
  vi.restoreAllMocks()
})

/**
 * Names another story and version by default, so an order concerns the asked story only where a
 * row overrides storyAssetId or sourceVersionId.
 */
const order = (state: string, more: object = {}) => ({
  state,
  orderId: 'film',
  sourceVersionId: 'other',
  storyAssetId: 'other',
  ...more,
})
const own = { storyAssetId: 'story' }
const free = { state: 'available', isUncertain: false }
const filmed = (label: string) => ({ state: 'blocked', film: { orderId: 'film', label } })
const unknown = { state: 'error' }

// With the same page twice, cursor 'a' is remembered after the first page and met again on the
// second, which ends the loop as an error instead of asking forever.
it.each<[string, unknown[], object]>([
  ['no orders', [{ items: [], nextCursor: null }], free],
  ['this story, filmed', [{ items: [order('paid', own)] }], filmed('视频已付款')],
  ['this version, filmed', [{ items: [order('delivered', { sourceVersionId: 'v1' })] }], filmed('视频已交付')],
  ['this story, given up', [{ items: [order('refunded', own), order('awaiting_payment', own)] }], free],
  [
    'a later page',
    [{ items: [order('paid')], nextCursor: 'a' }, { items: [order('accepted', own)] }],
    filmed('视频已接单'),
  ],
  ['an unknown state of this story', [{ items: [order('paused', own)] }], filmed('视频状态确认中')],
  ['an unknown state of another one', [{ items: [order('paused')] }], free],
  [
    'an unknown story, filmed',
    [{ items: [order('paid', { storyAssetId: undefined })] }],
    { ...free, isUncertain: true },
  ],
  ['an unknown story, given up', [{ items: [order('closed', { storyAssetId: undefined })] }], free],
  ['something that is no order', [{ items: [null] }], { ...free, isUncertain: true }],
  ['the same page again', Array(2).fill({ items: [], nextCursor: 'a' }), unknown],
  ['no answer', [], unknown],
])('says whether a story can be filmed: %s', async (_name, pages, expected) => {
  // Copied because shift empties the list. Once it is empty the request throws, so a page too many
  // read ends in the error state.
  const left = [...pages]
  vi.spyOn(getConsumerApiClient(), 'request').mockImplementation(async () => {
    if (left.length === 0) throw new Error('lost')
    return { data: left.shift(), status: 200, requestId: '1', headers: new Headers() }
  })
  expect(await findStoryProduction({ assetId: 'story', versionId: 'v1' })).toEqual(expected)
})

it('tells a list once which of its stories are filmed, and nobody else', async () => {
  signInAs('lin')
  const request = vi.spyOn(getConsumerApiClient(), 'request')
  request.mockResolvedValue({
    data: { items: [order('in_production', own)] },
    status: 200,
    requestId: '1',
    headers: new Headers(),
  })
  const page = openPageSetup(() => useStoryFilms())
  const labels = () => ['story', 'letter', 'rain'].map((assetId) => page.result(assetId, null)?.label)
  await vi.waitFor(() => expect(labels()).toEqual(['视频制作中', undefined, undefined]))
  expect(request).toHaveBeenCalledTimes(1)
  // A lost call costs nothing that is known.
  request.mockRejectedValue(new Error('lost'))
  // The watcher runs in a queued flush, so the await lets it see the hidden page. Hiding and
  // showing in one go would leave its value true and start no second read.
  page.hide()
  await Promise.resolve()
  page.show()
  await vi.waitFor(() => expect(request).toHaveBeenCalledTimes(2))
  expect(labels()[0]).toBe('视频制作中')
  // Checked without waiting: the labels of the former account must be gone at once.
  signInAs('xiaoman')
  expect(labels()[0]).toBeUndefined()
})
