/*
 * Turns the metadata of a message into a card that leads to another page. Invitations and
 * summaries share one fixed record each, while an outline gets a new one because its route carries
 * the id.
 */
import type { MessageMetadata } from '../../chat/messages/display-message'

export interface ChatCard {
  title: string
  description: string
  action: string
  route: string
}

const INVITE: ChatCard = {
  title: '采访邀请已生成',
  description: '已为你准备好采访邀请，可以前往管理并分享给受访人。',
  action: '前往采访管理',
  route: '/pages/create/invite-manage',
}
const SUMMARY: ChatCard = {
  title: '访谈纪要已生成',
  description: '采访内容已经整理成纪要，可以继续补充或进入故事创作。',
  action: '查看访谈纪要',
  route: '/pages/create/interview-summary',
}
const OUTLINE = {
  title: '故事大纲已就绪',
  description: '基于你的讲述生成了故事大纲，可以查看并继续创作。',
  action: '查看故事大纲',
}

/** Null for messages that bring nothing. */
export function chatCardOf({ action, outlineId }: MessageMetadata): ChatCard | null {
  if (action === 'create_interview_invite') return INVITE
  if (action === 'create_interview_summary') return SUMMARY
  // The metadata isn't relied on to hold a usable id: without one there is no card, as its route
  // would name no outline.
  if (action !== 'create_outline_ready' || typeof outlineId !== 'string' || !outlineId) return null
  // Encoding keeps an id such as `a&b` in one piece, as `a%26b`.
  return { ...OUTLINE, route: `/pages/create/outline?outlineId=${encodeURIComponent(outlineId)}` }
}
