import type { ThreadMessage } from '@/features/social/inbox/inbox-records'
import { publicShareOrigin } from '@/lib/share-url'
import { LONG_NAME } from '../sample-works'
import { sampleOf } from '../screen-sample'

const peer = { userId: 'chenmo', displayName: '陈默', avatarUrl: null }
const link = `雨停之前\n${publicShareOrigin}/pages/h5/share-page?id=rain`

const said = (sequence: number, senderId: string, text: string, more: object = {}) =>
  ({
    messageId: `m${sequence}`,
    conversationId: 'c',
    sequence,
    senderId,
    kind: 'text',
    text,
    mediaId: null,
    resourceRef: null,
    inviteCapabilityId: null,
    createdAt: new Date(Date.UTC(2026, 10, 8, 12, sequence * 2)).toISOString(),
    ...more,
  }) as ThreadMessage
const invite = { kind: 'watch_party_invite', text: null, inviteCapabilityId: 'i', resourceRef: 'watch_party_invite:i' }
const messages = [
  said(1, 'chenmo', '昨晚那集看完了吗？'),
  said(2, 'linwan', '看完了，伞收起来那一刻我直接暂停哭了三分钟'),
  said(3, 'chenmo', '', { kind: 'image', text: null, mediaId: 'cloud' }),
  said(4, 'chenmo', link),
  said(9, 'linwan', '', invite),
  said(10, 'chenmo', '', invite),
]
const thread = {
  messages,
  peer,
  currentUserId: 'linwan',
  ownDisplayName: '林晚',
  loaded: true,
  canSend: true,
  canRefresh: true,
}

export default {
  ChatThreadScreen: sampleOf(() => import('@/features/social/thread/ChatThreadScreen.vue'), {
    route: 'pages/social/chat-thread',
    shell: { bodyMode: 'overlay', insetTop: 'immersive' },
    states: {
      loading: { initialLoading: true },
      ready: thread,
      writing: { ...thread, draft: '这周末一起看？' },
      doubt: { ...thread, draft: '这周末一起看？', status: '发送结果未知，请回查后重试' },
      more: { ...thread, canLoadMore: true, peer: { ...peer, displayName: LONG_NAME } },
      joining: { ...thread, redeemingMessageId: 'm10' },
      empty: { ...thread, messages: [] },
      failed: { status: '消息暂时无法加载，请重试', canRefresh: true },
    },
  }),
}
