import { describe, expect, it, vi } from 'vitest'
import { createPromoListCache, promoReviewLabel, promoShareCenterUrl } from './promo-list'
import { INVALID_DATE, isoDateOrNull, safeCountOrNull, unwrapData } from './record-readers'
import { decodeWorkList } from './work-list-decode'
import {
  applyDramaPublication,
  hasBeenPublished,
  type DramaPublication,
  type PublishedVersion,
} from './work-publication'

const version: PublishedVersion = {
  title: '',
  intro: '雨夜',
  coverUrl: null,
  coverMediaId: 'm1',
  coverSource: null,
  tags: ['悬疑'],
}
const draft: DramaPublication = { firstPublishedAt: null, online: null, currentApproved: null, delistKind: 'none' }

describe('a list of works', () => {
  const decodeItem = (value: unknown) =>
    typeof value === 'string'
      ? { ok: true as const, data: { assetId: value } }
      : { ok: false as const, message: 'bad item' }

  it.each([
    ['wrapped', { data: { items: ['a', 'b'] } }, { ok: true, data: [{ assetId: 'a' }, { assetId: 'b' }] }],
    ['with a bad item', { items: ['a', 1] }, { ok: false, message: 'bad item' }],
    ['with a repeated one', { items: ['a', 'a'] }, { ok: false, message: 'works_duplicate_asset' }],
    ['without items', { data: [] }, { ok: false, message: 'works_list_invalid' }],
  ])('is decoded strictly: %s', (_name, reply, outcome) => {
    expect(decodeWorkList(reply, 'novel', decodeItem)).toEqual(outcome)
  })
})

describe('a drama', () => {
  it('is listed as the public sees it', () => {
    const drama = { kind: 'drama' as const, title: '草稿', publication: { ...draft, currentApproved: version } }
    const shown = applyDramaPublication(drama, () => ({ workStatus: 'published' }))
    expect(shown).toMatchObject({ title: '未命名视频', summary: '雨夜', coverSource: '', workStatus: 'published' })
    const novel = { ...drama, kind: 'novel' as const }
    expect(applyDramaPublication(novel, () => ({ workStatus: 'published' }))).toBe(novel)
  })

  it('has been published when something of it was ever online', () => {
    expect(hasBeenPublished({ publication: { ...draft, currentApproved: version } })).toBe(false)
    expect(hasBeenPublished({ publication: { ...draft, currentApproved: version, delistKind: 'author' } })).toBe(true)
  })
})

it('tells a missing date from an unreadable one', () => {
  const dates = [null, ' 2026-05-01 ', '2026-05-01T08:00:00.000Z', '', 'May', '2026-13-01', 5].map(isoDateOrNull)
  const readable = [null, '2026-05-01', '2026-05-01T08:00:00.000Z']
  expect(dates).toEqual([...readable, INVALID_DATE, INVALID_DATE, INVALID_DATE, INVALID_DATE])
})

it('reads records leniently', () => {
  expect([0, 2.5, -1, 2 ** 53, '3'].map(safeCountOrNull)).toEqual([0, null, null, null, null])
  expect(unwrapData({ data: [] })).toEqual({ data: [] })
  expect(unwrapData([])).toBeNull()
})

it('shows how far a promo video is', () => {
  expect(promoReviewLabel({ reviewStatus: 'draft', finalCutState: 'unconfirmed' })).toBe('未完成')
  expect(promoReviewLabel({ reviewStatus: 'draft', finalCutState: 'confirmed' })).toBe('未发布')
  expect(promoShareCenterUrl({ assetId: 'a b' }, { play: true })).toMatch(/\?assetId=a%20b&play=1$/)
})

it('loads a promo list once for all who ask, and anew after a reset', async () => {
  const cache = createPromoListCache<number>()
  const load = vi.fn(async () => 1)
  const isCurrent = cache.captureGeneration()
  await Promise.all([cache.share('ana', load), cache.share('ana', load)])
  expect([load.mock.calls.length, isCurrent()]).toEqual([1, true])
  const old = cache.share('ana', load)
  cache.reset()
  await Promise.all([old, cache.share('ana', load)])
  expect([load.mock.calls.length, isCurrent()]).toEqual([3, false])
})
