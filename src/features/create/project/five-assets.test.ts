/*
 * Follows projects of the five-asset flow from their decoded record to what the cards, detail
 * lists, commands and writing checks make of it. Fixtures are small pieces put together by
 * projectOf, and the decoder fills in the rest, so a test names only the members that matter to
 * it. Expected labels and reasons are compared literally, so a change of wording in the code has
 * to be made here too.
 */
import { expect, it } from 'vitest'
import { creationAssetCards, type AssetAction } from './asset-cards'
import { backgroundDetails, methodOptionList, outlineChapterList } from './asset-details'
import { isReadinessAwaitingAssessment } from './asset-reading'
import { buildConfirmItemCommand, buildCreationCommand } from './creation-command-rules'
import { decodeCreationProject, type AssetStage, type CreationProject } from './creation-project'
import { creationContractAvailability, generationFailureText } from './writing-availability'

const IDLE = { completedNovel: false, novelGenerating: false }

/**
 * Content is empty unless given, which is enough where only the existence or status of an asset
 * counts.
 */
const revision = (content: object = {}, rest: object = {}) => ({ id: 'v', hash: 'h', content, ...rest })
const confirmed = { status: 'confirmed', confirmed: revision() }
const draft = { status: 'draft', draft: revision() }

/**
 * rest is spread last and can replace the defaults, such as assetFlow. Version 3 comes back as
 * expectedVersion in the command tests. The throw also rules out null for the type checker.
 */
function projectOf(assets: object, rest: object = {}): CreationProject {
  const project = decodeCreationProject({ storyId: 's', assetFlow: 'five_assets', version: 3, assets, ...rest })
  if (!project) throw new Error('no project')
  return project
}

/**
 * Writes each action as one string: "→" marks one that opens a stage, "-" one that is disabled.
 * "-生成大纲" is thus a disabled button.
 */
const actionsOf = (project: CreationProject, progress = IDLE) =>
  creationAssetCards(project, progress).map(({ actions }) =>
    actions.map(
      ({ label, disabled, viewStage }: AssetAction) => `${viewStage ? '→' : ''}${disabled ? '-' : ''}${label}`,
    ),
  )

it('has a card for every asset, also when nothing is there', () => {
  const cards = creationAssetCards(projectOf({}), IDLE)
  expect(cards.map(({ summary, statusLabel }) => `${statusLabel} ${summary}`)).toEqual([
    '待补 还没有整理好的故事方向。',
    '待补 故事背景还没有整理好。',
    '待补 人物关系与经历仍在整理。',
    '待补 创作方式还可以继续讨论。',
    '待补 整本大纲还在整理。',
  ])
  // Without the five-asset flow there is no background stage, which leaves four cards.
  expect(creationAssetCards(projectOf({}, { assetFlow: 'other' }), IDLE)).toHaveLength(4)
  // The gap in the pattern skips the background card. The people are mere numbers, yet the summary
  // is expected to count all three.
  const [direction, , characters] = creationAssetCards(
    projectOf({ direction: draft, characters: { status: 'draft', draft: revision({ people: [1, 2, 3] }) } }),
    IDLE,
  )
  expect(direction?.summary).toBe('方向草稿已保存，概括待整理。')
  expect(characters?.summary).toBe('人物关系与经历仍在整理。 已整理 3 位人物。')
})

// The last column holds the first action of each card in stage order: direction, background,
// characters, method, outline. After a failure of the characters, the method card offers the same
// retry, since its own step can't come before that. While something is being made, only viewing
// stays enabled.
it.each<[string, object, object, typeof IDLE, string[]]>([
  ['nothing is there', {}, {}, IDLE, ['-生成故事背景', '-生成人物侧写', '-讨论故事创作方式', '-生成大纲', '-待补']],
  [
    'the first two are confirmed',
    { direction: confirmed, background: confirmed },
    {},
    IDLE,
    ['→查看故事背景', '生成人物侧写', '-讨论故事创作方式', '-生成大纲', '-待补'],
  ],
  [
    'characters have failed',
    { direction: confirmed, background: confirmed, characters: draft },
    { generation: { status: 'failed', stage: 'characters' } },
    IDLE,
    ['→查看故事背景', '重试生成人物侧写', '重试生成人物侧写', '-生成大纲', '-待补'],
  ],
  [
    'something is being made',
    { direction: confirmed, outline: confirmed },
    { generation: { status: 'running' } },
    IDLE,
    ['-生成故事背景', '-生成人物侧写', '-讨论故事创作方式', '→查看大纲', '-准备生成故事'],
  ],
  [
    'the story is written',
    { outline: confirmed },
    { readiness: { ready: true } },
    { ...IDLE, completedNovel: true },
    ['-生成故事背景', '-生成人物侧写', '-讨论故事创作方式', '→查看大纲', '查看已有成稿'],
  ],
])('offers the next step when %s', (_, assets, rest, progress, expected) => {
  const actions = actionsOf(projectOf(assets, rest), progress)
  expect(actions.map(([first]) => first)).toEqual(expected)
  // The first actions are compared above; the second has to be the way back to the interview on
  // every card.
  expect(actions.every(([, second]) => second === '继续采访')).toBe(true)
})

// The native path has all five stages without asking for the flow, but its cards offer no
// commands: an asset can be viewed, and a finished story opened from the last card.
it('only shows what is there when a story is made by talking', () => {
  const project = projectOf({ background: draft }, { executionPath: 'native_direction_v1' })
  expect(actionsOf(project)).toEqual([['→查看故事背景'], [], [], [], []])
  expect(actionsOf(project, { ...IDLE, completedNovel: true }).at(-1)).toEqual(['查看已有成稿'])
})

it('names what an outline leaves open, and knows which chapters are confirmed', () => {
  const scenes = [
    { time: '冬夜', goal: '回家' },
    { id: 'x', evidenceIds: ['e'] },
  ]
  // Only chapter "a" has a hash on both sides, and they are equal. The second chapter has neither
  // an id nor a hash, so it gets "chapter-2" and stays unconfirmed.
  const outline = {
    status: 'draft',
    draft: revision({
      chapters: [
        { id: 'a', title: '雪', materialIds: ['m'] },
        { scenes, gaps: [{ question: '谁？' }] },
      ],
    }),
    chapterHashes: { a: 'h1' },
    confirmedChapters: { a: 'h1' },
  }
  // The empty list for scene "x" has to win over its evidence "e": it was looked at and nothing
  // was found.
  const project = projectOf({ outline }, { readiness: { sceneMaterials: { x: [] } } })
  expect(outlineChapterList(project)).toMatchObject([
    { id: 'a', title: '雪', confirmed: true, reviewedHash: 'h1' },
    {
      id: 'chapter-2',
      title: '第 2 章',
      synopsis: '本章梗概待补。',
      gaps: ['待补：谁？'],
      confirmed: false,
      scenes: [
        { id: 'chapter-2-scene-1', title: '场景 1', synopsis: '时间：冬夜；目标：回家' },
        { id: 'x', title: '场景 2', synopsis: '场景梗概待补。', materialIds: [] },
      ],
    },
  ])
  // A confirmed outline with an empty materialHash is enough; no blocker is needed.
  expect(isReadinessAwaitingAssessment(projectOf({ outline: confirmed }))).toBe(true)
})

it('tells what somebody has told from what a model knows', () => {
  const sources = [
    { sourceId: 'k', kind: 'model_knowledge', title: '常识' },
    { sourceId: 'u', kind: 'odd', title: '日记' },
  ]
  // The first rests on model knowledge alone, the second also on a diary, and the third has no
  // text and is left out.
  const entries = [
    { entryId: '1', text: '雪', sourceIds: ['k'] },
    { entryId: '2', text: '灯', sourceIds: ['k', 'u'], verification: 'verified' },
    { entryId: '3' },
  ]
  // The scope of 5 can't be read, and must not take the entries and sources with it.
  const details = backgroundDetails(projectOf({ background: { draft: revision({ entries, sources, scope: 5 }) } }))
  expect(
    details.entries.map(({ id, knowledgeReference, verification }) => [id, knowledgeReference, verification]),
  ).toEqual([
    ['1', true, 'unverified'],
    ['2', undefined, 'verified'],
  ])
  expect(details.sources.map(({ kind }) => kind)).toEqual(['model_knowledge', 'unknown'])
  // No option was chosen, so the one without an id matches the empty choice and is selected.
  const options = methodOptionList(projectOf({ method: { draft: revision({ options: [{}, { id: 'b' }] }) } }))
  expect(options.map(({ id, title, selected }) => [id, title, selected])).toEqual([
    ['method-1', '方案 1', true],
    ['b', '方案 2', false],
  ])
})

// The project has no focus, so continue_interview ends at "direction". The background has failed
// but has a draft, which makes its command "revise" although a revision awaits review.
it.each<[string, AssetStage | undefined, object, object]>([
  ['continue_interview', undefined, {}, { action: 'pause', stage: 'direction', sessionId: 'c' }],
  ['select_method', undefined, { methodId: 'm' }, { action: 'select_method', stage: 'method', methodId: 'm' }],
  ['generate_background', undefined, {}, { action: 'revise', stage: 'background' }],
  ['generate_outline', undefined, {}, { action: 'enter', stage: 'outline', sessionId: 'c' }],
  ['confirm_asset', 'characters', { reviewedHash: 'h' }, { action: 'confirm', stage: 'characters', reviewedHash: 'h' }],
])('turns "%s" into a command', (kind, stage, options, expected) => {
  const generation = { status: 'failed', stage: 'background', reviewAssetRevisionId: 'r' }
  const project = projectOf({ background: draft }, { generation })
  const command = buildCreationCommand(project, kind, { requestId: 'q', sessionId: 'c', stage, ...options })
  // toEqual also fails on a superfluous member: every case passes session "c", and only pause and
  // enter may carry it on.
  expect(command).toEqual({ requestId: 'q', expectedVersion: 3, ...expected })
})

it('never writes a story by a command, and says who confirmed an item', () => {
  expect(() => buildCreationCommand(null, 'generate_novel', { requestId: 'q' })).toThrow(
    'generate_novel_uses_story_generation_route',
  )
  const snapshot = {
    storyId: 's',
    expectedVersion: 2,
    itemId: 'i',
    stage: 'outline' as const,
    script: '三章',
    scriptHash: 'sh',
    assetRevisionId: 'v',
    assetHash: 'a',
  }
  // Without a chat message the source is the card, and the script's hash "sh" is sent, not the
  // asset's "a".
  expect(buildConfirmItemCommand(snapshot, 'q')).toMatchObject({ reviewedHash: 'sh', reviewSource: 'card' })
})

// Each row has a different obstacle. In the first, ready is true, but a background that is only a
// draft still stands in the way.
it.each<[string | null, object, object, typeof IDLE]>([
  ['assets_not_confirmed', { direction: confirmed, background: draft }, { readiness: { ready: true } }, IDLE],
  ['completed_novel', {}, {}, { ...IDLE, completedNovel: true }],
  ['outline_retry', {}, { generation: { status: 'failed', stage: 'outline' } }, IDLE],
  ['native_handoff_required', {}, { executionPath: 'native_direction_v1' }, IDLE],
])('offers no writing: %s', (reason, assets, rest, progress) => {
  expect(creationContractAvailability(projectOf(assets, rest), progress).reason).toBe(reason)
})

it('offers writing once all is confirmed and there is material enough', () => {
  const all = {
    direction: confirmed,
    background: confirmed,
    characters: confirmed,
    method: confirmed,
    outline: confirmed,
  }
  // Confirming everything isn't enough: a missing readiness is decoded as not ready.
  expect(creationContractAvailability(projectOf(all), IDLE).reason).toBe('not_ready')
  expect(creationContractAvailability(projectOf(all, { readiness: { ready: true } }), IDLE).enabled).toBe(true)
})

it('says in plain words what has failed', () => {
  const failure = (error?: object) => {
    const { generation } = projectOf({}, { generation: { status: 'failed', stage: 'outline', error } })
    return generation && generationFailureText(generation)
  }
  // A technical message such as "upstream timeout" isn't shown but gives the general sentence, the
  // same as no error at all. The code invalid_json gives a sentence about the stage, and a Chinese
  // message is passed on trimmed.
  const errors = [undefined, { message: 'upstream timeout' }, { code: 'invalid_json' }, { message: ' 稍后再试 ' }]
  expect(errors.map(failure)).toEqual([
    '生成暂时没有完成，请重试。',
    '生成暂时没有完成，请重试。',
    '大纲暂时没有整理好，可以重试。',
    '稍后再试',
  ])
})
