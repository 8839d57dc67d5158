import type { PromoAssetKind } from '../../workbench/tiles/stage-requirement'

/** How an asset is made: after a photo, or from words alone. */
export type PromoAssetOrigin = 'photo' | 'ai'

/** What its creator has put into the form. It is replaced with every change. */
export interface PromoAssetDraft {
  origin: PromoAssetOrigin
  description: string
  city: string
  /** Empty when an era is chosen. */
  year: string
  era: string
  /** The person on the photo has agreed. */
  authorized: boolean
  /** Where the photos lie on the phone, by what they show. The form asks for a "face". */
  references: Readonly<Record<string, string>>
}

export const emptyAssetDraft = (origin: PromoAssetOrigin): PromoAssetDraft => ({
  origin,
  description: '',
  city: '',
  year: '',
  era: '',
  authorized: false,
  references: {},
})

export const PROMO_ERAS: readonly string[] = [
  '古代',
  '民国',
  '1950年代',
  '1960年代',
  '1970年代',
  '1980年代',
  '1990年代',
  '2000年代',
  '2010年代',
  '当代',
  '未来',
]

/** Empty when there is nothing wrong. */
export function checkPromoYearOrEra(year: string, era: string): string {
  const text = year.trim()
  const isFitting = era ? !text && PROMO_ERAS.includes(era) : !text || /^[1-9]\d{0,3}$/.test(text)
  return isFitting ? '' : '请填写 1～9999 的年份，或选择一个年代'
}

export const PROMO_DESCRIPTION_LIMIT = 2000

/** The first thing that keeps a draft from being sent. */
export function assetDraftProblem(draft: PromoAssetDraft, kind: PromoAssetKind): string {
  const { origin, authorized, references, description, year, era } = draft
  if (origin === 'photo' && !references.face) return '请先选择一张清晰照片'
  if (origin === 'photo' && kind === 'character' && !authorized) return '请先确认肖像授权'
  if (description.length > PROMO_DESCRIPTION_LIMIT) return `补充描述最多 ${PROMO_DESCRIPTION_LIMIT} 字`
  return kind === 'scene' ? '' : checkPromoYearOrEra(year, era)
}
