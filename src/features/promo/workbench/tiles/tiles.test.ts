/*
 * Checks the tile helpers on decoded sample records: names, steps, the tiles from each source, the
 * generation that counts and the progress of automatic assets. Most tests use the id "umbrella",
 * which the sample workspace has selected at binding revision 2, next to a "station" scene that is
 * still missing.
 */
import { expect, it } from 'vitest'
import { medium, version } from '../records/test-records'
import { cleanAssetName, objectNameStem } from './asset-names'
import { carryTileImages, sameTileMedia } from './asset-tile'
import { generationTiles, libraryTiles, selectedAssetTile } from './build-tiles'
import { activeGeneration, latestTaskGeneration, upsertOperation } from './generations'
import { objectAssetProgress } from './object-asset-progress'
import { assetItemsOfTab, assetSteps, type PromoAssetKind } from './stage-requirement'
import { native, operation, readWorkspace, stageItem } from './test-stage'

// A kind prefix goes only with a separator behind it, so the third name stays whole. Remarks about
// position or year are dropped, others such as the owner's are kept. When nothing is left, the
// noun of the kind steps in.
it.each<[string, PromoAssetKind, string]>([
  ['道具：木剑（左起第二把）', 'prop', '木剑'],
  ['关键道具 · 怀表（母亲的）', 'prop', '怀表（母亲的）'],
  ['道具木剑', 'prop', '道具木剑'],
  ['（1998年）', 'prop', '道具'],
  ['场景 · 老屋 | 夜', 'scene', '老屋·夜'],
  ['  ', 'character', '人物'],
])('calls %s, a %s, %s', (name, kind, shown) => expect(cleanAssetName(name, kind)).toBe(shown))

// Brackets are counted by depth, so nested ones vanish completely. A closing bracket without an
// opening one can't push the depth below zero, and the text after it survives. A bare kind with a
// number falls back to the noun, as pictures get numbers of their own.
it.each([
  ['木剑（主角的）(旧)', '木剑'],
  ['信（写给（早逝的）母亲）封', '信封'],
  ['木）剑', '木剑'],
  ['道具 3', '道具'],
])('names the pictures of %s after %s', (name, stem) => expect(objectNameStem(name, 'prop')).toBe(stem))

const character = (id: string, entityRef: string, more: object = {}, kind = 'character_look') =>
  stageItem(id, { kind: 'character', entityRef, native: native(id, kind, more) })

it('walks through characters, not through their ages, and leaves out who has none', () => {
  // The last two drop out for different reasons: "ageless" has no age constraint, while "name" has
  // one but is an identity, not a look.
  const items = [
    character('young', 'grandma'),
    character('old', 'grandma'),
    character('boy', 'grandson'),
    character('ageless', 'ghost', { constraints: [] }),
    character('name', 'ghost', {}, 'character_identity'),
  ]
  const shown = assetItemsOfTab(items, 0)
  expect(shown.map((item) => item.id)).toEqual(['young', 'old', 'boy'])
  const { steps, index } = assetSteps(shown, 'row-old')
  // Three looks make two steps. "old" isn't a step itself, yet it is found at index 0 through its
  // entity, the grandmother.
  expect([steps.length, index]).toEqual([2, 0])
  expect(assetSteps([], 'row-old')).toEqual({ steps: [], index: -1 })
})

it('numbers the candidates of a prop through all generations, those of a character in each', () => {
  const drawn = [operation('first', ['a', 'b']), operation('second', ['a'])]
  const names = (kind: PromoAssetKind) =>
    generationTiles(drawn, stageItem('umbrella', { kind })).map((tile) => tile.name)
  expect(names('prop')).toEqual(['道具候选 1', '道具候选 2', '道具候选 3'])
  expect(names('character')).toEqual(['人物候选 1', '人物候选 2', '人物候选 1'])
  // Without candidates the generation itself becomes a tile, and its empty description gives way
  // to the general label.
  expect(generationTiles([operation('third', [], { state: 'cancelled' })], stageItem('umbrella'))).toMatchObject([
    { key: 'task-third', name: '生成任务', state: 'failed', media: [] },
  ])
})

it('offers what the library may give, under a name that says something', () => {
  const candidate = (id: string, more: object = {}) => ({
    id,
    kind: 'prop',
    display_name: '长柄伞',
    revision: '1',
    library_version: version(id),
    media: [],
    applicability: 'matching_identity' as const,
    authorization: 'readable' as const,
    ...more,
  })
  // "foreign" fails on applicability and "withdrawn" on authorization, so each of the two
  // conditions is tested alone.
  const candidates = [
    candidate('own', { display_name: 'prop.12' }),
    candidate('foreign', { applicability: 'not_applicable' }),
    candidate('withdrawn', { authorization: 'unavailable' }),
    candidate('long'),
  ]
  expect(libraryTiles(candidates, stageItem('umbrella')).map(({ key, name }) => [key, name])).toEqual([
    ['library-own', '旧伞'],
    ['library-long', '长柄伞'],
  ])
})

it('shows a choice only while the server still has it, and keeps its pictures', () => {
  const workspace = readWorkspace()
  const tile = selectedAssetTile(workspace, stageItem('umbrella'))
  if (!tile) throw new Error('no tile')
  const read = { ...tile, thumbnail: 'data:small' }
  expect(carryTileImages(tile, read).thumbnail).toBe('data:small')
  // The pictures are still equal, but without a selection the tile has no library version to
  // match, so nothing is carried over.
  expect(carryTileImages({ ...tile, selection: undefined }, read).thumbnail).toBe('')
  const [chosen] = workspace.coverage.items
  // Coverage moves to revision 3 while the selected asset stays at 2, which makes the choice
  // stale.
  if (chosen) chosen.binding_revision += 1
  expect(selectedAssetTile(workspace, stageItem('umbrella'))).toBeNull()
})

it('compares pictures in their order', () => {
  const showing = (...media: ReturnType<typeof medium>[]) => ({ requirementId: 'umbrella', media })
  const [front, back] = [medium('front'), medium('back')]
  expect(sameTileMedia(showing(front, back), showing(front, back))).toBe(true)
  expect(sameTileMedia(showing(front, back), showing(back, front))).toBe(false)
  // Two tiles without pictures don't count as showing the same, or unrelated tasks would pass for
  // equal.
  expect(sameTileMedia(showing(), showing())).toBe(false)
  // A missing role means "main", so both records stand for one picture.
  const plain = { ...medium('main'), role: undefined }
  expect(sameTileMedia(showing(medium('main')), showing(plain as never))).toBe(true)
})

it('finds the generation that still counts', () => {
  const task = (revision: number) => ({ task: { id: 'task', revision, selection_revision: 0 } })
  const [newer, older] = [operation('newer', [], task(2)), operation('older', [], task(1))]
  // The list order is turned round here: revision 2 comes first and must hold against revision 1
  // of the same task.
  expect(latestTaskGeneration([newer, older], 'umbrella')).toBe(newer)
  // "next" has a task of its own, so it wins by position although its revision is only 1.
  expect(latestTaskGeneration([older, newer, operation('next')], 'umbrella')?.operation_key).toBe('next')

  const blocked = (issue: string) =>
    operation('drawn', [], { state: 'blocked', run: { id: 'run', revision: 1, state: 'blocked', issue_code: issue } })
  const lost = blocked('image_submit_unknown')
  // Nobody knows how this submission ended, so the blocked generation still counts as active.
  expect(activeGeneration([lost], 'umbrella')).toBe(lost)
  // A provider failure does stop a run. As the newest, it hides the earlier one that is still
  // unsettled.
  expect(activeGeneration([lost, blocked('image_provider_failed')], 'umbrella')).toBeNull()
  expect(activeGeneration([lost, operation('ready', ['a'])], 'umbrella')).toBeNull()
  // The operation key is the same, so the entry is replaced where it stands and the list doesn't
  // grow.
  expect(upsertOperation([newer, older], { ...newer, description: '红伞' })).toMatchObject([
    { description: '红伞' },
    { operation_key: 'older' },
  ])
})

it('counts the props and scenes that are chosen by themselves', () => {
  const capabilities = { automatic_object_assets: true }
  const workspace = readWorkspace({ capabilities })
  // The overall state "partial" doesn't stall by itself, which leaves the answer to the item.
  const attention = (id: string) => ({ state: 'partial', items: [{ state: 'needs_attention', requirement_ids: [id] }] })
  expect(objectAssetProgress(workspace, null)).toEqual({ ready: 1, total: 2, stalled: false })
  // The umbrella is already registered, so its trouble holds nothing up. The station is still
  // pending, and the next line expects a stall.
  expect(objectAssetProgress(workspace, attention('umbrella'))?.stalled).toBe(false)
  expect(objectAssetProgress(workspace, attention('station'))?.stalled).toBe(true)
  expect(objectAssetProgress(readWorkspace(), null)).toBeNull()
  // With nothing left to wait for the answer is null, not two of two.
  for (const item of workspace.coverage.items) item.state = 'registered_bindable'
  expect(objectAssetProgress(workspace, null)).toBeNull()
})
