/*
 * Gives the profile edit screen its sample props, with one filled `view` as the base for every
 * state. Each state spreads `given` for the surrounding props and replaces single fields of the
 * view, so status, draft and flags can be varied separately.
 */
import { createEducationEntry, EMPTY_PROFILE_DRAFT } from '@/features/me/profile/profile-draft'
import type { ProfileEditView } from '@/features/me/profile/profile-edit-view'
import { LONG_NAME } from '../sample-works'
import { sampleOf } from '../screen-sample'

/**
 * `region` names three levels and `regionCodes` lists one code per level in the same order, so
 * they have to be edited together. The education entry comes from `createEducationEntry` so that
 * its structure stays with the feature.
 */
const view: ProfileEditView = {
  status: 'ready',
  loadError: '',
  publicUserId: '218604913',
  avatarUrl: '',
  coverUrl: '',
  hasPicked: false,
  hasChanges: true,
  isSaving: false,
  draft: {
    displayName: '林晚',
    bio: '白天在书店理书，晚上写雨里的故事。第三部短剧正在写结局，猜猜谁先回头？',
    gender: 'female',
    birthday: '1996-11-08',
    region: '浙江省 / 杭州市 / 西湖区',
    regionCodes: ['330000', '330100', '330106'],
    education: [createEducationEntry('university', '江城大学')],
    tags: ['都市生活', '慢热', '下雨天', '治愈日常'],
  },
}
const given = {
  today: '2026-12-24',
  preview: { status: 'loading', profile: null, error: '' } as const,
  premieres: { items: [], loading: false, error: '', hasMore: false, nextCursor: null },
}

/**
 * `empty` replaces the whole draft, keeping just a long display name, whereas `loading` and
 * `failed` keep the filled draft and change the status.
 */
export default {
  ProfileEditScreen: sampleOf(() => import('@/features/me/profile/ProfileEditScreen.vue'), {
    route: 'pages/me/profile-edit',
    shell: { bodyMode: 'overlay', insetTop: 'immersive' },
    states: {
      full: { ...given, view: { ...view, hasPicked: true } },
      tags: { ...given, view, opensTags: true },
      empty: { ...given, view: { ...view, draft: { ...EMPTY_PROFILE_DRAFT, displayName: LONG_NAME } } },
      saving: { ...given, view: { ...view, isSaving: true } },
      loading: { ...given, view: { ...view, status: 'loading' } },
      failed: { ...given, view: { ...view, status: 'failed', loadError: '网络异常，请稍后重试' } },
    },
  }),
}
