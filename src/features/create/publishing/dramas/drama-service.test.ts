/*
 * Runs the drama requests against the test app's server and checks both what is sent and what the
 * caller is told. Each test sets the replies it needs, calls a service function, and compares its
 * result or the recorded calls. Much of it concerns failures: whether a change surely did not
 * happen or may have happened, which callers see as outcomeUnknown.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { approvedDrama } from '../../../../../tests/support/owned-drama'
import { openFeedApp, type FeedApp, type FeedReply } from '../../../../../tests/support/home-page'
import { fetchOwnedDrama, saveDramaMetadata, submitDramaForReview } from './drama-service'
import { fetchCreatorPromoSummaries } from './promo-summaries'
import { publishDrama } from './publish-drama'

const DRAMA = '/api/v1/dramas/d1'
let app: FeedApp
// A new app for each test keeps replies and recorded calls from leaking into the next one; without
// latency the replies come at once.
beforeEach(() => {
  app = openFeedApp()
  app.server.latencyMs = 0
  app.signIn('lin')
})
afterEach(() => app.close())

/**
 * Replies are keyed by method and path, as in "GET /api/v1/dramas/d1", and a later answer for the
 * same key replaces the earlier one.
 */
const answer = (name: string, reply: FeedReply) => (app.server.answers[name] = () => reply)
/**
 * Lists only POST requests, so reading the drama first doesn't show up among the changes.
 */
const sent = () => app.server.calls.filter(({ method }) => method === 'POST').map(({ path, body }) => [path, body])

const clip = (episodeId: string, state = 'ready') => ({ episodeId, previewMediaId: 'm', revision: 1, state })
const binding = (episodeId: string, state = 'active') => ({ episodeId, state, revision: 7 })
// The last column is the episode and revision that must be bound before publishing, or null for no
// binding request. An active binding to "e2" wins over the earlier clip "e1". A binding to "e1"
// without a clip gives way to "e2", still with revision 7. An ended binding counts as none, so its
// 7 is not sent and the revision is 0.
it.each<[string, object, object | null]>([
  ['the bound clip', { homePreviews: [clip('e1'), clip('e2')], homePreviewBinding: binding('e2') }, ['e2', 7]],
  ['the first clip', { homePreviews: [clip('e9'), clip('e2')], homePreviewBinding: binding('e1') }, ['e2', 7]],
  ['a first binding', { homePreviewBinding: binding('e2', 'ended') }, ['e1', 0]],
  ['the first episode', { homePreviews: [], useFirstEpisodeForHomePreview: true }, null],
])('publishes with %s', async (_case, changes, bound) => {
  answer(`GET ${DRAMA}`, { data: approvedDrama(changes) })
  answer(`POST ${DRAMA}/home-preview-binding`, { data: {} })
  answer(`POST ${DRAMA}/release-mode`, { data: { assetId: 'd1', releaseMode: 'scheduled', publishAt: null } })
  // The blanks around the id must be gone before the paths are built, or the replies set for "d1"
  // would not be found.
  expect(await publishDrama(' d1 ', null)).toMatchObject({ ok: true, data: { publishAt: null } })
  const [episodeId, expectedRevision] = (bound as [string, number] | null) ?? []
  // Comparing the whole list also fixes the order: the clip is bound first, then the release mode
  // is set. Publishing without a time sends no time at all.
  expect(sent()).toEqual([
    ...(bound ? [[`${DRAMA}/home-preview-binding`, { episodeId, expectedRevision }]] : []),
    [`${DRAMA}/release-mode`, { mode: 'scheduled' }],
  ])
})

// A clip that is still processing doesn't count, and the refusal has to come before any change is
// sent.
it('publishes nothing without a clip for the home feed', async () => {
  answer(`GET ${DRAMA}`, { data: approvedDrama({ homePreviews: [clip('e1', 'processing')] }) })
  const message = '请先在创作者工作台上传并绑定首页切片，再正式发布'
  expect(await publishDrama('d1', null)).toEqual({ ok: false, kind: 'unknown', message })
  expect(sent()).toEqual([])
})

// The flag tells whether the drama may be online all the same. Refusals with 400, 409, 422 or 429
// leave no doubt; a 503 does, and so does a successful reply that names another drama.
it.each<[FeedReply, string, boolean]>([
  [{ status: 409, error: 'release_mode_locked' }, '已设置发布方式，不能再正式发布', false],
  [{ status: 422, error: 'invalid_publish_at' }, '上架时间无效，请重新选择', false],
  [{ status: 409, error: 'version_conflict' }, '作品已在其他位置更新，请刷新后重试', false],
  [{ status: 400, error: 'odd' }, '正式发布失败，请稍后重试', false],
  [{ status: 429, error: 'rate_limited' }, '正式发布失败，请稍后重试', false],
  [{ status: 503, error: 'busy' }, '正式发布失败，请稍后重试', true],
  [{ data: { assetId: 'd2', releaseMode: 'scheduled' } }, '正式发布未确认，请刷新后查看状态', true],
])('says after %j that it is "%s", and whether it may be online: %s', async (reply, message, isOpen) => {
  answer(`GET ${DRAMA}`, { data: approvedDrama() })
  // Binding succeeds here, so the failure in each row comes from the request that publishes.
  answer(`POST ${DRAMA}/home-preview-binding`, { data: {} })
  answer(`POST ${DRAMA}/release-mode`, reply)
  const result = await publishDrama('d1', '2027-01-01T12:00:00.000Z')
  expect(result).toMatchObject({ ok: false, message })
  expect('outcomeUnknown' in result).toBe(isOpen)
})

it('does not take a drama for published when the connection broke before', async () => {
  // The connection breaks while the drama is being read. The one POST that follows is the binding,
  // which publishes nothing, so its failure must not carry outcomeUnknown.
  app.server.answers[`GET ${DRAMA}`] = () => {
    app.server.isReachable = false
    return { data: approvedDrama() }
  }
  const result = await publishDrama('d1', null)
  expect([result.ok, 'outcomeUnknown' in result, sent().length]).toEqual([false, false, 1])
})

const draft = { assetId: 'd1', expectedRevision: 4, title: ' 红伞 ', description: '雨' }
it('saves names without touching who may see the drama', async () => {
  answer(`PATCH ${DRAMA}/metadata`, { data: { revision: 5 } })
  expect(await saveDramaMetadata(draft)).toEqual({ ok: true, data: 5 })
  await saveDramaMetadata({ ...draft, visibility: 'public_candidate' })
  const patches = app.server.calls.map(({ body }) => body.patch)
  // Without a visibility neither it nor a preset is sent; with one, the preset falls back to
  // "public". The title keeps its blanks.
  expect(patches).toEqual([
    { title: ' 红伞 ', summary: '雨' },
    { title: ' 红伞 ', summary: '雨', visibility: 'public_candidate', release_preset: 'public' },
  ])
  // A fractional revision is refused before a request is made.
  expect(await saveDramaMetadata({ ...draft, expectedRevision: 1.5 })).toMatchObject({ message: '版本号不合法' })
})

// A reply without a revision and a 500 both leave the save in doubt; a conflict and a 422 with an
// unfamiliar code don't.
it.each<[FeedReply, object]>([
  [{ data: {} }, { kind: 'unknown', outcomeUnknown: true }],
  [
    { status: 500, error: 'boom' },
    { kind: 'unknown', outcomeUnknown: true },
  ],
  [{ status: 409, error: 'version_conflict' }, { kind: 'conflict' }],
  [
    { status: 422, error: 'odd' },
    { kind: 'blocked_by_env', message: '保存失败，请稍后重试' },
  ],
])('tells a save that may have happened from one that did not: %j', async (reply, failure) => {
  answer(`PATCH ${DRAMA}/metadata`, reply)
  const result = await saveDramaMetadata(draft)
  expect(result).toMatchObject({ ok: false, ...failure })
  // toMatchObject would overlook an extra outcomeUnknown, so its absence is checked by itself.
  expect('outcomeUnknown' in result).toBe('outcomeUnknown' in failure)
})

// Only a reply with moderationRequired set to true counts as taken; the same reply without it is a
// refusal, even with a queued state and a submission id.
it('says why a submission was not taken', async () => {
  const submit = () => submitDramaForReview({ assetId: 'd1', expectedDraftSequence: 2 })
  answer(`POST ${DRAMA}/submit`, { status: 422, error: 'media_not_ready' })
  expect(await submit()).toEqual({ ok: false, kind: 'unknown', message: '分集视频仍在处理中，请稍后重试' })
  answer(`POST ${DRAMA}/submit`, { data: { state: 'queued', submissionId: 's1' } })
  expect(await submit()).toMatchObject({ message: '提交未被审核受理，请刷新后查看状态' })
  answer(`POST ${DRAMA}/submit`, { data: { moderationRequired: true, state: 'queued', submissionId: 's1' } })
  expect(await submit()).toEqual({ ok: true, data: { submissionId: 's1', state: 'pending' } })
})

// The first reply lacks most of a drama and fails to decode; the second decodes but belongs to
// "d2". Both end in a message meant for users.
it('shows nobody the words of engineers', async () => {
  answer(`GET ${DRAMA}`, { data: { assetId: 'd1' } })
  expect(await fetchOwnedDrama('d1')).toMatchObject({ message: '视频资料暂不可用' })
  answer(`GET ${DRAMA}`, { data: approvedDrama({ assetId: 'd2' }) })
  expect(await fetchOwnedDrama('d1')).toMatchObject({ message: '视频资料标识不匹配，请重新进入' })
})

it('takes no list of promo videos with a wrong one in it', async () => {
  const summary = {
    assetId: 'p1',
    draftSequence: 1,
    novelVersionId: 'v1',
    finalCutState: 'confirmed',
    finalCutMediaId: null,
    vodState: 'ready',
    reviewStatus: 'draft',
    starringMode: 'self',
  }
  answer('GET /api/v1/creator/promo-summaries', { data: { items: [summary] } })
  expect(await fetchCreatorPromoSummaries()).toEqual([summary])
  // One unexpected field in one item is enough to reject the whole list.
  answer('GET /api/v1/creator/promo-summaries', { data: { items: [{ ...summary, more: 1 }] } })
  await expect(fetchCreatorPromoSummaries()).rejects.toThrow('宣发摘要响应格式无效')
})
