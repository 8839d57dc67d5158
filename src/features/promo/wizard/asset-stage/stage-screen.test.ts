/*
 * Checks the plain functions behind the asset stage: which main action is offered, when a refresh
 * is, how a stroke becomes a step, how progress is told and how candidates are marked. The tests
 * build a full set of facts with the stage helper and override just the fields they are about, so
 * no component is mounted. Expected values are the Chinese labels and intents that the functions
 * return.
 */
import { expect, it } from 'vitest'
import { medium, version } from '../../workbench/records/test-records'
import type { PromoAssetTile } from '../../workbench/tiles/asset-tile'
import type { PromoStageRequirement } from '../../workbench/tiles/stage-requirement'
import { primaryAction, refreshAction, swipeDirection, type StageAction } from './stage-actions'
import type { AssetStageFacts } from './stage-facts'
import { assetProgressSteps } from './stage-progress'
import { stageTiles } from './stage-tiles'

/**
 * One id serves as itemRef, id and entityRef, so a test can use the same word for the coverage,
 * the place and a tile's requirement.
 */
const item = (id: string, kind: PromoStageRequirement['kind'] = 'prop'): PromoStageRequirement => ({
  itemRef: id,
  id,
  entityRef: id,
  kind,
  name: '旧伞',
  description: '',
  variant: '',
  required: true,
  separate: true,
  native: null,
  sourceIds: [],
})
const umbrella = item('umbrella')

/**
 * By default the stage stands on the umbrella, the first of two props on tab 1, with one scene
 * after them. The overrides are spread last, so they win over these values.
 */
const stage = (more: Partial<AssetStageFacts> = {}): AssetStageFacts => ({
  title: '雨停之前',
  tab: 1,
  itemRef: 'umbrella',
  furthestTab: 1,
  known: true,
  charactersPreparing: '',
  requirements: [umbrella, item('letter'), item('station', 'scene')],
  coverage: {},
  confirmedRoles: [],
  choices: {},
  choice: null,
  defaultChoice: null,
  defaultStatus: '',
  cardConfirmation: null,
  confirmingChoice: null,
  tiles: [],
  listState: 'ready',
  more: false,
  moreState: null,
  objectImageNames: {},
  activeGeneration: null,
  status: '',
  loadError: '',
  ...more,
})

/**
 * The station is the last requirement and the one scene, so no asset comes after it.
 */
const LAST = { tab: 2, itemRef: 'station' }
/**
 * A row holds the test's name, the part of the action that must match, and the facts laid over the
 * defaults. Fields of the action that a row leaves out aren't checked.
 */
const ACTIONS: [string, Partial<StageAction>, Partial<AssetStageFacts>][] = [
  ['leads on', { intent: 'next', label: '下一步', isDisabled: false }, {}],
  ['waits for a choice', { label: '下一步', isDisabled: true }, { nextDisabled: true }],
  ['sends everything from the last asset', { label: '确认全部资产' }, LAST],
  ['only leads on where the server confirms', { label: '下一步' }, { ...LAST, automaticObjectAssets: true }],
  [
    'loads again what was lost',
    { intent: 'retry', label: '重新加载', isDisabled: false },
    { loadError: '网络不通', nextDisabled: true },
  ],
  ['takes up what has halted', { intent: 'recover', label: '重试确认' }, { pending: true, paused: true }],
  ['leaves alone what goes on by itself', { intent: 'next' }, { pending: true }],
  ['says that it confirms', { label: '确认中…', isDisabled: true, isWaiting: true }, { handoffPhase: 'confirming' }],
]
it.each(ACTIONS)('%s', (_what, action, facts) => {
  expect(primaryAction(stage(facts))).toMatchObject(action)
})

it('looks after characters whose state is unclear', () => {
  const characters = { tab: 0, itemRef: null, status: '正在同步' }
  expect(refreshAction(stage(characters))?.intent).toBe('refresh')
  // The same unclear status leads to recovering instead of refreshing once something is pending;
  // without a status nothing is offered at all.
  expect(refreshAction(stage({ ...characters, pending: true }))?.intent).toBe('recover')
  expect(refreshAction(stage({ ...characters, status: '' }))).toBeNull()
})

// A stroke to the left leads on, one to the right leads back. The third is level but too short at
// 39, and the last is as long as the first but too steep at 45 down, so both give 0.
it.each([
  [-60, 0, 1],
  [60, 10, -1],
  [-39, 0, 0],
  [-60, 45, 0],
])('takes a stroke of %i by %i for a step of %i', (dx, dy, direction) => {
  expect(swipeDirection(dx, dy)).toBe(direction)
})

it('tells how far each kind of asset is', () => {
  // The letter is left out of the coverage, so one of two props counts as confirmed, while the
  // single scene is complete.
  const steps = assetProgressSteps(
    stage({ coverage: { umbrella: 'registered_bindable', station: 'registered_bindable' } }),
  )
  expect(steps.map(({ label, text, state }) => [label, text, state])).toEqual([
    ['道具资产', '1/2 已确认', 'current'],
    ['场景资产', '1/1 已确认', 'complete'],
  ])
  expect(assetProgressSteps(stage({ known: false, requirements: [] })).map(({ text }) => text)).toEqual(
    Array.from({ length: 3 }, () => '等待整理'),
  )
})

it('marks the kinds of assets that were passed, also for somebody who is back at one of them', () => {
  // Nothing is covered here, so the props stay open although they were passed: having passed a
  // kind doesn't mean that it is confirmed.
  const steps = assetProgressSteps(stage({ tab: 1, furthestTab: 2 }))
  expect(steps.map(({ state, isShown, isPassed }) => [state, isShown, isPassed])).toEqual([
    ['open', true, true],
    ['current', false, false],
  ])
})

/**
 * The key also becomes the media version, so two tiles differ in their media unless a test hands
 * the same media to both.
 */
const tile = (key: string, more: Partial<PromoAssetTile> = {}): PromoAssetTile => ({
  key,
  requirementId: 'umbrella',
  name: '旧伞',
  origin: 'library',
  state: 'ready',
  thumbnail: `data:${key}`,
  media: [{ ...medium('main'), media_version_ref: key }],
  ...more,
})

it('marks the choice, and shows it once', () => {
  const drawn = tile('drawn', {
    origin: 'result',
    result: { candidate_set_ref: 'set', candidate_key: 'one', outputs: { image: medium() } },
  })
  const selection = {
    requirement_id: 'umbrella',
    binding_revision: 1,
    library_version: version('lib'),
    media: drawn.media,
  }
  // This tile carries the media of the drawn one together with a selection, which makes it a
  // second copy of the choice. It has to vanish from the list, leaving two of three tiles.
  const kept = tile('kept', { selection, media: drawn.media })
  const shown = stageTiles(
    stage({
      tiles: [kept, drawn, tile('other')],
      choice: drawn,
      coverage: { umbrella: 'registered_bindable' },
      objectImageNames: { drawn: '旧伞2-1' },
    }),
    umbrella,
  )
  expect(shown.map((one) => [one.tile.key, one.name, one.number, one.label])).toEqual([
    ['drawn', '旧伞', '2-1', '已确认'],
    ['other', '旧伞', '', ''],
  ])
})
