/** What readers see of a story besides its cover. */
export interface StoryValues {
  title: string
  authorName: string
  tags: readonly string[]
  intro: string
}

export const NO_VALUES: StoryValues = { title: '', authorName: '', tags: [], intro: '' }

export const trimValues = ({ title, authorName, tags, intro }: StoryValues): StoryValues => ({
  title: title.trim(),
  authorName: authorName.trim(),
  tags: [...tags],
  intro: intro.trim(),
})

const isSame = (one: unknown, other: unknown): boolean => JSON.stringify(one) === JSON.stringify(other)

export const areSame = (one: StoryValues, other: StoryValues): boolean => isSame(trimValues(one), trimValues(other))

const FIELDS = ['title', 'authorName', 'tags', 'intro'] as const

/**
 * Takes over what was changed elsewhere since `base`, except in fields that were changed here, too. `hasOverlap` tells
 * whether there is one with two different texts.
 */
export function rebaseValues(
  form: StoryValues,
  base: StoryValues,
  newest: StoryValues,
): { values: StoryValues; hasOverlap: boolean } {
  const newer = <Field extends keyof StoryValues>(field: Field): StoryValues[Field] =>
    (isSame(form[field], base[field]) ? newest : form)[field]
  const isOverlap = (field: keyof StoryValues): boolean =>
    ![base[field], newest[field]].some((text) => isSame(text, form[field])) && !isSame(newest[field], base[field])
  return {
    values: { title: newer('title'), authorName: newer('authorName'), tags: newer('tags'), intro: newer('intro') },
    hasOverlap: FIELDS.some(isOverlap),
  }
}
