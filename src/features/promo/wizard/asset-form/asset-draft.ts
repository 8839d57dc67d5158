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
  /** Whoever is on the photo has agreed. */
  authorized: boolean
  /** Where the photos lie on the phone, by what they show. The form asks for a "face". */
  references: Readonly<Record<string, string>>
}

export const emptyAssetDraft = (origin: PromoAssetOrigin): PromoAssetDraft => ({
  ...{ origin, description: '', city: '', year: '', era: '', authorized: false, references: {} },
})

export const PROMO_ERAS: readonly string[] = [
  ...['古代', '民国', '1950年代', '1960年代', '1970年代', '1980年代'],
  ...['1990年代', '2000年代', '2010年代', '当代', '未来'],
]

/** Empty when there is nothing wrong. */
export function checkPromoYearOrEra(year: string, era: string): string {
  const text = year.trim()
  const isFitting = era ? !text && PROMO_ERAS.includes(era) : !text || /^[1-9]\d{0,3}$/.test(text)
  return isFitting ? '' : '请填写 1～9999 的年份，或选择一个年代'
}
