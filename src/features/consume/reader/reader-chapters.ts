import * as v from 'valibot'
import { filled, lenient, nonEmpty, textOrEmpty } from '@/lib/decode'

const chapterSchema = v.object({
  chapterId: nonEmpty,
  title: textOrEmpty,
  /** Blank lines part its paragraphs. Empty where a list names a chapter without its text. */
  body: textOrEmpty,
  ordinal: lenient(v.pipe(v.number(), v.gtValue(0))),
  /** "format_error": the server has no readable text of it. "recovered" is readable. */
  contentState: v.fallback(v.picklist(['ready', 'recovered', 'format_error']), 'ready'),
  contentIssueCode: lenient(filled),
})

export type ReaderChapter = v.InferOutput<typeof chapterSchema> & { ordinal: number }

/** A chapter as the server sends it. */
export type ReaderChapterReply = v.InferInput<typeof chapterSchema>

/** An entry that can't be read costs nothing but itself. */
export function decodeReaderChapters(value: unknown): ReaderChapter[] {
  const chapters: ReaderChapter[] = []
  for (const entry of Array.isArray(value) ? value : []) {
    const result = v.safeParse(chapterSchema, entry)
    if (!result.success) continue
    const { contentIssueCode, ordinal = chapters.length + 1, ...chapter } = result.output
    chapters.push({ ...chapter, ordinal, ...(contentIssueCode && { contentIssueCode }) })
  }
  return chapters
}

/** The list came with this chapter's name only; its text must be asked for. */
export const chapterLacksBody = (chapter: ReaderChapter | null | undefined): boolean =>
  Boolean(chapter && chapter.contentState !== 'format_error' && !chapter.body.trim())

export const pickChapter = (chapters: readonly ReaderChapter[], chapterId: string): ReaderChapter | null =>
  chapters.find((chapter) => chapter.chapterId === chapterId) ?? chapters[0] ?? null

export function chapterNeighbours(
  chapters: readonly ReaderChapter[],
  chapterId: string,
): { prevId: string | null; nextId: string | null } {
  const index = chapters.findIndex((chapter) => chapter.chapterId === chapterId)
  if (index < 0) return { prevId: null, nextId: null }
  return { prevId: chapters[index - 1]?.chapterId ?? null, nextId: chapters[index + 1]?.chapterId ?? null }
}
