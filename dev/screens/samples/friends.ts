/*
 * Sets up the add-friend screen in both its modes, searching for people and listing friends. The
 * owner's card and QR image come from the codes samples, so this module also waits for that image
 * to be rendered.
 */
import type { PersonFound } from '@/features/social/add-friend/people-search'
import { sampleOf } from '../screen-sample'
import { cardProfile as profile, qrImageSrc } from './codes'

/**
 * The button's state follows from its label: anything but '加朋友' disables it. So '已申请' gives
 * requestDisabled true, and a change to the default label must be made in the comparison too.
 */
const person = (userId: string, name: string, requestLabel = '加朋友', description = 'Tavlo号：305517728') => ({
  userId,
  name,
  description,
  publicUserId: '305517728',
  avatarUrl: null,
  requestLabel,
  action: 'add-friend' as const,
  requestDisabled: requestLabel !== '加朋友',
})
/**
 * One person for each label, the first with a long description and the third with a long name.
 */
const searchItems: PersonFound[] = [
  person('chenmo', '陈默', '加朋友', '前刑警，现编剧。悬疑剧里的每一把锁，他都亲手撬过，撬不开的就改剧本。'),
  person('xiaoman', '小满不加糖', '已申请'),
  person('long', '一个名字长得没有人能一口气念完的人👩‍🚀', '待确认'),
  person('linwan', '林晚', '本人'),
]
const own = { profile, ownerState: 'ready', qrState: 'ready', qrImageSrc } as const
/**
 * The card before the owner is known, with empty texts instead of null and no QR code ready.
 */
const nobody = { displayName: '', publicUserId: '', avatarInitial: '', qrReady: false }

export default {
  AddFriendScreen: sampleOf(() => import('@/features/social/add-friend/AddFriendScreen.vue'), {
    route: 'pages/social/add-friend',
    shell: { bodyMode: 'overlay', insetTop: 'chrome' },
    states: {
      ready: own,
      loading: { profile: nobody },
      failed: { profile: nobody, ownerState: 'error', qrState: 'error' },
      found: {
        ...own,
        query: '陈默',
        searchState: 'ready',
        searchItems,
        searchHasMore: true,
        statusMessage: '申请结果待确认，请到“我的申请”查看',
      },
      searching: { ...own, query: '陈默', searchState: 'loading' },
      'nobody found': { ...own, query: '陈默', searchState: 'ready', inviting: true },
      'search failed': { ...own, query: '陈默', searchState: 'error' },
      friends: {
        ...own,
        mode: 'friends',
        friends: searchItems,
        friendsState: 'ready',
        friendsTotal: 27,
        friendsHasMore: true,
      },
      'friends loading': { ...own, mode: 'friends', friendsState: 'loading' },
    },
  }),
}
