/**
 * Turns what is known about a story into one verdict: whether it may be published, whether it may
 * be edited, and a message saying why not. The first check that applies decides, so their order
 * sets which reason is shown. A closed verdict stops publishing and editing alike; an incomplete
 * one leaves editing open, so that the gap can be filled.
 */
export const TITLE_LENGTH = { least: 2, most: 14 }

interface Gate {
  kind: 'published' | 'state_unavailable' | 'reviewing' | 'profile_incomplete' | 'body_incomplete' | 'ready'
  publishBlocked: boolean
  editsLocked: boolean
  message?: string
}

/** What may be done with the story now, and why not more. */
export type NovelPublishGate = Readonly<Gate>

export interface NovelPublishFacts {
  title: string
  isPublished: boolean
  /** Whether the server has told if the story is published or in review. */
  isReviewKnown: boolean
  isInReview: boolean
  isProgressKnown: boolean
  chapterCount: number
  wordCount: number
}

const closed = (kind: Gate['kind'], message: string): Gate => ({
  kind,
  message,
  publishBlocked: true,
  editsLocked: true,
})
const incomplete = (kind: Gate['kind'], message: string): Gate => ({ ...closed(kind, message), editsLocked: false })

const REVIEW_UNKNOWN = '审核状态暂不可确认，请返回重试'
export const IN_REVIEW = '审核中，请等待平台处理'
export const BODY_MISSING = '故事正文尚未生成完成，暂不能提交审核'
export const TITLE_RULE = '书名需为 2–14 字'
export const TITLE_UNFIT = `${TITLE_RULE}，请修改后再提交审核`

export function isTitleFit(title: string): boolean {
  // Counts UTF-16 units after trimming: " 算 " gives 1 and is unfit, while an emoji that needs a
  // surrogate pair takes 2 of the 14.
  const { length } = title.trim()
  return length >= TITLE_LENGTH.least && length <= TITLE_LENGTH.most
}

export function novelPublishGate(facts: NovelPublishFacts): NovelPublishGate {
  // Comes before the check for unknown review, so a published story is told as such even while
  // isReviewKnown is false.
  if (facts.isPublished) return closed('published', '故事已发布')
  if (!facts.isReviewKnown) return closed('state_unavailable', REVIEW_UNKNOWN)
  if (facts.isInReview) return closed('reviewing', IN_REVIEW)
  if (!facts.isProgressKnown) return closed('state_unavailable', '正文状态暂不可确认，请返回重试')
  if (!isTitleFit(facts.title)) return incomplete('profile_incomplete', TITLE_UNFIT)
  if (facts.chapterCount < 1 || facts.wordCount < 1) return incomplete('body_incomplete', BODY_MISSING)
  return { kind: 'ready', publishBlocked: false, editsLocked: false }
}
