/*
 * Runs the asset page's setup against a fake server under fake timers, and checks which story,
 * phase and videos it ends up showing. The replies are a table that a test may change between
 * visits, and hiding and showing the page makes it read again.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openFeedApp, type FeedApp, type FeedReply } from '../../../../../../tests/support/home-page'
import { closePageSetups, openPageSetup } from '../../../../../../tests/support/page-setup'
import { resetWorksLoaders } from '../../../works/works-loaders'
import { getPageCache } from '@/platform/page-cache'
import { useDramaAssetPage } from './use-drama-asset-page'

const novel = { assetId: 'n1', draftSequence: 1, chapterIds: ['c1'], metadata: { title: '红伞' } }
const promo = (assetId: string, novelVersionId: string) => ({
  assetId,
  draftSequence: 1,
  novelVersionId,
  finalCutState: 'confirmed',
  finalCutMediaId: null,
  vodState: 'ready',
  reviewStatus: 'draft',
  starringMode: 'self',
})
const confirmation = {
  assetId: 'n1',
  state: 'confirmed',
  metadataRevision: 2,
  versionId: 'v2',
  releaseId: null,
  publishedVersionId: null,
  confirmedAt: '2026-01-02T00:00:00Z',
  reviewState: 'unsubmitted',
  reviewReason: null,
}

let app: FeedApp
beforeEach(() => {
  vi.useFakeTimers()
  app = openFeedApp()
  app.signIn('lin')
  answer('novels', { data: { items: [novel] } })
  answer('novels/n1/confirmation', { data: confirmation })
  // The adopted version is v2, so of the two videos only 'new' belongs to it; 'old' was made from
  // v1.
  answer('creator/promo-summaries', { data: { items: [promo('old', 'v1'), promo('new', 'v2')] } })
})
afterEach(async () => {
  closePageSetups()
  app.close()
  vi.useRealTimers()
  resetWorksLoaders()
  // A list kept by one test must not answer the reads of the next.
  await getPageCache().clearAll()
})

/**
 * Replaces the reply to one GET path; the last call for a path counts.
 */
const answer = (name: string, reply: FeedReply) => (app.server.answers[`GET /api/v1/${name}`] = () => reply)

async function open(query: Record<string, string> = { novelId: 'n1' }) {
  const { result, hide, show } = openPageSetup(useDramaAssetPage, query)
  // Fake time has to be moved on for the page's reads to come to an end.
  await vi.advanceTimersByTimeAsync(2000)
  const seen = () => [
    result.novel.value?.title,
    result.promoPhase.value,
    result.promos.value.map(({ assetId }) => assetId),
  ]
  const comeBack = async () => {
    hide()
    show()
    await vi.advanceTimersByTimeAsync(2000)
  }
  return { result, seen, comeBack }
}

it('lists the videos of the version that was adopted, and keeps them when they can not be read again', async () => {
  const page = await open()
  expect(page.seen()).toEqual(['红伞', 'ready', ['new']])
  answer('creator/promo-summaries', { status: 500, error: 'boom' })
  await page.comeBack()
  // The failed read changes the phase but leaves the video of the first visit in place.
  expect(page.seen()).toEqual(['红伞', 'error', ['new']])
})

it('finds a story that was finished after the list was last read', async () => {
  answer('novels', { data: { items: [] } })
  const page = await open()
  expect(page.result.statusMessage.value).toBe('未找到故事作品')
  answer('novels', { data: { items: [novel] } })
  // The list kept from the first visit may lack the story; findNovel then reads it again by force.
  await page.comeBack()
  expect([page.seen()[0], page.result.statusMessage.value]).toEqual(['红伞', null])
})

it('says why there is nothing to see', async () => {
  // With no confirmed version, and none published in the list's entry, no video can be matched.
  answer('novels/n1/confirmation', { data: { ...confirmation, state: 'unconfirmed', versionId: null } })
  expect((await open()).seen()).toEqual(['红伞', 'error', []])
  expect((await open({})).result.statusMessage.value).toBe('缺少故事标识')
})
