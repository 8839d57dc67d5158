/*
 * Defines an asset draft before it is sent and the rules it must meet. `createAssetDraft` gives
 * the empty start, and `validateAssetDraft` returns the first problem as text to show, passing
 * from the shared checks to those of characters or of props and scenes. Characters are judged by
 * `generationPeriodsOf`, so an age taken from the photos counts as chosen.
 */
import { PROMO_ERAS } from '@/features/promo/wizard/asset-form/asset-draft'
import { codePointLength } from '@/lib/code-points'
import {
  ASSET_PERIODS,
  CHARACTER_PHOTO_VIEWS,
  type AssetKind,
  type AssetLibraryRecord,
  type AssetPeriod,
} from './asset-records'

/**
 * Limits are in code points, so an emoji outside the basic plane counts once, not twice.
 */
export const NAME_LIMIT = 30
export const LIBRARY_DESCRIPTION_LIMIT = 300
export const CITY_LIMIT = 40

export const CHARACTER_TRAIT_GROUPS = [
  { label: '性别', choice: 'single', tags: ['女性', '男性'] },
  { label: '发型', choice: 'multiple', tags: ['短发', '长发', '卷发', '直发'] },
  { label: '外形', choice: 'multiple', tags: ['戴眼镜', '圆脸', '清瘦', '结实'] },
  { label: '气质', choice: 'multiple', tags: ['温柔', '开朗', '沉稳', '干练'] },
] as const

/** What a new asset is made of. */
export interface AssetDraft extends Pick<
  AssetLibraryRecord,
  | 'kind'
  | 'name'
  | 'traits'
  | 'description'
  | 'periods'
  | 'sourcePeriod'
  | 'sourcePhotos'
  | 'authorization'
  | 'city'
  | 'year'
  | 'era'
> {
  /** Null until it was chosen. */
  mode: 'ai' | 'photo' | null
}

export const createAssetDraft = (kind: AssetKind): AssetDraft => ({
  kind,
  mode: null,
  name: '',
  traits: [],
  description: '',
  periods: [],
  sourcePeriod: null,
  sourcePhotos: {},
  authorization: false,
  city: '',
  year: '',
  era: '',
})

/** The ages at which a character will be drawn. The one in the photos is always among them. */
export function generationPeriodsOf({
  kind,
  mode,
  periods,
  sourcePeriod,
}: Pick<AssetLibraryRecord, 'kind' | 'periods' | 'sourcePeriod'> & { mode: string | null }): AssetPeriod[] {
  // A `sourcePeriod` left over from photo mode has no effect once the mode is "ai".
  const ofPhotos = kind === 'character' && mode === 'photo' ? sourcePeriod : null
  // Filtering the fixed list gives the order of life and no duplicates, whatever order `periods`
  // has.
  return ASSET_PERIODS.map(({ id }) => id).filter((id) => periods.includes(id) || id === ofPhotos)
}

/** What is still missing, or an empty text. */
export function validateAssetDraft(draft: AssetDraft): string {
  if (!draft.mode) return '请选择创建方式'
  if (!hasLength(draft.name, NAME_LIMIT)) return `请填写 1 至 ${NAME_LIMIT} 字的资产名称`
  // Holds for every kind and both modes, even where a description isn't required. Blanks at the
  // ends count.
  if (codePointLength(draft.description) > LIBRARY_DESCRIPTION_LIMIT)
    return `描述不能超过 ${LIBRARY_DESCRIPTION_LIMIT} 字`
  return draft.kind === 'character' ? characterProblem(draft) : thingProblem(draft)
}

const hasLength = (text: string, longest: number): boolean =>
  text.trim() !== '' && codePointLength(text.trim()) <= longest

function characterProblem(draft: AssetDraft): string {
  // In photo mode a `sourcePeriod` alone satisfies this. With `periods` of "teen" and no
  // `sourcePeriod` it passes too, and the photo age is asked for further down.
  if (generationPeriodsOf(draft).length === 0) return '请选择生成时期'
  if (draft.mode === 'ai') {
    return draft.traits.length > 0 || draft.description.trim() ? '' : '标签和描述至少填写一项'
  }
  if (CHARACTER_PHOTO_VIEWS.some(({ id }) => !draft.sourcePhotos[id])) return '请选择同一人物的四张照片'
  if (!draft.sourcePeriod) return '请选择照片时期'
  return draft.authorization ? '' : '请确认肖像授权'
}

function thingProblem({ kind, mode, city, year, era, sourcePhotos, description }: AssetDraft): string {
  if (kind === 'scene' && !hasLength(city, CITY_LIMIT)) return '请填写城市'
  // Exactly one of year and era may be given. "1998" without an era passes; "0998" and "10000"
  // fail the pattern, which takes 1 to 9999 without leading zeros. With an empty year the era must
  // be a known one.
  const isDated = year ? /^[1-9]\d{0,3}$/.test(year) && !era : PROMO_ERAS.includes(era)
  if (!isDated) return '请填写年份或选择年代'
  if (mode === 'photo') return sourcePhotos.reference ? '' : '请选择参考照片'
  return description.trim() ? '' : '请填写资产描述'
}
