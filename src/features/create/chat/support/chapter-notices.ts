/*
 * Merges notices about the story into the chat as short lines and adds the review that is due.
 * Notices are freed of duplicates, filtered and sorted, then grouped by tap; each group becomes
 * one row that is inserted by its time. The review messages come last, unless a delivery in the
 * chat already carries the same item. Sorting has to come before grouping, because a notice is
 * compared only with the one just before it.
 */
import { firstOfEach } from '@/lib/first-of-each'
import { ASSET_CARD_TITLES, outlineChapters, type CreationProject } from '../../project/creation-project'
import { activeReviewItem, reviewMessages } from '../../project/review-items'
import type { CreationNotice } from '../api/creation-notices'
import type { CreationDelivery } from '../creation-delivery-decode'
import { insertByTime } from '../history/insert-by-time'
import { creationReplyDeliveries } from '../messages/delivery-binding'
import type { ChatDisplayMessage } from '../messages/display-message'

/** Confirmations that follow each other so closely belong to one tap. */
const ONE_TAP_MS = 60_000

/** Tells in the chat what has happened to the story, and what there is to go through next. */
export function collectChapterNotices(
  messages: readonly ChatDisplayMessage[],
  notices: readonly CreationNotice[],
  project: CreationProject | null,
): ChatDisplayMessage[] {
  const told = firstOfEach(notices, ({ noticeId }) => noticeId)
    .filter(isWorthTelling)
    .sort((first, second) => timeOf(first) - timeOf(second))
  // The rows go into a copy, which leaves the caller's list as it was.
  const rows = groupByTap(told)
    .map((group) => toRow(group, project))
    .reduce(insertByTime, [...messages])
  return isReviewDelivered(rows, project) ? rows : [...rows, ...reviewMessages(project, rows.at(-1)?.timestamp ?? 0)]
}

/**
 * An update is not told, a generated asset is told even without a chapter, and other kinds need a
 * chapter.
 */
const isWorthTelling = ({ kind, chapterId }: CreationNotice): boolean =>
  kind !== 'asset_updated' && (chapterId !== undefined || kind === 'asset_generated')

const timeOf = ({ createdAt }: CreationNotice): number => Date.parse(createdAt)

type NoticeGroup = [CreationNotice, ...CreationNotice[]]

/** Who confirms the whole outline confirms chapter after chapter with one tap, and is told so once. */
function groupByTap(notices: readonly CreationNotice[]): NoticeGroup[] {
  const groups: NoticeGroup[] = []
  for (const notice of notices) {
    const group = groups.at(-1)
    const last = group?.at(-1)
    // The gap is measured from the last notice of the group, not from its first. Confirmations at
    // 0, 50 and 100 seconds make one group, while a gap of exactly 60 seconds starts a new one.
    const isOneTap =
      last?.kind === 'chapter_confirmed' &&
      notice.kind === 'chapter_confirmed' &&
      last.storyId === notice.storyId &&
      timeOf(notice) - timeOf(last) < ONE_TAP_MS
    if (group && isOneTap) group.push(notice)
    else groups.push([notice])
  }
  return groups
}

/** One quiet line, which opens what it tells of. */
function toRow(group: NoticeGroup, project: CreationProject | null): ChatDisplayMessage {
  // The earliest notice of the group gives the row its ID, its time and its stage.
  const [notice] = group
  const { noticeId, storyId, stage, kind } = notice
  // A row for several chapters names none, so what it opens is the stage as a whole.
  const chapterId = group.length === 1 ? notice.chapterId : undefined
  const verb = kind === 'chapter_confirmed' || kind === 'asset_confirmed' ? '已确认' : '已生成'
  return {
    id: `creation-notice:${noticeId}`,
    role: 'assistant',
    content: labelOf(group, project) + verb,
    timestamp: timeOf(notice),
    assetNotice: { noticeId, storyId, stage, ...(chapterId && { chapterId }) },
  }
}

function labelOf([{ storyId, stage, chapterId }, ...others]: NoticeGroup, project: CreationProject | null): string {
  // The first notice is split off, so two others make 3 chapters.
  if (others.length > 0) return `${ASSET_CARD_TITLES[stage]} ${others.length + 1} 章`
  return chapterId ? chapterLabel(storyId, chapterId, project) : ASSET_CARD_TITLES[stage]
}

function chapterLabel(storyId: string, chapterId: string, project: CreationProject | null): string {
  // The outline of another story can't number this chapter. The empty list then leads to the
  // general label, as does a chapter that is no longer in the outline.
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
    // A method option counts for the method stage whatever its script hash.
    if (target?.kind === 'method_option') return item.stage === 'method'
    const isSameScript = scriptHash === item.scriptHash
    // A delivery that names the item may lack a script hash. Without such a target the hashes have
    // to be equal, and two missing ones are equal too.
    if (target?.kind === 'review_item') return target.itemId === item.id && (isSameScript || scriptHash === undefined)
    return isSameScript
  }
  return messages.some((message) =>
    [message.creationDelivery ?? [], creationReplyDeliveries(message)].flat().some(says),
  )
}
