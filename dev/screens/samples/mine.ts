/*
 * Prepares the signed-in and guest versions of the personal home page. One typed record of each
 * sort, a profile, story, drama, promo video and premiere, serves as a template, and `full`
 * multiplies the templates into long lists. The other states reuse `full` with another tab or
 * profile, or start from the bare profiles. Typed constants let the compiler report a template
 * that no longer fits its record type.
 */
import type { ConsumerProfile } from '@/features/account/consumer-profile'
import type { MineStoryItem } from '@/features/create/works/mine-stories'
import type { WorkItem } from '@/features/create/works/work-item'
import type { PromoVideoListItem } from '@/features/create/works/work-lists'
import type { MyPremiereItem } from '@/features/launch/apply/my-premieres'
import type { MineHomeProps } from '@/features/me/home/mine-home-props'
import { MEDIA_ORIGIN } from '../../media-places'
import { LONG_NAME, LONG_TITLE } from '../sample-works'
import { sampleOf } from '../screen-sample'

const cover = `${MEDIA_ORIGIN}/stills/rain-cover-1.jpg`

const profile: ConsumerProfile = {
  userId: 'lin',
  publicUserId: '520131419',
  isCreator: true,
  defaultNickname: '林晚',
  defaultAvatarInitial: '林',
  avatarUrl: '/static/messages-ui/friend-2.svg',
  coverUrl: `${MEDIA_ORIGIN}/stills/rain-cover-1.jpg`,
  maskedPhone: '138****5555',
  phoneE164: '+8613800005555',
  birthday: '1996-02-11',
  gender: 'female',
  region: '上海市',
  regionCodes: [],
  education: [],
  tags: ['都市', '治愈', '慢热', '雨夜'],
  bio: '写雨夜、书店和没有寄出的信。\n更新随缘，但一定会写完。',
  stats: { followingCount: 38, followerCount: 12_480, likeCount: 86_300, favoriteCount: 2017, releaseCount: 12 },
}
/**
 * Starts from `profile` and blanks what the page should lack. `undefined` is written out for the
 * pictures because leaving the keys away would let the spread values through. `stats` is replaced
 * whole, not merged, so `favoriteCount` is absent here. Fields not named, such as the birthday,
 * keep the values of `profile`.
 */
const nobody: ConsumerProfile = {
  ...profile,
  userId: '',
  publicUserId: '',
  isCreator: false,
  defaultNickname: '创作者',
  avatarUrl: undefined,
  coverUrl: undefined,
  gender: '',
  region: '',
  tags: [],
  bio: '',
  stats: { followingCount: 0, followerCount: 0, likeCount: 0, releaseCount: 0 },
}
/**
 * Has an identity but no pictures, tags or bio, which sets it apart from `nobody`, whose ids are
 * blank.
 */
const newcomer: ConsumerProfile = {
  ...nobody,
  userId: 'new',
  publicUserId: '204800999',
  defaultNickname: '故事旅人_2048',
}

const story: MineStoryItem = {
  assetId: 's1',
  kind: 'novel',
  title: '旧书店不打烊',
  summary: '',
  tags: [],
  itemCount: 12,
  visibility: 'public',
  coverUrl: cover,
  coverMediaId: null,
  reviewState: 'published',
  releasePreset: 'public',
  stats: { likeCount: 9, viewCount: 9, playCount: 0 },
  publishedReleaseId: 'r1',
  publishedVersionId: 'v1',
  productionVersionId: 'v1',
  publishedAt: '2026-12-12T12:00:00Z',
}
/**
 * Builds on the story for the fields both share, such as the cover and the published ids. Since
 * the spread comes first, the drama's own kind, title, tags and numbers win.
 */
const video: WorkItem = {
  ...story,
  assetId: 'd1',
  kind: 'drama',
  title: '雨停之前别回头',
  coverSource: 'ai',
  draftSequence: 1,
  itemCount: 24,
  coverCandidateUrl: null,
  coverCandidateMediaId: null,
  openSubmission: null,
  releaseMode: null,
  premiereEligibility: null,
  workStatus: 'published',
  visualStatus: 'published',
  tags: ['悬疑', '都市'],
  stats: { likeCount: 12_345, viewCount: 0, playCount: 9999 },
}
const promo: PromoVideoListItem = {
  assetId: 'p1',
  ownerUserId: 'lin',
  published: true,
  draftSequence: 1,
  title: '雨停之前别回头 · 宣发视频1',
  intro: '',
  coverMediaId: null,
  coverUrl: cover,
  releaseId: 'rp1',
  finalCutMediaId: 'm1',
  coverSource: 'ai',
  reviewStatus: 'published',
  vodState: 'ready',
  finalCutState: 'confirmed',
}
/**
 * The three numbers must agree: 37 assists of a threshold of 100 leave `remain` at 63. Nothing
 * computes this, so change them together.
 */
const premiere: MyPremiereItem = {
  id: 'e1',
  dramaId: 'd1',
  dramaTitle: '雨停之前别回头',
  status: 'booking',
  slotLabel: '2026-12-31 20:00',
  deadlineAt: '2026-12-28 20:00',
  assistCount: 37,
  threshold: 100,
  remain: 63,
  cancelReason: null,
  watchReserveCount: null,
}

/**
 * The long lists put the page under a realistic load. Each copy gets its own `assetId` from its
 * place, such as `s0` or `p0`, while other ids like `publishedReleaseId` stay equal across copies.
 * Every fifth story, from place 1, takes the long title, which makes 40 of 200. Every third promo,
 * from place 0, is published, which makes 14 of 40. The second premiere is a scheduled one with
 * 128 reservations.
 */
const full: MineHomeProps = {
  profile,
  hasRewardsAchievement: true,
  hasAdditionalPromos: false,
  novelWorksState: 'ready',
  promoWorksState: 'ready',
  dramaWorksState: 'ready',
  premiereState: 'ready',
  novelWorks: Array.from({ length: 200 }, (_, place) => ({
    ...story,
    assetId: `s${place}`,
    title: place % 5 === 1 ? LONG_TITLE : story.title,
  })),
  novelStoryPaging: { hasMore: true, busy: false, failed: false },
  promoWorks: Array.from({ length: 40 }, (_, place) => ({
    ...promo,
    assetId: `p${place}`,
    published: place % 3 === 0,
  })),
  dramaWorks: Array.from({ length: 30 }, (_, place) => ({ ...video, assetId: `d${place}` })),
  premiereItems: [premiere, { ...premiere, id: 'e2', status: 'scheduled', watchReserveCount: 128 }],
}
/**
 * Marks all four lists as ready without giving any items, so the page can tell loaded and empty
 * from not yet loaded. The `loading` state sets none of these fields.
 */
const nothing: Partial<MineHomeProps> = {
  novelWorksState: 'ready',
  promoWorksState: 'ready',
  dramaWorksState: 'ready',
  premiereState: 'ready',
}

/**
 * Common part of the two states in which a login is being restored; each adds its own line and
 * sets `waits`.
 */
const awaited = { name: '林晚', avatarUrl: '', isTrying: false }

/**
 * `long` widens the name and the region together, the two texts most likely to crowd the header.
 * `failed` combines a profile error with an error in the novel list alone.
 */
export default {
  MineHomeScreen: sampleOf(() => import('@/features/me/home/MineHomeScreen.vue'), {
    route: 'pages/me/mine-home',
    shell: { tab: 'me', insetTop: 'immersive' },
    states: {
      full,
      promos: { ...full, worksTab: 'promos' },
      videos: { ...full, worksTab: 'dramas' },
      premieres: { ...full, worksTab: 'premieres' },
      long: {
        ...full,
        profile: {
          ...profile,
          coverUrl: `${MEDIA_ORIGIN}/stills/snow-cover-1.jpg`,
          defaultNickname: LONG_NAME,
          gender: 'male',
          region: '新疆维吾尔自治区/伊犁哈萨克自治州',
        },
      },
      empty: { profile: newcomer, ...nothing },
      loading: { profile: nobody, profilePending: true },
      failed: { profile: nobody, profileError: '请重试一次。', novelWorksState: 'error' },
    },
  }),
  MineGuestScreen: sampleOf(() => import('@/features/me/guest/MineGuestScreen.vue'), {
    route: 'pages/me/mine-guest',
    shell: { tab: 'me', insetTop: 'immersive' },
    states: {
      guest: { initialWorksTab: 'premieres' },
      awaited: { awaited: { ...awaited, line: '网络异常，恢复后自动登录', waits: true } },
      late: { awaited: { ...awaited, line: '暂时无法恢复登录', waits: false } },
    },
  }),
}
