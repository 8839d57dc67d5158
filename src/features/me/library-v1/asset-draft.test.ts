/*
 * Checks which problem a draft is told first, and which ages will be drawn. `READY` holds what
 * each kind and mode needs to pass; `problemOf` lays it over an empty draft and then applies the
 * changes of a case, so each row shows what one deviation does.
 */
import { expect, it } from 'vitest'
import { createAssetDraft, generationPeriodsOf, validateAssetDraft, type AssetDraft } from './asset-draft'
import type { AssetKind, AssetMediaRef } from './asset-records'

const photo: AssetMediaRef = { mediaId: 'm', url: 'blob:m', origin: 'local-preview' }
const fourPhotos = { face: photo, front: photo, side: photo, back: photo }

const READY: Record<string, Partial<AssetDraft>> = {
  'character ai': { traits: ['短发'], periods: ['teen'] },
  'character photo': { sourcePhotos: fourPhotos, sourcePeriod: 'youth', authorization: true },
  'prop ai': { description: '一把旧伞', year: '1998' },
  'prop photo': { sourcePhotos: { reference: photo }, era: '民国' },
  'scene ai': { description: '河边', era: '当代', city: '安庆市' },
}

/**
 * Later spreads win, so a case can even undo `mode` or `name`. The merge is shallow: a changed
 * `sourcePhotos` replaces the whole set, which is why the missing side photo is written with
 * `fourPhotos` spread in.
 */
function problemOf(way: string, changes: Partial<AssetDraft> = {}): string {
  const [kind, mode] = way.split(' ') as [AssetKind, 'ai' | 'photo']
  return validateAssetDraft({ ...createAssetDraft(kind), mode, name: '阿雨', ...READY[way], ...changes })
}

it.each(Object.keys(READY))('takes a %s draft that has all it needs', (way) => {
  expect(problemOf(way)).toBe('')
})

// The rows also fix the order of the checks: with neither mode nor name, the mode is asked for. A
// name is measured without its outer blanks, so 30 lanterns between two spaces pass; a description
// is measured with them, so a space and 300 characters make 301 and fail.
it.each<[string, Partial<AssetDraft>, string]>([
  ['prop ai', { mode: null, name: '' }, '请选择创建方式'],
  ['prop ai', { name: '  ' }, '请填写 1 至 30 字的资产名称'],
  ['prop ai', { name: ` ${'🏮'.repeat(30)} ` }, ''],
  ['prop ai', { name: '🏮'.repeat(31) }, '请填写 1 至 30 字的资产名称'],
  ['prop ai', { description: '🏮'.repeat(300) }, ''],
  ['prop ai', { description: ` ${'长'.repeat(300)}` }, '描述不能超过 300 字'],
  ['character ai', { periods: [] }, '请选择生成时期'],
  ['character ai', { periods: [], sourcePeriod: 'youth' }, '请选择生成时期'],
  ['character ai', { traits: [], description: ' ' }, '标签和描述至少填写一项'],
  ['character photo', { sourcePhotos: { ...fourPhotos, side: undefined } }, '请选择同一人物的四张照片'],
  ['character photo', { sourcePeriod: null, periods: ['teen'] }, '请选择照片时期'],
  ['character photo', { authorization: false }, '请确认肖像授权'],
  ['scene ai', { city: ' ' }, '请填写城市'],
  ['scene ai', { city: '城'.repeat(41) }, '请填写城市'],
  ['prop ai', { year: '0998' }, '请填写年份或选择年代'],
  ['prop ai', { year: '10000' }, '请填写年份或选择年代'],
  ['prop ai', { year: '1998', era: '当代' }, '请填写年份或选择年代'],
  ['prop ai', { year: '', era: '唐朝' }, '请填写年份或选择年代'],
  ['prop photo', { sourcePhotos: {} }, '请选择参考照片'],
  ['prop ai', { description: ' ' }, '请填写资产描述'],
])('tells what is wrong with a %s draft: %j', (way, changes, problem) => {
  expect(problemOf(way, changes)).toBe(problem)
})

it('always draws the age that the photos show, in order of life', () => {
  const draft = { ...createAssetDraft('character'), periods: ['elderly', 'child'], sourcePeriod: 'youth' } as const
  // "青年" comes from the photos and lands between the two chosen ages, although "elderly" was given
  // first. In AI mode the same `sourcePeriod` is ignored.
  expect(generationPeriodsOf({ ...draft, mode: 'photo' })).toEqual(['child', 'youth', 'elderly'])
  expect(generationPeriodsOf({ ...draft, mode: 'ai' })).toEqual(['child', 'elderly'])
})
