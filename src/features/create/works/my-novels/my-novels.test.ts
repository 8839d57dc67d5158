/*
 * Tries the story cards, the choice of promo video, the list and the way to the editor, the last
 * two against an app whose server answers are set by path. A test puts functions into `answers`,
 * and they run when a request comes, so a variable such as `isDown` can turn a failing server into
 * a working one midway. The hooks sign in before each test and clear up after it.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getAccountState } from '@/features/account/account-state'
import { openAccountApp, signInAs, type AccountApp } from '../../../../../tests/support/account-app'
import type { CreatorPromoSummary } from '../../publishing/dramas/promo-summaries'
import { resetWorksLoaders } from '../works-loaders'
import { findNovelEditor } from './find-novel-editor'
import { describePromo, novelCardActions, promoOfWork } from './novel-card'
import { useMyNovels } from './use-my-novels'

let app: AccountApp
/**
 * The app gets this very object in `beforeEach`, and tests add to it afterwards. That is why it is
 * emptied key by key and not replaced.
 */
const answers: Parameters<typeof openAccountApp>[0] = {}

beforeEach(() => {
  app = openAccountApp(answers)
  signInAs('lin')
  getAccountState().login('lin')
})
afterEach(() => {
  for (const path of Object.keys(answers)) delete answers[path]
  resetWorksLoaders()
  app.close()
})

const novel = (assetId: string, facts: object = {}) => ({
  assetId,
  draftSequence: 1,
  chapterIds: ['c1'],
  metadata: { title: assetId },
  workStatus: 'draft',
  ...facts,
})
const promo = (assetId: string, facts: Partial<CreatorPromoSummary> = {}): CreatorPromoSummary => ({
  assetId,
  draftSequence: 1,
  novelVersionId: 'v1',
  finalCutState: 'unconfirmed',
  finalCutMediaId: null,
  vodState: 'none',
  reviewStatus: 'draft',
  starringMode: 'ai',
  ...facts,
})

// The undefined row takes the default status `unavailable`, hence the label for a retry. The last
// column stands for both the promo and the production button.
it.each([
  ['draft', '编辑发布', 'edit', true, false],
  ['generating', '刷新生成状态', 'retry', false, false],
  ['published', '查看详情', 'open', true, true],
  ['delisted', '查看下架', 'edit', true, false],
  [undefined, '刷新重试', 'retry', false, false],
] as const)('offers for a story that is %s: %s', (status, secondaryLabel, secondaryAction, showRead, isFinished) => {
  expect(novelCardActions(status)).toMatchObject({
    secondaryLabel,
    secondaryAction,
    showRead,
    showCreatePromo: isFinished,
    showProduction: isFinished,
  })
})

it('shows the finished promo video of the version that readers have', () => {
  const finished = promo('p3', { finalCutState: 'confirmed', finalCutMediaId: 'm1' })
  // It is finished too and comes first in the list, so choosing by completion alone would return
  // it.
  const older = { ...finished, assetId: 'p1', novelVersionId: 'v0' }
  const work = { publishedVersionId: 'v1' }
  expect(promoOfWork(work, [older, promo('p2'), finished])).toBe(finished)
  expect(promoOfWork(work, [older, promo('p2')])?.assetId).toBe('p2')
  expect(promoOfWork(work, [older])).toBeUndefined()
  // Null on both sides must not count as the same version.
  expect(promoOfWork({ publishedVersionId: null }, [promo('p4', { novelVersionId: null })])).toBeUndefined()
  const texts = describePromo(promo('p', { vodState: 'transcoding', reviewStatus: 'pending' }))
  expect(texts).toMatchObject({ review: '审核中', video: '转码中…' })
})

it('keeps the list when a reload fails, and says so when there is none', async () => {
  let isDown = true
  answers['/api/v1/novels'] = () => (isDown ? { status: 503, error: 'down' } : { data: { items: [novel('a1')] } })
  const { works, phase, promoPhase, statusMessage, load, forget } = useMyNovels()
  await load()
  // No answer for the promo summaries is set yet, so they fail as well.
  expect([phase.value, statusMessage.value, promoPhase.value]).toEqual(['error', '作品列表暂不可用', 'error'])
  isDown = false
  answers['/api/v1/creator/promo-summaries'] = () => ({ data: { items: [promo('p1')] } })
  // The second call joins the first: with the failed load before, that makes 2 requests for the
  // stories, not 3.
  await Promise.all([load(), load()])
  expect(app.sent.filter(({ path }) => path === '/api/v1/novels')).toHaveLength(2)
  expect([phase.value, promoPhase.value, works.value.length]).toEqual(['ready', 'ready', 1])
  isDown = true
  await load()
  await vi.waitFor(() => expect(app.sent.filter(({ path }) => path === '/api/v1/novels')).toHaveLength(3))
  // The item from the earlier load is still there, so the phase stays `ready` despite the failure.
  expect([phase.value, works.value.length]).toEqual(['ready', 1])
  forget()
  expect(works.value).toEqual([])
})

it.each([
  ['adopted', 'confirmed', 'dsh', '/pages/create/story-info-editor?assetId=a1'],
  ['first version', 'unconfirmed', 'dsh', '/pages/create/my-stories?assetId=a1'],
  ['early', 'unconfirmed', 'upload', '/pages/create/novel-editor?novelId=a1'],
  ['unknown', 'unconfirmed', '', null],
])('finds the editor of a story that is %s', async (_what, state, assetSourceKind, route) => {
  // A confirmed story is decided by this answer alone; for the others the source kind of the draft
  // decides.
  answers['/api/v1/novels/a1/confirmation'] = () => ({ data: { assetId: 'a1', state, metadataRevision: 1 } })
  answers['/api/v1/novels/a1'] = () => ({ data: novel('a1', { metadataRevision: 1, assetSourceKind }) })
  expect(await findNovelEditor('a1', () => true)).toBe(route)
})
