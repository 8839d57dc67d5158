import * as v from 'valibot'
import { lenient, readableEntries } from '@/lib/decode'

const filled = v.pipe(v.string(), v.nonEmpty())
const textOrEmpty = v.fallback(v.optional(v.string(), ''), '')
const numberOrZero = v.fallback(v.optional(v.number(), 0), 0)
const flag = v.fallback(v.optional(v.boolean(), false), false)
const idOrNull = v.fallback(v.optional(v.nullable(v.pipe(v.string(), v.regex(/\S/))), null), null)

const chapterSchema = v.pipe(
  v.object({ title: filled, summary: lenient(v.string()), text: lenient(v.string()) }),
  v.transform(({ title, summary, text }) => ({ title, summary: summary ?? text ?? '' })),
)

export const outlineSchema = v.pipe(
  v.object({
    outlineId: filled,
    title: filled,
    status: v.fallback(v.optional(v.picklist(['today', 'pending', 'ready']), 'pending'), 'pending'),
    chapters: lenient(v.number()),
    items: v.fallback(v.optional(readableEntries(chapterSchema), []), []),
    /** Where the material came from: "2 段语音". */
    materialNote: textOrEmpty,
    note: textOrEmpty,
    published: flag,
    /** The story that was written from it, and that story's public release. */
    generatedAssetId: idOrNull,
    releaseId: idOrNull,
    dshBound: flag,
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
