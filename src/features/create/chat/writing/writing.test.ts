/*
 * Checks the rules around a story's writing contract: the card that sums it up, readiness texts,
 * requests for proposals, generation attempts, dismissed contracts, titles and write wishes.
 * Projects come from one builder that confirms all five assets unless told otherwise and passes
 * them through the real decoder. Requests and callbacks are mocks, so the tests can count calls
 * and choose the answers.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { storage } from '@/platform/storage'
import { decodeCreationProject, type CreationProject } from '../../project/creation-project'
import { buildContractCard, confirmedAssetRefs } from './contract-card'
import { generationAttemptStatus, generationRecoveryAction } from './generation-attempt'
import { isContractDismissed, rememberContractDismissed } from './owner-notes'
import { createAssetReviewPreparer, type ContractContext } from './proposal-preparer'
import { readinessIssueText } from './readiness'
import { applyStoryMeta } from './story-meta'
import { storyTitleCandidates } from './story-title'
import { isWriteIntent } from './write-intent'

const STAGES = ['direction', 'background', 'characters', 'method', 'outline']
/**
 * The second argument adds to the revision itself, beside its content, or replaces fields such as
 * the script.
 */
const confirmed = (content: object = {}, more: object = {}) => ({
  status: 'confirmed',
  confirmed: { id: 'r1', hash: 'h1', script: '', content, ...more },
})
/**
 * The first argument replaces top-level fields, the second whole assets by stage. The decoder's
 * result is taken as non-null, so changes have to leave a decodable project.
 */
function projectWith(changes: object = {}, assets: object = {}): CreationProject {
  const all = { ...Object.fromEntries(STAGES.map((stage) => [stage, confirmed()])), ...assets }
  const base = { storyId: 's1', ownerUserId: 'u1', sessionId: 'c1', version: 3, assetFlow: 'five_assets' }
  const project = { ...base, executionPath: 'native_direction_v1', assets: all, readiness: {}, focus: {}, ...changes }
  return decodeCreationProject(project)!
}

// Dismissed contracts are remembered outside the test's own variables, so storage is emptied
// before each test.
beforeEach(() => storage.keys().forEach(storage.remove))

it('sums a contract up in a line for each asset', () => {
  const people = ['外婆', '我', '老何', '王婶', '阿远'].map((name) => ({
    id: name,
    name,
    facts: [{ text: `${name}来过` }],
  }))
  // The third entry has no entryId and isn't counted, hence '2 条' below.
  const background = {
    scope: {},
    entries: [{ entryId: 'e1', text: '巷子' }, { entryId: 'e2', text: '雨' }, { text: '无' }],
  }
  const method = {
    options: [
      { id: 'm1', title: '书信' },
      { id: 'm2', title: '倒叙', voice: '平静' },
    ],
    selectedOptionId: 'm2',
  }
  const card = buildContractCard(
    projectWith(
      {},
      { background: confirmed(background), characters: confirmed({ people }), method: confirmed(method) },
    ),
  )
  // Five people give three shown and an overflow of 2. The direction has no content and gets a
  // placeholder, and the method is named after the selected option, m2, not the first one.
  expect(card?.lines.map(({ value }) => value)).toEqual(['方向概括待整理', '背景条目 2 条', '3 位人物', '倒叙'])
  expect(card?.lines[2]).toMatchObject({ overflow: '等 2 位人物', people: [{ line: '外婆来过' }, {}, {}] })
  expect(card?.lines[3]?.hint).toBe('平静')
})

it('introduces people as it was done aloud, but only from the same revision', () => {
  const people = [{ id: 'p1', name: '外婆', facts: [{ text: '修伞' }] }]
  const lineWith = (presentation: object) =>
    buildContractCard(
      projectWith({}, { characters: confirmed({ people }, { script: '概括', characterPresentation: presentation }) }),
    )?.lines[2]?.people?.[0]?.line
  const told = { assetScript: '概括', people: [{ personId: 'p1', script: '话少的人' }] }
  expect(lineWith(told)).toBe('话少的人')
  // The presentation's assetScript no longer equals the revision's script, so the line falls back
  // to the person's first fact. The same happens when the presentation doesn't mention the person.
  expect(lineWith({ ...told, assetScript: '旧的概括' })).toBe('修伞')
  expect(lineWith({ ...told, people: [] })).toBe('修伞')
})

it('names what was confirmed only when all five assets are', () => {
  expect(confirmedAssetRefs(projectWith())).toContain('["outline","r1","h1"]')
  expect(confirmedAssetRefs(projectWith({}, { method: { status: 'draft' } }))).toBeNull()
})

// The last row shows that a ready project has no issue text, whatever blockers it still lists. An
// unknown blocker gets the general sentence instead of silence.
it.each([
  [{ blockers: [] }, null],
  [{ blockers: ['outline_changed'] }, '正在核对素材，稍后这里会出现确认卡。'],
  [
    { blockers: ['scene_material_missing: scene-1', 'scene-1：没有细节', 'scene_2: x'] },
    '还有 2 个场景缺少你讲过的细节支撑，可以在对话里补充。',
  ],
  [{ blockers: ['method_not_confirmed'] }, '还有资产没有确认完，可以回到对应阶段确认。'],
  [{ blockers: ['new_reason'] }, '还有写作要求或事实待核对；补充意见可以优先用于正文，无需同步修改大纲。'],
  [{ ready: true, blockers: ['new_reason'] }, null],
])('says of the readiness %j: %s', (readiness, text) => {
  // The row is spread last, so it could replace the materialHash. No outlineHash is given.
  expect(readinessIssueText(projectWith({ readiness: { materialHash: 'm', ...readiness } }))).toBe(text)
})

const context: ContractContext = {
  pageActive: true,
  ownerId: 'u1',
  sessionId: 'c1',
  storyId: 's1',
  pageEpoch: 1,
  accountGeneration: 1,
}

it('asks once for each state of a project, and twice at most for the same assets', async () => {
  // The test compares this very reference with what onProposal receives.
  const nativeWritingProposalRef = { nativeHandoffId: 'n', sourceRpcId: 's', userMessageEventId: 'e' }
  const request = vi.fn().mockResolvedValue({ status: 'accepted', nativeWritingProposalRef })
  const onProposal = vi.fn()
  const { prepare } = createAssetReviewPreparer({ request, isCurrent: () => true, onProposal })
  const ask = (version: number) => prepare({ project: projectWith({ version }), context })
  // Both calls start before the request settles, so they share one promise and toBe can compare
  // identity.
  const [first, same] = await Promise.all([ask(3), ask(3)])
  expect(first).toBe(same)
  // The request has settled and left the running map, so this call is stopped by the record of
  // tried attempts instead.
  expect(await ask(3)).toEqual({ status: 'deduplicated' })
  await ask(4)
  // Versions 3 and 4 have used up both attempts for these assets, so a new version doesn't help.
  expect(await ask(5)).toEqual({ status: 'skipped', reason: 'retry_limit' })
  expect(request).toHaveBeenCalledTimes(2)
  expect(onProposal).toHaveBeenCalledWith(nativeWritingProposalRef, context, expect.any(String))
})

it('drops an answer for a page that has moved on', async () => {
  // The request fails on purpose: a late failure has to end as 'stale' as well, not as an error
  // shown on the new page.
  const request = vi.fn().mockRejectedValue(new Error('late'))
  const { prepare } = createAssetReviewPreparer({ request, isCurrent: () => false, onProposal: vi.fn() })
  expect(await prepare({ project: projectWith(), context })).toEqual({ status: 'stale' })
})

const done = {
  status: 'done',
  generationStatus: 'done',
  importStatus: 'done',
  billingStatus: 'settled',
  billingSequence: 3,
  novelId: 'n1',
}
// With no attempt known, the handoff's own status decides. 'done' also needs a finished import and
// a novel id, and a failed attempt counts as 'failed' when its billing is 'not_applicable' but
// stays 'unknown' while it is 'reserved'.
it.each([
  [undefined, 'queued', 'running'],
  [undefined, 'expired', 'unknown'],
  [done, '', 'done'],
  [{ ...done, novelId: '' }, '', 'unknown'],
  [{ ...done, importStatus: 'running' }, '', 'unknown'],
  [{ status: 'failed', billingStatus: 'reserved' }, '', 'unknown'],
  [{ status: 'failed', billingStatus: 'not_applicable' }, '', 'failed'],
  [{ status: 'running', importStatus: 'failed' }, '', 'unknown'],
])('tells how an attempt %j of a handoff that is "%s" stands: %s', (attempt, handoff, status) => {
  expect(generationAttemptStatus(attempt, handoff)).toBe(status)
})

it('begins anew only after a failure that left nothing behind', () => {
  const attempt = {
    jobId: 'j1',
    status: 'failed',
    generationStatus: 'failed',
    importStatus: 'not_started',
    billingStatus: 'failed',
    billingSequence: 1,
    novelId: null,
    dshTaskId: 'd1',
  }
  const tracked = { storyId: 's1', nativeHandoffId: 'n1', taskId: 'j1' }
  // Each case changes one failed attempt, so the result can be put down to the fields given.
  const mayBegin = (changes: object) =>
    generationRecoveryAction({ ...tracked, attempt: { ...attempt, ...changes } }, tracked)
  expect(mayBegin({})).toBe(true)
  // A missing task id alone isn't proof that nothing began; the next case adds a dispatchStatus of
  // 'not_started' and is allowed.
  expect(mayBegin({ dshTaskId: null })).toBe(false)
  expect(mayBegin({ dshTaskId: null, dispatchStatus: 'not_started' })).toBe(true)
  expect(mayBegin({ novelId: 'n1' })).toBe(false)
})

it('remembers the last two hundred contracts that were put away', () => {
  // The bound is inclusive, so this stores 201 entries, f0 to f200, and pushes out f0.
  for (let index = 0; index <= 200; index += 1) rememberContractDismissed('u1', `f${index}`)
  // Storing f1 again makes it the newest, so 'new' then pushes out f2 and f1 survives.
  rememberContractDismissed('u1', 'f1')
  rememberContractDismissed('u1', 'new')
  expect(['f0', 'f1', 'f2', 'new'].map((one) => isContractDismissed('u1', one))).toEqual([false, true, false, true])
})

it('calls a story by the best title that is known', () => {
  const project = projectWith({}, { outline: confirmed({ summary: '七章' }), direction: confirmed({ title: '红伞' }) })
  // The sample title is passed over although it was requested, and the direction's title wins over
  // the outline's summary.
  expect(storyTitleCandidates({ storyId: 's1', requestedTitle: 'vorevar', project })).toBe('红伞')
  const storyMeta = { stories: [{ storyId: 's1', title: ' 月亮 ' }] }
  expect(storyTitleCandidates({ storyId: 's1', storyMeta })).toBe('月亮')
})

// Spaces and closing punctuation don't hide a wish. The second text contains the wish '帮我写' too,
// but a refusal outweighs it.
it.each([
  ['可以写了 ！ ', true],
  ['先不写，帮我写大纲', false],
  ['我外婆会写信', false],
])('reads the wish to have a story written in "%s": %s', (text, isWish) => {
  expect(isWriteIntent(text)).toBe(isWish)
})

it('drops what was loaded of the stories once the chat has new cards', () => {
  const commit = vi.fn()
  const apply = (projectionToken: number, currentLoadToken = 1) =>
    applyStoryMeta({
      loadToken: 1,
      currentLoadToken,
      projectionToken,
      meta: { storyCards: [] },
      commit,
      // Stands in for a chat that takes cards just for projection 7.
      restoreStoryCards: (_cards, token) => token === 7,
    })
  // The first call fails on the projection, the second because load 2 has overtaken load 1, and
  // the third alone commits.
  expect([apply(6), apply(7, 2), apply(7)]).toEqual([false, false, true])
  expect(commit).toHaveBeenCalledTimes(1)
})
