import * as v from 'valibot'
import {
  filled,
  flagOrFalse,
  lenient,
  lenientOrNull,
  listOrEmpty,
  nonEmpty,
  numberOrZero,
  textIfGiven,
  textOrEmpty,
} from '@/lib/decode'

const idOrNull = lenientOrNull(filled)

const chapterSchema = v.pipe(
  v.object({ title: nonEmpty, summary: textIfGiven, text: textIfGiven }),
  v.transform(({ title, summary, text }) => ({ title, summary: summary ?? text ?? '' })),
)

export const outlineSchema = v.pipe(
  v.object({
    outlineId: nonEmpty,
    title: nonEmpty,
    status: v.fallback(v.optional(v.picklist(['today', 'pending', 'ready']), 'pending'), 'pending'),
    chapters: lenient(v.number()),
    items: listOrEmpty(chapterSchema),
    /** Where the material came from: "2 段语音". */
    materialNote: textOrEmpty,
    note: textOrEmpty,
    published: flagOrFalse,
    /** The story that was written from it, and that story's public release. */
    generatedAssetId: idOrNull,
    releaseId: idOrNull,
    dshBound: flagOrFalse,
    /** The story in one sentence. */
    storyHook: textOrEmpty,
    /** Of the material, in percent. */
    completeness: numberOrZero,
    genre: textOrEmpty,
  }),
  v.transform(({ items, ...outline }) => ({
    ...outline,
    chapters: outline.chapters ?? items.length,
    chapterItems: items,
  })),
)

export type OutlineRecord = v.InferOutput<typeof outlineSchema>
