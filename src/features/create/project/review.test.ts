/*
 * Checks the decisions that lead a creator through a story: whether a summary can be confirmed,
 * which chat text counts as a yes, what is noted as already met, and which button is offered next.
 * Projects are built as plain objects and go through the real decoder, so each row gives just the
 * fields that matter to its case. The storage behind the seen notes is shared, and is emptied
 * before it is counted on.
 */
import { expect, it } from 'vitest'
import { storage } from '@/platform/storage'
import { decodeCreationProject, type CreationProject, type ReviewItem } from './creation-project'
import { isConfirmItemText, reviewConfirmSnapshot } from './review-items'
import { markReviewSeen } from './review-seen'
import { stageAdvanceOf } from './stage-advance'

/**
 * Agrees with `item` below in id, hash, script and scriptHash. A row that changes one of them
 * breaks exactly that comparison.
 */
const revision = { id: 'r1', hash: 'h1', script: '概括', scriptHash: 's1', content: {} }
const item: ReviewItem = {
  id: 'i1',
  stage: 'direction',
  status: 'draft',
  assetRevisionId: 'r1',
  assetHash: 'h1',
  script: '概括',
  scriptHash: 's1',
  unavailableReason: undefined,
}
const projectOf = (more: object): CreationProject =>
  decodeCreationProject({ storyId: 's', version: 2, assetFlow: 'five_assets', ...more })!
/**
 * `more` is spread last and one level deep, so an `assets` key in it would replace the draft
 * direction entirely.
 */
const reviewed = (more: object = {}) =>
  projectOf({ assets: { direction: { status: 'draft', draft: revision } }, ...more })

// The empty `target` is enough, since any object is truthy: it lifts the demand that script and
// scriptHash equal those of the revision. The open question was assessed for 'h1', the present
// hash, so its blocker alone forbids the yes.
it.each<[string, object, Partial<ReviewItem>, boolean]>([
  ['as it was read', {}, {}, true],
  ['once more', {}, { status: 'needs_review' }, false],
  ['of an older revision', {}, { assetRevisionId: 'r0' }, false],
  ['in other words than the asset', {}, { script: '别的', scriptHash: 's2' }, false],
  ['of a part, in its own words', {}, { script: '别的', scriptHash: 's2', target: {} }, true],
  ['while something is being made', { generation: { status: 'running' } }, {}, false],
  ['with an open question', { directionDiscussion: { assessedRevisionHash: 'h1', blockers: ['?'] } }, {}, false],
])('lets a summary be confirmed %s: %j %j', (_case, project, changes, isPossible) => {
  expect(reviewConfirmSnapshot(reviewed(project), { ...item, ...changes }) !== null).toBe(isPossible)
})

it('takes a yes for a yes, and nothing more', () => {
  // Spaces and closing punctuation are dropped, then the whole text must equal a known phrase. A
  // word before or after it, as in the last two, makes it ordinary talk.
  const texts = ['确认 这一条！', '我确认这条', '确认这条吧']
  expect(texts.map(isConfirmItemText)).toEqual([true, false, false])
})

it('notes what somebody has met, two hundred things at most', () => {
  storage.keys().forEach(storage.remove)
  expect([markReviewSeen('u', 'a'), markReviewSeen('u', 'a'), markReviewSeen('', 'a')]).toEqual([true, false, false])
  // 'a' and k0 to k198 fill the 200 places. Noting k199 keeps the last 199 entries and adds
  // itself, which pushes out 'a', so it counts as new again.
  for (let index = 0; index < 200; index += 1) markReviewSeen('u', `k${index}`)
  expect(markReviewSeen('u', 'a')).toBe(true)
})

const made = { status: 'draft', draft: revision }
const yes = { status: 'confirmed', confirmed: revision }
const at = (stage: string) => ({ focus: { mode: 'creation', stage } })
// Undefined stands for no offer. The earliest unconfirmed asset goes first: a background that
// needs review comes before a draft outline.
it.each([
  [{ ...at('background'), assets: { background: made } }, '确认故事背景'],
  [{ ...at('background'), assets: { background: yes } }, '生成人物侧写'],
  [{ ...at('background'), assets: { background: yes }, assetFlow: 'four' }, undefined],
  [{ ...at('characters'), assets: { characters: yes } }, '生成创作方式'],
  [{ ...at('method'), assets: { method: made } }, '选择创作方式'],
  [
    { ...at('method'), assets: { method: { ...yes, confirmed: { ...revision, content: { selectedOptionId: 'm' } } } } },
    '生成大纲',
  ],
  [{ ...at('outline'), assets: { characters: yes, outline: made } }, '确认整本大纲'],
  [{ ...at('outline'), assets: { characters: yes, outline: yes } }, undefined],
  [{ ...at('outline'), assets: { background: { ...yes, status: 'needs_review' }, outline: made } }, '确认故事背景'],
  [{ assets: { direction: yes } }, '生成故事背景'],
  // It was left out while the story couldn't be read.
  [{ assets: { direction: yes, characters: yes, outline: yes } }, '生成故事背景'],
  [{ assets: { direction: yes }, generation: { status: 'running', stage: 'background' } }, undefined],
  [{ assets: { direction: yes }, generation: { status: 'failed', stage: 'background' } }, '重试生成故事背景'],
  [{ assets: { direction: yes }, executionPath: 'native_direction_v1' }, undefined],
  [{ ...at('characters'), assets: { characters: made }, reviewLedger: { items: [] } }, undefined],
  [{ ...at('characters'), assets: { characters: yes }, reviewLedger: { items: [] } }, '生成创作方式'],
  [{ focus: { mode: 'interview', stage: 'characters' }, assets: { characters: yes } }, '生成创作方式'],
  [{ focus: { mode: 'interview', stage: 'characters' }, assets: { characters: made } }, '确认人物侧写'],
  [{ focus: { mode: 'interview' }, assets: { characters: made }, reviewLedger: { items: [] } }, '查看人物侧写'],
  [
    { ...at('characters'), assets: { characters: made }, assetFlow: 'four', readiness: { ready: true } },
    '生成创作方式',
  ],
])('offers the next step of %j: %s', (project, action) => {
  expect(stageAdvanceOf(projectOf(project))?.action).toBe(action)
})
