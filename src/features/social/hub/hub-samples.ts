/*
 * Holds fixed rows and friends in the form the messages tab draws, so that it can be filled
 * without reading anything. Times and badges are finished texts and numbers, and nothing computes
 * them.
 */
import type { HubFrameData, HubRow } from './hub-frame'

/**
 * The place in this list gives the id and the picture: the first name becomes seed-1 with
 * friend-1.svg.
 */
const NAMES = ['林晚', '陈默', '小满不加糖', '贺青山', '苏野']

/**
 * Both talks made with this differ just in id and time.
 */
const personRow = (id: string, time: string): HubRow => ({
  id,
  title: '林晚',
  preview: '[图片]',
  time,
  target: 'chat-thread',
  avatarUrl: '/static/messages-ui/friend-1.svg',
  badge: 0,
  tone: 'red',
  badgeMeaning: 'unread',
})

/** What the messages tab shows to those who only look at it. */
export const SAMPLE_HUB: Pick<HubFrameData, 'friends' | 'rows'> = {
  friends: NAMES.map((name, place) => ({
    userId: `seed-${place + 1}`,
    name,
    avatarUrl: `/static/messages-ui/friend-${place + 1}.svg`,
  })),
  rows: [
    {
      id: 'interaction',
      title: '互动消息',
      preview: '苏野赞了你的故事',
      time: '20:15',
      target: 'message-reactions',
      icon: '/static/messages-ui/interaction.svg',
      badge: 128,
      tone: 'red',
      badgeMeaning: 'notifications',
    },
    personRow('seed-thread-1', '19:42'),
    personRow('seed-thread-2', '昨天 21:30'),
    {
      id: 'system',
      title: '系统消息',
      preview: '你的故事已通过审核',
      time: '3月5日 08:00',
      target: 'message-audit-list?scope=system-inbox',
      icon: '/static/messages-ui/system.svg',
      badge: 2,
      tone: 'blue',
      badgeMeaning: 'notifications',
    },
  ],
}
