/*
 * Provides sample props for the privacy settings screen and the pages for the blacklist,
 * portraits, interviews and cast. The record pages share a small convention: `items` is null when
 * nothing has been read and an empty array when the read found nothing, with `message` carrying an
 * error text. Other states are made by spreading a full sample and replacing the fields that
 * differ.
 */
import type { PrivacyPreferences } from '@/features/settings/privacy/privacy-preferences'
import type { PortraitAuthorization } from '@/features/settings/privacy/privacy-calls'
import { sampleOf } from '../screen-sample'
import { LONG_NAME } from '../sample-works'

/**
 * The visibility fields hold different values from one another, so a row wired to the wrong field
 * shows up in the sample.
 */
const data: PrivacyPreferences = {
  profileVisibility: 'everyone',
  dmPermission: 'mutual_friends',
  followFansVisibility: 'fans_only',
  defaultWorkVisibility: 'public',
  personalizedRecommendations: true,
  revision: 3,
  updatedAt: null,
}
/**
 * The loading and conflict states spread this and override it. Conflict keeps `data`, so the old
 * choices remain available beside the message, while loading sets it to null.
 */
const ready = { data, status: 'ready', message: '', saving: null } as const
/**
 * These are finished display strings, not numbers, which lets `cast` hold a notice that its count
 * could not be read.
 */
const counts = {
  portrait: '3 项 · 作品下授权设置',
  interviews: '2 条已确认采访记录',
  cast: '暂不可读取，进入后重试',
  blacklist: '12 人',
}
const person = (userId: string, displayName: string) => ({
  userId,
  displayName,
  avatarUrl: null,
  blockedAt: '2026-03-05 16:07',
})
const items = [person('1', '陈默'), person('2', LONG_NAME)]
/**
 * Two rows stand for the first page of 62, so the total is deliberately larger than the array.
 * With a page size of 50, a further page exists, and `hasMore` and `nextCursor` have to agree on
 * that.
 */
const page = { items, page: 1, pageSize: 50, total: 62, hasMore: true, nextCursor: 50 }
/**
 * Repeats the items and cursor next to the page they came from. A state that empties the list must
 * override `items` and `nextCursor` here; the failed state also sets `page` to null.
 */
const list = { items, nextCursor: 50, page, running: null, failed: null }
/**
 * `scope` packs several permissions into one comma-separated string. The full state reuses this
 * record for a second row, giving it the id `b` to keep the two distinct, along with an expired
 * state and an empty scope.
 */
const portrait: PortraitAuthorization = {
  authorizationId: 'a',
  workId: 'w',
  workTitle: '给孙女讲四十年',
  scope: 'promo_preview,promo_publish',
  version: 2,
  starringMode: 'self',
  hasExplicitConfirmation: true,
  state: 'active',
  confirmedAt: '2026-11-20T08:30:00.000Z',
  expiresAt: null,
}
const interview = {
  interviewId: 'i1',
  invitationId: 'v1',
  answerId: 'a1',
  interviewTitle: '渡口最后一班船',
  confirmedAt: '2026-12-02T12:00:00.000Z',
  answerSummary: '每天收工以后，他都会在煤油灯下等最后一个人。',
}
/**
 * Null items with no message mean still loading. `failed` has null items too, so its message is
 * what tells the two apart, and `none` uses an empty array for a completed read.
 */
const unread = { items: null, message: '' }
const failed = { items: null, message: '隐私设置读取失败，请稍后重试' }
const none = { items: [], message: '' }

/**
 * The blacklist's `removing: '1'` matches the first person's `userId`, so that row is the one
 * shown as being removed; an id absent from `items` would mark nothing.
 */
export default {
  PrivacySettingsScreen: sampleOf(() => import('@/features/settings/privacy/PrivacySettingsScreen.vue'), {
    route: 'pages/me/privacy-settings',
    states: {
      full: { preferences: ready, counts },
      loading: { preferences: { ...ready, data: null, status: 'loading' }, counts },
      conflict: {
        preferences: { ...ready, status: 'conflict', message: '设置已被其他设备更新，请重新读取后再保存。' },
        counts,
      },
    },
  }),
  PrivacyBlacklistScreen: sampleOf(() => import('@/features/settings/privacy/PrivacyBlacklistScreen.vue'), {
    route: 'pages/me/privacy-blacklist',
    states: {
      full: { list, more: 'more', total: 62, removing: '1' },
      empty: { list: { ...list, items: [], nextCursor: null }, more: null, total: 0 },
      failed: {
        list: {
          ...list,
          items: [],
          page: null,
          failed: { load: 'first', why: { ok: false, kind: 'failed', message: '' } },
        },
        more: null,
        total: 0,
      },
    },
  }),
  PrivacyMyPortraitScreen: sampleOf(() => import('@/features/settings/privacy/PrivacyMyPortraitScreen.vue'), {
    route: 'pages/me/privacy-my-portrait',
    states: {
      full: {
        list: { items: [portrait, { ...portrait, authorizationId: 'b', state: 'expired', scope: '' }], message: '' },
      },
      empty: { list: none },
      loading: { list: unread },
      failed: { list: failed },
    },
  }),
  PrivacyMyInterviewsScreen: sampleOf(() => import('@/features/settings/privacy/PrivacyMyInterviewsScreen.vue'), {
    route: 'pages/me/privacy-my-interviews',
    states: { full: { list: { items: [interview], message: '' } }, empty: { list: none } },
  }),
  PrivacyMyInterviewDetailScreen: sampleOf(
    () => import('@/features/settings/privacy/PrivacyMyInterviewDetailScreen.vue'),
    {
      route: 'pages/me/privacy-my-interview-detail',
      states: {
        full: { detail: interview, message: '' },
        failed: { detail: null, message: '未找到当前账号的采访记录。' },
      },
    },
  ),
  PrivacyMyCastScreen: sampleOf(() => import('@/features/settings/privacy/PrivacyMyCastScreen.vue'), {
    route: 'pages/me/privacy-my-cast',
    states: { empty: { list: none }, loading: { list: unread } },
  }),
  PrivacyMyCastDetailScreen: sampleOf(() => import('@/features/settings/privacy/PrivacyMyCastDetailScreen.vue'), {
    route: 'pages/me/privacy-my-cast-detail',
    states: { full: {} },
  }),
}
