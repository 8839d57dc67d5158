/*
 * Sample states for watching together: the room itself, and the screen from which conversations
 * are invited. The room's states share one snapshot and those of the invitation share three
 * conversations.
 */
import type { ConversationSummary } from '@/features/social/inbox/inbox-records'
import type { WatchPartySnapshot } from '@/features/social/watch/watch-party-records'
import { sampleOf } from '../screen-sample'

/**
 * The party is open but paused at 84 and still waiting, with its host as the only member who is
 * ready.
 */
const snapshot: WatchPartySnapshot = {
  partyId: 'party-7f3c9e2a41d84b6f9d20c7be5a1e8d3f9921',
  releaseId: 'rain',
  hostId: 'linwan',
  state: 'open',
  lastSequence: 12,
  position: 84,
  playbackState: 'paused',
  readyMemberIds: ['linwan'],
  readyState: 'waiting',
}
/**
 * The id is the place in the list, so the selected '0' and '1' further down mean the first two
 * names. The name doubles as the user id, so it must not occur twice.
 */
const conversations = ['晚风和橘子', '把名字写得很长很长很长的那位住在六楼的吉他老师', '半糖加冰'].map(
  (displayName, place): ConversationSummary => ({
    conversationId: String(place),
    participantIds: ['me', displayName],
    folded: false,
    lastSequence: 0,
    readThroughSequence: 0,
    unreadCount: 0,
    peer: { userId: displayName, displayName, avatarUrl: null },
  }),
)
const nobody = { selectedConversationIds: [] }

/**
 * For WatchTogetherScreen, null and [] say different things: null is a list that isn't known,
 * while loading or after a failure, and [] is a list that was read and has nothing in it.
 */
export default {
  WatchRoomScreen: sampleOf(() => import('@/features/social/watch/WatchRoomScreen.vue'), {
    route: 'pages/social/watch-room',
    shell: { bodyMode: 'overlay', insetTop: 'immersive' },
    states: {
      ready: { snapshot, canCommand: true },
      loading: {},
      failed: { snapshot, status: '共看事件序号不连续，请重新加载服务端快照' },
    },
  }),
  WatchTogetherScreen: sampleOf(() => import('@/features/social/watch/WatchTogetherScreen.vue'), {
    route: 'pages/social/watch-together',
    shell: { bodyMode: 'overlay', insetTop: 'chrome' },
    states: {
      ready: { conversations, selectedConversationIds: ['1'], canCreate: true },
      partly: {
        conversations,
        selectedConversationIds: ['0', '1'],
        canCreate: true,
        status: '已有 1/2 个邀请获服务端确认；请重试以完成剩余投递',
      },
      empty: { conversations: [], ...nobody, status: '暂无可用于发送共看邀请的会话' },
      loading: { conversations: null, ...nobody },
      failed: { conversations: null, ...nobody, status: '会话列表加载结果未知，请重试', canRetry: true },
    },
  }),
}
