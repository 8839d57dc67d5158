/*
 * Holds the shape of a story's texts and tags, with the helpers that clean, compare and validate
 * them.
 */
import * as v from 'valibot'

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

/**
 * `trimValues` fixes the order of the keys and drops extra ones, so a whole draft can be compared.
 * Spaces around texts don't count, but the order of tags does.
 */
export const areSame = (one: StoryValues, other: StoryValues): boolean =>
  JSON.stringify(trimValues(one)) === JSON.stringify(trimValues(other))

export const storyValuesSchema = v.object({
  title: v.string(),
  authorName: v.string(),
  tags: v.array(v.string()),
  intro: v.string(),
})
