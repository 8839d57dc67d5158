/*
 * Supplies preview props for the relationship center and the friend request screens. Two list
 * bases, one with more pages to come and one with nothing in it, are spread into the states, which
 * add a tab, rows or a message. People are built locally, while requests come from shared samples
 * and are adapted for the outgoing view.
 */
import { SAMPLE_REQUESTS, SAMPLE_REQUEST_AND_FAN } from '@/features/social/relations/sample-requests'
import { LONG_NAME } from '../sample-works'
import { sampleOf } from '../screen-sample'

const shell = { bodyMode: 'overlay', insetTop: 'chrome' } as const
const list = { query: '', loading: false, hasMore: true, statusMessage: '' }
/**
 * Overrides hasMore as well as items, so an empty, loading or failed list does not also claim that
 * further rows exist.
 */
const nothing = { ...list, items: [], hasMore: false }

/**
 * The explicit union on action keeps the rows' type to those three values without a const
 * assertion. place becomes part of the user id, so it must be unique within a list.
 */
const person = (place: number, name: string, description: string, action: 'follow-back' | 'message' | 'none') => ({
  userId: `person-${place}`,
  name,
  description,
  action,
  avatarUrl: null,
})
/**
 * The ready state lists 'person-1' in asking, which matches the first row here. Changing that
 * row's place would break the match.
 */
const people = [
  person(1, '沈见山', '山里信号不好，回得慢。', 'follow-back'),
  person(2, LONG_NAME, '一段话也可以很长，长到一行怎么都写不下，只好在这里停住。', 'message'),
  person(3, '🌧️ 等雨停', '互相关注', 'message'),
]
/**
 * The position in the list picks the request state: the first request becomes pending and the
 * second rejected. A third would get undefined, so the inner list has to grow with the samples, as
 * does the total of 2 in the sent state.
 */
const sent = SAMPLE_REQUESTS.map((request, place) => ({
  ...request,
  action: 'message' as const,
  requestState: (['pending', 'rejected'] as const)[place],
}))

/**
 * A refused action keeps its rows beside the message, whereas a failed read has no rows. The
 * viewed state gives each copied person the action 'none' and leaves the original rows unchanged
 * for the other states.
 */
export default {
  RelationshipCenterScreen: sampleOf(() => import('@/features/social/relations/RelationshipCenterScreen.vue'), {
    route: 'pages/social/relationship-center',
    shell,
    states: {
      ready: { ...list, tab: 'fans', items: people, asking: ['person-1'] },
      viewed: {
        ...list,
        tab: 'following',
        viewedProfile: true,
        title: `${LONG_NAME}的关系`,
        items: people.map((one) => ({ ...one, action: 'none' as const })),
      },
      loading: { ...nothing, tab: 'mutual', loading: true },
      failed: { ...nothing, tab: 'mutual', statusMessage: '关系列表读取失败，请重试' },
      refused: { ...list, tab: 'fans', items: people, statusMessage: '该关系操作受拉黑限制' },
      private: {
        ...nothing,
        tab: 'fans',
        viewedProfile: true,
        privateList: true,
        statusMessage: '对方的粉丝列表不可见',
      },
      empty: { ...nothing, tab: 'friends' },
    },
  }),
  AddFriendRequestsScreen: sampleOf(() => import('@/features/social/relations/AddFriendRequestsScreen.vue'), {
    route: 'pages/social/add-friend-requests',
    shell,
    states: {
      ready: { ...list, items: SAMPLE_REQUESTS, total: 25 },
      sent: { ...list, items: sent, total: 2, hasMore: false, direction: 'outgoing' },
      refused: { ...list, items: SAMPLE_REQUESTS, total: 25, statusMessage: '该好友申请已经处理' },
      loading: { ...nothing, loading: true },
      failed: { ...nothing, statusMessage: '朋友申请暂不可用，请重试' },
      empty: { ...nothing, total: 0 },
    },
  }),
  FriendRequestsScreen: sampleOf(() => import('@/features/social/relations/FriendRequestsScreen.vue'), {
    route: 'pages/social/friend-requests',
    shell,
    states: {
      ready: { ...list, items: SAMPLE_REQUEST_AND_FAN },
      loading: { ...nothing, loading: true },
      empty: nothing,
    },
  }),
}
