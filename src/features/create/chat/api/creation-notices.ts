import * as v from 'valibot'
import { decodeOrNull, filled, instant } from '@/lib/decode'
import { ASSET_STAGES } from '../../project/creation-project'

const noticeSchema = v.object({
  noticeId: filled,
  operationId: filled,
  storyId: v.string(),
  kind: v.picklist(['asset_generated', 'asset_updated', 'chapter_confirmed', 'asset_confirmed']),
  stage: v.picklist(ASSET_STAGES),
  chapterId: v.optional(filled),
  resultHash: filled,
  createdAt: instant,
})

/** Something that has happened to a story's assets, told in its chat. */
export type CreationNotice = v.InferOutput<typeof noticeSchema>

/** The readable notices of one story, the earliest first. Of two with the same id the later one counts. */
export function decodeCreationNotices(value: unknown, storyId: string): CreationNotice[] {
  if (!Array.isArray(value)) return []
  const notices = new Map<string, CreationNotice>()
  for (const entry of value) {
    const notice = decodeOrNull(noticeSchema, entry)
    if (notice?.storyId === storyId) notices.set(notice.noticeId, { ...notices.get(notice.noticeId), ...notice })
  }
  return [...notices.values()].sort(byTime)
}

function byTime(first: CreationNotice, second: CreationNotice): number {
  const difference = Date.parse(first.createdAt) - Date.parse(second.createdAt)
  return difference || (first.noticeId < second.noticeId ? -1 : 1)
}
