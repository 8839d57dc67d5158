/*
 * Sets up one conversation for the chat thread screen, with messages already in the thread and
 * messages still on their way out. `said` and `leaving` build the two kinds, and `thread` holds
 * the shared props that most states extend. `loading` and `failed` leave `thread` out, so they
 * carry no messages or peer.
 */
import type { ThreadMessage } from '@/features/social/inbox/inbox-records'
import type { PendingThreadMessage } from '@/features/social/inbox/outbox'
import { publicShareOrigin } from '@/lib/share-url'
import { LONG_NAME } from '../sample-works'
import { sampleOf } from '../screen-sample'

const peer = { userId: 'chenmo', displayName: '陈默', avatarUrl: null }
const link = `雨停之前\n${publicShareOrigin}/pages/h5/share-page?id=rain`

/**
 * The sequence number gives both the id and the time, two minutes per step: 4 becomes `m4` at
 * 12:08 UTC and 9 becomes `m9` at 12:18. Since `more` is a plain `object`, the cast hides wrong or
 * missing fields from the type checker.
 */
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
/**
 * Spread over a message, this replaces its text with null. One copy is sent by each side, and
 * `joining` names the peer's copy, `m10`.
 */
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

/**
 * The text is also the `clientMessageId`, so texts within one list must differ. The time, 12:21
 * UTC, falls just after the last thread message at 12:20.
 */
const leaving = (text: string, phase: PendingThreadMessage['phase'], trouble = ''): PendingThreadMessage => ({
  clientMessageId: text,
  text,
  phase,
  trouble,
  saidAt: new Date(Date.UTC(2026, 10, 8, 12, 21)).toISOString(),
  sequence: 0,
})
const outgoing = [leaving('明天七点', 'sending'), leaving('老地方见', 'ready'), leaving('记得带伞', 'ready')]
const stuck = [leaving('明天七点', 'unknown', '发送结果未知，请回查后重试'), leaving('老地方见', 'ready')]

export default {
  ChatThreadScreen: sampleOf(() => import('@/features/social/thread/ChatThreadScreen.vue'), {
    route: 'pages/social/chat-thread',
    shell: { bodyMode: 'overlay', insetTop: 'immersive' },
    states: {
      loading: { initialLoading: true },
      ready: thread,
      writing: { ...thread, draft: '这周末一起看？' },
      leaving: { ...thread, outgoing, draft: '我请你' },
      stuck: { ...thread, outgoing: stuck },
      refused: { ...thread, outgoing: [leaving('加我微信', 'refused', '消息请求不合法')] },
      more: { ...thread, canLoadMore: true, peer: { ...peer, displayName: LONG_NAME } },
      joining: { ...thread, redeemingMessageId: 'm10' },
      empty: { ...thread, messages: [] },
      failed: { status: '消息暂时无法加载，请重试', canRefresh: true },
    },
  }),
}
