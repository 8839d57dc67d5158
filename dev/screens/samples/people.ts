/*
 * Builds sample props for a public profile screen and for the preview of one's own profile. A
 * single person record feeds both: the public states mostly spread it and override a few fields,
 * while the preview drops three fields and adds the owner's. The states reach sampleOf with a lazy
 * import of the screen, its route and its shell settings.
 */
import type { ProfileWork } from '@/features/consume/content/profile-page'
import { LONG_NAME, sampleDrama, sampleStory } from '../sample-works'
import { sampleOf } from '../screen-sample'

/**
 * Works on a copy, so the imported sample keeps its own id; the place suffix tells repeats of one
 * sample apart.
 */
const work = (card: typeof sampleStory, place: number): ProfileWork => ({
  ...card,
  releaseId: `${card.releaseId}-${place}`,
  publishedAt: '2026-11-08T12:00:00Z',
})
/**
 * Four rounds of a story followed by a drama give eight cards, with ids ending in -0 to -3.
 */
const cards = [0, 1, 2, 3].flatMap((place) => [work(sampleStory, place), work(sampleDrama, place)])
const person = {
  displayName: '林晚',
  publicUserId: '218604913',
  region: '浙江省/杭州市',
  gender: 'female',
  cards,
  bio: '白天在书店理书，晚上写雨里的故事。第三部短剧正在写结局，猜猜谁先回头？',
  tags: ['都市', '慢热', '下雨天'],
  followingCount: 128,
  followerCount: 36420,
  likeCount: 518300,
  relationshipKnown: true,
  profileLinks: true,
}

/**
 * Both profile and message start out blank, so a state has to fill in whichever one it shows.
 */
const preview = {
  profile: null,
  loading: false,
  message: '',
  premieres: { items: [], loading: false, error: '', hasMore: false, nextCursor: null },
}
/**
 * Rest destructuring is what removes these three fields; the underscored names are bound only to
 * keep them out of shown.
 */
const { relationshipKnown: _known, profileLinks: _links, gender: _gender, ...shown } = person
/**
 * The releaseCount of 8 is typed by hand to agree with the eight cards, so a change in the number
 * of rounds must be repeated here.
 */
const ownProfile = {
  ...shown,
  userId: 'u1',
  avatarUrl: null,
  coverUrl: null,
  favoriteCount: 1200,
  releaseCount: 8,
  viewerRelationship: null,
}

/**
 * The empty state does not spread person, so no bio, tags or counts are passed with it.
 */
export default {
  UserProfileScreen: sampleOf(() => import('@/features/social/profile/UserProfileScreen.vue'), {
    route: 'pages/consume/user-profile',
    shell: { bodyMode: 'overlay', insetTop: 'immersive' },
    states: {
      ready: { ...person, mutualFriendCount: 12 },
      friends: { ...person, followed: true, isFriend: true, mutualFriendCount: 12000 },
      blocked: { ...person, isBlocked: true },
      doubt: { ...person, relationshipLocked: true, relationshipRecovery: '取关结果待确认' },
      empty: { displayName: LONG_NAME, cards: [], relationshipLocked: true },
      failed: { ...person, worksState: 'error' },
      draft: { ...person, draftPreview: true, statsPending: true, worksState: 'loading' },
    },
  }),
  SelfProfilePreviewScreen: sampleOf(() => import('@/features/me/preview/SelfProfilePreviewScreen.vue'), {
    route: 'pages/me/self-profile-preview',
    shell: { bodyMode: 'overlay', insetTop: 'immersive' },
    states: {
      ready: { ...preview, profile: ownProfile },
      loading: { ...preview, loading: true },
      hidden: { ...preview, message: '该主页当前对公开访客不可见' },
    },
  }),
}
