import type { FriendRequestItem } from './friend-request-lists'

/** A request as pages show it. Somebody who only liked a work has sent none. */
export interface ShownRequest extends Omit<FriendRequestItem, 'requestId' | 'action'> {
  requestId?: string
  action: FriendRequestItem['action'] | 'follow-back'
  /** Nothing can be done about it just now. */
  pending?: boolean
}

const fromCasting: ShownRequest = {
  requestId: 'seed-request-casting',
  userId: 'seed-user-casting',
  name: '江小满',
  avatarUrl: null,
  description: '想加你为好友 · 来源：参演邀请',
  action: 'accept',
}

export const SAMPLE_REQUESTS: readonly ShownRequest[] = [
  {
    requestId: 'seed-request-greeting',
    userId: 'seed-user-greeting',
    name: '许知秋',
    avatarUrl: null,
    description: '你好，很喜欢你的故事 · 来源：添加朋友',
    action: 'accept',
  },
  fromCasting,
]

export const SAMPLE_REQUEST_AND_FAN: readonly ShownRequest[] = [
  fromCasting,
  {
    userId: 'seed-user-fan',
    name: '周一不上班',
    avatarUrl: null,
    description: '最近点赞了你的宣发视频',
    action: 'follow-back',
  },
]
