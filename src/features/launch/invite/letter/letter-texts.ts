import { titleInMarks, titleWithoutMarks } from '@/lib/work-title'
import { invitationTitle } from '../../invitation-title'
import type { InvitationTier } from '../invitation-card'

/** What a friend's letter is written from. All may be empty. */
export interface LetterContent {
  dramaTitle: string
  slotText: string
  tier: InvitationTier
  inviterName: string
  /** In place of the usual sentence. */
  message?: string
}

/** 0: the cover. 1: what is written inside. */
export type LetterPage = 0 | 1

export const INVITATION_ASSET_DIR = '/static/launch/premiere-invitation/'
export const INVITATION_ART_PATHS = [
  `${INVITATION_ASSET_DIR}cover.webp`,
  `${INVITATION_ASSET_DIR}content.webp`,
] as const

export const CHECK_IN_TEXT = '开场前 15 分钟'

export function letterTexts({ dramaTitle, slotText, tier, inviterName, message }: LetterContent) {
  const name = titleWithoutMarks(dramaTitle)
  const usual = name ? `诚邀您出席${titleInMarks(name)}线上首映礼，一起见证故事亮相。` : '诚邀您出席这场线上首映礼。'
  return {
    title: invitationTitle(dramaTitle),
    hasDramaTitle: name !== '',
    description: message?.trim() || usual,
    slotText: slotText || '档期待确认',
    tierLabel: tier === 'guest' ? '嘉宾席' : '亲友团席',
    inviterName,
  }
}

/** The letter for those who can't see it, with the words that its paper already has. */
export function readLetter(page: LetterPage, content: LetterContent): string {
  const { title, hasDramaTitle, description, slotText, tierLabel, inviterName } = letterTexts(content)
  if (page === 0) return hasDramaTitle ? `首映礼邀请函，${title.text}` : '首映礼邀请函'
  const facts = `首映时间：${slotText}，检票时间：${CHECK_IN_TEXT}，您的席位：${tierLabel}。`
  return `${title.text}。${description}${facts}${inviterName}敬邀`
}
