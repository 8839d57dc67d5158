import { firstOfEach } from '@/lib/first-of-each'
import { ASSET_CARD_TITLES, outlineChapters, type CreationProject } from '../../project/creation-project'
import { activeReviewItem, reviewMessages } from '../../project/review-items'
import type { CreationNotice } from '../api/creation-notices'
import type { CreationDelivery } from '../creation-delivery-decode'
import { insertByTime } from '../history/insert-by-time'
import { creationReplyDeliveries } from '../messages/delivery-binding'
import type { ChatDisplayMessage } from '../messages/display-message'

/** Tells in the chat what has happened to the story, and what there is to go through next. */
export function collectChapterNotices(
  messages: readonly ChatDisplayMessage[],
  notices: readonly CreationNotice[],
  project: CreationProject | null,
): ChatDisplayMessage[] {
  const rows = firstOfEach(notices, ({ noticeId }) => noticeId)
    .filter(isWorthTelling)
    .map((notice) => toRow(notice, project))
    .sort((first, second) => first.timestamp - second.timestamp)
    .reduce(insertByTime, [...messages])
  return isReviewDelivered(rows, project) ? rows : [...rows, ...reviewMessages(project, rows.at(-1)?.timestamp ?? 0)]
}

const isWorthTelling = ({ kind, chapterId }: CreationNotice): boolean =>
  kind !== 'asset_updated' && (chapterId !== undefined || kind === 'asset_generated')

function toRow(notice: CreationNotice, project: CreationProject | null): ChatDisplayMessage {
  const { noticeId, storyId, stage, chapterId, kind } = notice
  const label = chapterId ? chapterLabel(storyId, chapterId, project) : ASSET_CARD_TITLES[stage]
  const verb = kind === 'chapter_confirmed' || kind === 'asset_confirmed' ? '已确认' : '已生成'
  return {
    id: `creation-notice:${noticeId}`,
    role: 'assistant',
    content: `${label}${verb}，可以查看当前内容。`,
    timestamp: Date.parse(notice.createdAt),
    assetNotice: { noticeId, storyId, stage, ...(chapterId && { chapterId }), label: `查看${label}` },
  }
}

function chapterLabel(storyId: string, chapterId: string, project: CreationProject | null): string {
  const chapters = project?.storyId === storyId ? outlineChapters(project) : []
  const place = chapters.findIndex(({ id }) => id === chapterId)
  const title = chapters[place]?.title
  if (place < 0) return '该章节'
  return `第 ${place + 1} 章${title ? ` · ${title}` : ''}`
}

/** Whether the interviewer has already said the summary that is to be confirmed. */
function isReviewDelivered(messages: readonly ChatDisplayMessage[], project: CreationProject | null): boolean {
  const item = activeReviewItem(project)
  if (!project || !item) return false
  const says = (delivery: CreationDelivery): boolean => {
    const { target, scriptHash } = delivery
    const isOfItem =
      delivery.storyId === project.storyId &&
      delivery.stage === item.stage &&
      delivery.assetRevisionId === item.assetRevisionId &&
      delivery.assetHash === item.assetHash
    if (!isOfItem) return false
    if (target?.kind === 'method_option') return item.stage === 'method'
    const isSameScript = scriptHash === item.scriptHash
    if (target?.kind === 'review_item') return target.itemId === item.id && (isSameScript || scriptHash === undefined)
    return isSameScript
  }
  return messages.some((message) =>
    [message.creationDelivery ?? [], creationReplyDeliveries(message)].flat().some(says),
  )
}
