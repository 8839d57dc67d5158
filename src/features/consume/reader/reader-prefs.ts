/**
 * Names the reader's settings, with the values that each may take and the one that it starts with.
 */
export interface ReaderPrefs {
  readingMode: 'scroll' | 'paged'
  theme: 'night' | 'day' | 'green'
  fontSize: 'small' | 'medium' | 'large'
  lineHeight: 'compact' | 'normal' | 'loose'
}

/** In the order in which the reader offers them. */
export const READER_CHOICES: { readonly [Name in keyof ReaderPrefs]: readonly ReaderPrefs[Name][] } = {
  readingMode: ['scroll', 'paged'],
  theme: ['night', 'day', 'green'],
  fontSize: ['small', 'medium', 'large'],
  lineHeight: ['compact', 'normal', 'loose'],
}

/**
 * Stands in field by field: a stored theme of "pink" becomes "day", while a valid font size beside
 * it is kept.
 */
export const DEFAULT_READER_PREFS: ReaderPrefs = {
  readingMode: 'scroll',
  theme: 'day',
  fontSize: 'medium',
  lineHeight: 'normal',
}
