/*
 * Checks how replies about works, releases, promo videos and own stories are decoded, and what is
 * derived from them for the screen. Most cases start from a complete, valid record and change a
 * few members, so a refusal can be traced to that change. The decoders are called directly with
 * plain objects; just the page of own stories goes through a request, which is mocked.
 */
import { expect, it, vi } from 'vitest'
import type { RequestClient } from '@/api/request-client'
import { fetchMineStoriesPage } from './mine-stories'
import { resolveProductionSourceVersionId } from './production-source'
import { promoShareCenterUrl, promoVideoStatusLabel } from './promo-list'
import { INVALID_DATE, isoDateOrNull, safeCountOrNull, unwrapData } from './record-readers'
import { decodeWorkItem, hasPublicationHistory, projectDramaPublication, workPublishState } from './work-item'
import { decodePromoVideoList, decodeReleasesList, decodeWorksList, mergeReleasesIntoWorks } from './work-lists'

/**
 * The empty title and the filled intro matter: the drama test below expects a placeholder for the
 * one and this text for the other.
 */
const release = {
  releaseId: 'r1',
  versionId: 'v1',
  revision: 1,
  preset: 'public',
  title: '',
  intro: '雨夜',
  publishedAt: null,
  coverUrl: null,
  coverMediaId: 'm1',
  coverSource: '',
  tags: ['悬疑'],
}
/**
 * Restoring is the one thing not allowed, because the case of a takedown by the platform switches
 * it on.
 */
const may = { canEdit: true, canSubmit: true, canRestore: false, canDelist: true, canPremiere: true, canPublish: true }
/**
 * Agrees with itself: it is published, and the online release is also the approved one. Each
 * refused case breaks that agreement in some way.
 */
const publication = {
  schemaVersion: 1,
  revision: 1,
  workStatus: 'published',
  firstPublishedAt: null,
  online: release,
  currentApproved: release,
  candidate: null,
  delistKind: 'none',
  delistReason: null,
  suppressionRevision: 0,
  hasUnsubmittedChanges: false,
  capabilities: may,
}
const drama = { assetId: 'd1', draftSequence: 2, episodeIds: ['e1'] }
const novel = { assetId: 'n1', draftSequence: 2, chapterIds: ['c1', 'c2'] }

/**
 * Throws when decoding fails, so a broken sample stops the test with the decoder's message instead
 * of a puzzling comparison.
 */
const itemOf = (sent: object, kind: 'novel' | 'drama') => {
  const decoded = decodeWorkItem(sent, kind)
  if (!decoded.ok) throw new Error(decoded.message)
  return decoded.data
}

it.each<[string, object]>([
  ['without the member "online"', { online: undefined }],
  ['online while it is reviewed', { workStatus: 'reviewing' }],
  ['published, and nowhere online', { online: null }],
  [
    'that its author may restore after the platform took it down',
    {
      workStatus: 'delisted',
      online: null,
      delistKind: 'platform',
      capabilities: { ...may, canRestore: true },
    },
  ],
])('refuses a drama %s', (_case, changes) => {
  // The changes are spread last and win. `online: undefined` thus overwrites the release, which
  // differs from `online: null`, the value for nowhere online.
  const decoded = decodeWorkItem({ ...drama, publication: { ...publication, ...changes } }, 'drama')
  expect(decoded).toEqual({ ok: false, message: '视频发布状态暂不可用，请刷新后重试' })
})

it('lists a drama as the public sees it', () => {
  // The draft's title differs from the release on purpose: if it showed up in the list, the public
  // would be credited with something it can't see.
  const item = projectDramaPublication(itemOf({ ...drama, metadata: { title: '草稿' }, publication }, 'drama'))
  expect(item).toMatchObject({
    title: '未命名视频',
    summary: '雨夜',
    workStatus: 'published',
    publishedReleaseId: 'r1',
  })
  expect(hasPublicationHistory(item)).toBe(true)
})

it('believes that a story is online only when it says where', () => {
  const sent = { ...novel, workStatus: 'published', publishedReleaseId: 'r1' }
  // A release id without a version id isn't enough: the status turns to 'unavailable' and the id
  // is dropped as well.
  expect(itemOf(sent, 'novel')).toMatchObject({ workStatus: 'unavailable', publishedReleaseId: null })
  // Trimming comes before the comparison, so ' 雨' and '雨' are one tag; the empty text and the
  // number 3 fall out, which leaves two.
  const metadata = { tags: [' 雨', '雨', '', 3, '伞'] }
  expect(itemOf({ ...sent, publishedVersionId: 'v1', metadata }, 'novel')).toMatchObject({
    workStatus: 'published',
    tags: ['雨', '伞'],
    itemCount: 2,
    title: '未命名作品',
  })
})

// Having entered the premiere outweighs not being eligible, and a locked release counts as
// scheduled. The text 'yes' isn't a boolean and gives 'unknown' instead of passing as true.
it.each([
  [{ premiereEligibility: { eligible: false }, premiereEntered: true }, 'scheduled'],
  [{ premiereEligibility: { eligible: true } }, 'approved'],
  [{ premiereEligibility: { eligible: true }, releaseMode: 'locked' }, 'scheduled'],
  [{ premiereEligibility: { eligible: 'yes' } }, 'unknown'],
  [{ openSubmission: { submissionId: 's', versionId: 'v', state: 'queued' } }, 'pending'],
])('says of a drama with %j that it is %s', (sent, state) => {
  expect(workPublishState(itemOf({ ...drama, ...sent }, 'drama')).state).toBe(state)
})

// One bad entry fails the whole list, so no work goes missing silently. These messages are codes,
// which the loader replaces before anybody reads them.
it('fails a list with a bad or a repeated work in it', () => {
  expect(decodeWorksList({ data: { items: [novel] } }, 'novel')).toMatchObject({ ok: true, data: [{ assetId: 'n1' }] })
  expect(decodeWorksList({ items: [novel, {}] }, 'novel')).toEqual({ ok: false, message: 'works_item_invalid' })
  expect(decodeWorksList({ items: [novel, novel] }, 'novel')).toMatchObject({ message: 'works_duplicate_asset' })
  expect(decodeWorksList({ data: [] }, 'novel')).toMatchObject({ message: 'works_list_invalid' })
})

it('takes the latest release of a work, and says what was taken down', () => {
  const entry = { versionId: 'v', assetId: 'n1', lifecycle: 'published', publishedAt: '2026-01-02T00:00:00Z' }
  // All three have the same time, so the id has to decide. 'r3' stands in the middle, so taking
  // simply the first or the last would fail here.
  const sent = ['r1', 'r3', 'r2'].map((releaseId) => ({ ...entry, releaseId }))
  const releases = decodeReleasesList({
    items: [...sent, { ...entry, releaseId: 'x', assetId: 'd1', lifecycle: 'delisted' }],
  })
  const items = [itemOf(novel, 'novel'), itemOf(drama, 'drama')]
  // If decoding failed, the empty list would leave the first work without 'r3', and the next
  // expectation would report it.
  const merged = mergeReleasesIntoWorks(items, releases.ok ? releases.data : [])
  expect(merged.map(({ publishedReleaseId }) => publishedReleaseId)).toEqual(['r3', null])
  expect(merged[1]).toMatchObject({ visualStatus: 'removed', publishedAt: null })
})

/**
 * Readable only for its owner: the account passed to the decoder has to equal `ownerUserId`. The
 * last two rows show that `published: true` is refused with 'approved' as well as with
 * 'published'.
 */
const promo = { assetId: 'p1', ownerUserId: 'me', published: false, draftSequence: 1, reviewStatus: 'reviewing' }
it.each([
  [promo, true],
  [{ ...promo, ownerUserId: 'somebody' }, false],
  [{ ...promo, published: true, reviewStatus: 'approved' }, false],
  [{ ...promo, published: true, reviewStatus: 'published' }, false],
])('reads a list of promo videos with %j: %s', (item, isReadable) => {
  expect(decodePromoVideoList({ items: [item] }, 'me').ok).toBe(isReadable)
})

it('names and shares a promo video', () => {
  expect(promoVideoStatusLabel({ reviewStatus: 'draft', finalCutState: 'unconfirmed' })).toBe('未完成')
  expect(promoShareCenterUrl({ assetId: 'a b' }, { play: true })).toBe(
    '/pages/trailer/promo-share-center?assetId=a%20b&play=1',
  )
})

it('reads single values strictly', () => {
  // An object without `data` is returned as it is, while something that is no object gives null.
  expect([unwrapData({ data: { a: 1 } }), unwrapData({ a: 1 }), unwrapData('x')]).toEqual([{ a: 1 }, { a: 1 }, null])
  expect([safeCountOrNull(3), safeCountOrNull(-1), safeCountOrNull('3')]).toEqual([3, null, null])
  // A missing date stays null, but an unreadable one gives a marker of its own, so callers can
  // tell the two apart.
  expect([isoDateOrNull(null), isoDateOrNull('2026-01-02'), isoDateOrNull('soon')]).toEqual([
    null,
    '2026-01-02',
    INVALID_DATE,
  ])
})

it('produces a story in the version that is named, also when it is none', () => {
  // A production version of null is an answer in itself and keeps the published version from being
  // used. Only when the member is absent, as in the next line, does another version get its turn.
  expect(resolveProductionSourceVersionId({ productionVersionId: null, publishedVersionId: 'v' })).toBeNull()
  expect(resolveProductionSourceVersionId({ confirmedVersionId: ' v ' })).toBe('v')
})

const story = {
  assetId: 'n1',
  versionId: 'v1',
  title: '红伞',
  summary: '',
  tags: [],
  itemCount: 7,
  visibility: 'public',
  releaseId: null,
  reviewState: 'reviewing',
  stats: { likeCount: 1, viewCount: 2 },
}
// The second member is the expected error, and undefined means that the story was read. A release
// id calls for a publishing time, which is why the third row fails and the fourth doesn't.
it.each<[object, string | undefined]>([
  [{}, undefined],
  [{ productionVersionId: 'v2' }, '故事数据无效'],
  [{ releaseId: 'r1' }, '故事发布时间无效'],
  [{ releaseId: 'r1', publishedAt: '2026-01-02' }, undefined],
])('reads an own story with %j: %s', async (changes, message) => {
  const request = vi.fn().mockResolvedValue({ data: { items: [{ ...story, ...changes }], nextCursor: null } })
  const client = { request } as unknown as RequestClient
  // Turns both endings into a plain value, so one expectation covers success and failure.
  const failure = await fetchMineStoriesPage(client, { limit: 20 }).then(
    () => undefined,
    (error: Error) => error.message,
  )
  expect(failure).toBe(message)
})
