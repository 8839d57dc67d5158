/*
 * Gathers the states of the casting screens: accepting an invitation, uploading and reviewing
 * material, inviting friends to a role, and following one's own roles. Much of the content comes
 * from the feature's own sample constants and is reshaped here with one shared work and cover. The
 * record details run the feature's own context readers over the sample records, so those states
 * follow the readers when they change. This happens while the module loads, so an error thrown in
 * a reader would stop the whole sample catalogue from loading.
 */
import { SAMPLE_ACCEPT_TEXTS } from '@/features/cast/acceptance/accept-texts'
import { SAMPLE_FRIENDS, SAMPLE_INVITE_ROLES as INVITED_ROLES } from '@/features/cast/inviting/sample-people'
import { toCastRoleRow } from '@/features/cast/labels'
import type { CastInvitationSummary } from '@/features/cast/records'
import { COMPLETE_TEXTS } from '@/features/cast/material/complete-texts'
import { SAMPLE_UPLOAD_TEXTS } from '@/features/cast/material/upload-texts'
import { SAMPLE_REVIEW } from '@/features/cast/review/review-texts'
import { sampleConfirmedContext } from '@/features/cast/roles/confirmed-context'
import { pendingRecordOf, rejectedRecordOf, reuploadRecordOf } from '@/features/cast/roles/record-contexts'
import { SAMPLE_ROLE_VERSIONS } from '@/features/cast/roles/role-versions'
import { SAMPLE_RECORDS } from '@/features/cast/roles/sample-records'
import { LONG_NAME } from '../sample-works'
import { sampleOf } from '../screen-sample'

const FAILED = '邀请读取失败，请检查网络'
/**
 * One still serves as the cover, the chosen photo and the material under review. It is a path from
 * the root without an origin, so it resolves against the host that serves the page.
 */
const coverUrl = '/service/films/stills/rain-cover-1.jpg'
const work = { workTitle: '给孙女讲四十年', coverUrl, workReferenceLabel: '当前可读的已发布作品' } as const

/**
 * The work is spread last, so its title, cover and reference label replace whatever the sample
 * records hold.
 */
const records = SAMPLE_RECORDS.map((record) => ({ ...record, ...work }))
/**
 * Tries the reader on each record in order and keeps the first context that is not null. A reader
 * returns null for a record it does not handle, so one list can serve the pending, reupload and
 * rejected details. If no record fits, find gives undefined and the context becomes null, though
 * the phase still says 'ready'; keep at least one fitting record for each reader in use.
 */
const recordOf = <Context>(read: (record: CastInvitationSummary) => Context | null) => ({
  context: records.map(read).find((context) => context !== null) ?? null,
  phase: 'ready' as const,
  statusMessage: '',
})
const noRecord = { context: null, statusMessage: '暂时无法读取参演详情，请检查网络后重试。' }
/**
 * Both states have a null context and the same message, so the phase is what tells them apart.
 * They are spread into the three record details.
 */
const recordStates = {
  loading: { ...noRecord, phase: 'loading' as const },
  failed: { ...noRecord, phase: 'error' as const },
}

/**
 * The novelVersionId matches the versionId of the one story below, which ties the video to its
 * story. Change them together.
 */
const promo = {
  assetId: 'v1',
  title: '《末班轮渡》第一支宣发视频，讲的是摆渡人的最后一夜',
  coverUrl,
  novelVersionId: 's1',
}
const stories = [{ assetId: 's1', versionId: 's1', title: '末班轮渡', coverUrl }]
/**
 * A video is the thing chosen, so kind is 'promo' and story stays null. The chosen promo repeats
 * the single entry of videos; a state that empties videos also sets promo to null, so that nothing
 * is chosen that is not listed.
 */
const selection = {
  kind: 'promo' as const,
  stories,
  storyPhase: 'ready' as const,
  videos: [{ ...promo, canInvite: true }],
  promoPhase: 'ready' as const,
  story: null,
  promo: { ...promo, canInvite: true },
}
/**
 * The long name fills both the name and the description, to try the row's layout. Its id f1 is the
 * selectedFriend of CastRoleSelectScreen, so renaming it would leave that state with no matching
 * friend.
 */
const friends = [{ friendId: 'f1', name: LONG_NAME, description: LONG_NAME, avatarUrl: null }, ...SAMPLE_FRIENDS]
/**
 * The invitation text quotes both the role and the work's title as plain text, so a change to
 * selectedRole or to the title in work must be repeated in it.
 */
const roles = {
  roles: INVITED_ROLES,
  friends,
  selectedRole: '外婆',
  inviteCopy: '邀请你参演《给孙女讲四十年》中的「外婆」角色。',
}

/**
 * The literals are marked one by one because the object as a whole is not const; without that,
 * kind and mimeType would widen to string. The expiry lies far ahead, so that the preview does not
 * count as lapsed where a screen compares it with the clock.
 */
const preview = {
  kind: 'image' as const,
  mimeType: 'image/jpeg' as const,
  url: coverUrl,
  expiresAt: '2036-01-01T00:00:00Z',
  materialRevision: 1,
  reviewRevision: 1,
  mediaId: 'm1',
  token: 'preview-1',
}
/**
 * The subject's name is overridden with the long one after the spread. The loading and failed
 * states leave this object out, so the screen must also stand without a context.
 */
const review = {
  context: { ...SAMPLE_REVIEW, subjectName: LONG_NAME },
  coverUrl,
  hasRecord: true,
  statusLabel: '待审核',
}

/**
 * The states differ from screen to screen because they follow what each screen takes, and some
 * have just one. In MyCastRolesScreen the id of a row is replaced by its place, '0', '1' and so
 * on, so that rows stay distinct whatever the records hold; the total of 3 is written by hand and
 * does not follow the records. RoleInviteScreen reads the first invited role as the module loads,
 * so that sample list must not be empty. CastRecordDetailScreen and CastPendingDetailScreen share
 * a route but are separate entries, as the catalogue goes by component name.
 */
export default {
  CastAcceptScreen: sampleOf(() => import('@/features/cast/acceptance/CastAcceptScreen.vue'), {
    route: 'pages/cast/cast-accept',
    states: {
      full: { ...work, context: SAMPLE_ACCEPT_TEXTS },
      accepted: {
        ...work,
        context: SAMPLE_ACCEPT_TEXTS,
        materialWanted: true,
        statusMessage: '已接受邀请，请继续上传素材',
        statusKind: 'info',
      },
      decided: {
        ...work,
        context: SAMPLE_ACCEPT_TEXTS,
        standing: { status: '资料已通过', text: '作者已审核通过', tone: 'success' },
      },
      loading: { loading: true },
      failed: { statusMessage: FAILED, unread: true },
    },
  }),
  CastUploadScreen: sampleOf(() => import('@/features/cast/material/CastUploadScreen.vue'), {
    route: 'pages/cast/cast-upload',
    states: {
      full: {
        context: SAMPLE_UPLOAD_TEXTS,
        ...work,
        selectedPhoto: coverUrl,
        reuploadReason: '光线有点暗，换一张正面的照片。',
      },
      loading: { loading: true },
      failed: { statusMessage: FAILED, statusKind: 'warning', submitDisabled: true },
      refused: { statusMessage: '照片内容无法识别', statusKind: 'fault' },
    },
  }),
  CastCompleteScreen: sampleOf(() => import('@/features/cast/material/CastCompleteScreen.vue'), {
    route: 'pages/cast/cast-complete',
    states: {
      full: { context: { ...COMPLETE_TEXTS, roleName: '外婆' }, realComplete: true },
      failed: { statusMessage: '结果未知，请回查 correlationId=n/a' },
    },
  }),
  CastReviewScreen: sampleOf(() => import('@/features/cast/review/CastReviewScreen.vue'), {
    route: 'pages/cast/cast-review',
    states: {
      full: { ...review, preview, previewStatus: 'ready' },
      'half read': {
        ...review,
        previewStatus: 'failed',
        previewMessage: '素材加载失败，请重新读取后再审核。',
        actionsDisabled: true,
      },
      loading: { loading: true, actionsDisabled: true },
      failed: { statusMessage: '无法读取参演记录，请确认权限后重新加载。', actionsDisabled: true },
    },
  }),
  RoleInviteScreen: sampleOf(() => import('@/features/cast/inviting/RoleInviteScreen.vue'), {
    route: 'pages/cast/role-invite',
    states: {
      full: {
        selection,
        context: roles,
        selectedRoleId: INVITED_ROLES[0].roleId,
        rolePhase: 'ready',
        friendPhase: 'ready',
        platformListOpen: true,
        canInvite: true,
        allowRegenerateCopy: true,
      },
      loading: { selection: { ...selection, videos: [], promo: null, promoPhase: 'loading' } },
      failed: { selection: { ...selection, promoPhase: 'error' }, rolePhase: 'error' },
      empty: { selection: { ...selection, videos: [], promo: null } },
    },
  }),
  CastRoleSelectScreen: sampleOf(() => import('@/features/cast/inviting/CastRoleSelectScreen.vue'), {
    route: 'pages/cast/cast-role-select',
    states: {
      full: { context: roles, selectedRole: '外婆', ...work, platformListOpen: true, selectedFriend: 'f1' },
      loading: { context: roles, selectedRole: '', loading: true },
      empty: {
        context: { ...roles, roles: [] },
        selectedRole: '',
        statusMessage: '缺少服务端作品或角色标识，无法创建邀请',
      },
    },
  }),
  MyCastRolesScreen: sampleOf(() => import('@/features/cast/roles/MyCastRolesScreen.vue'), {
    route: 'pages/me/my-cast-roles',
    states: {
      full: {
        items: records.map((record, place) => ({ ...toCastRoleRow(record), id: `${place}` })),
        total: 3,
        phase: 'ready',
      },
      invited: { items: [], total: 0, phase: 'ready', tab: 'invited' },
      loading: { items: [], total: 0, phase: 'loading' },
      failed: { items: [], total: 0, phase: 'error' },
      empty: { items: [], total: 0, phase: 'ready' },
    },
  }),
  CastApplicationsScreen: sampleOf(() => import('@/features/cast/roles/CastApplicationsScreen.vue'), {
    route: 'pages/cast/cast-applications',
    states: { empty: {} },
  }),
  CastRecordDetailScreen: sampleOf(() => import('@/features/cast/roles/CastRecordDetailScreen.vue'), {
    route: 'pages/me/cast-pending-detail',
    states: { empty: { title: '参演详情', work: null, status: '待审核', sections: null } },
  }),
  CastPendingDetailScreen: sampleOf(() => import('@/features/cast/roles/CastPendingDetailScreen.vue'), {
    route: 'pages/me/cast-pending-detail',
    states: { full: recordOf(pendingRecordOf), ...recordStates },
  }),
  CastReuploadDetailScreen: sampleOf(() => import('@/features/cast/roles/CastReuploadDetailScreen.vue'), {
    route: 'pages/me/cast-reupload-detail',
    states: { full: recordOf(reuploadRecordOf), ...recordStates },
  }),
  CastRejectedDetailScreen: sampleOf(() => import('@/features/cast/roles/CastRejectedDetailScreen.vue'), {
    route: 'pages/me/cast-rejected-detail',
    states: { full: recordOf(rejectedRecordOf), ...recordStates },
  }),
  CastConfirmedDetailScreen: sampleOf(() => import('@/features/cast/roles/CastConfirmedDetailScreen.vue'), {
    route: 'pages/cast/cast-confirmed-detail',
    states: {
      full: { context: sampleConfirmedContext(), coverUrl, creatorReviewed: true, mediaBound: true },
      loading: { loading: true },
      failed: { statusMessage: '参演记录读取失败，请重新加载。' },
    },
  }),
  RoleVersionsScreen: sampleOf(() => import('@/features/cast/roles/RoleVersionsScreen.vue'), {
    route: 'pages/cast/role-versions',
    states: {
      full: { context: SAMPLE_ROLE_VERSIONS },
      loading: { loading: true },
      failed: { error: '角色记录读取失败' },
      empty: {},
    },
  }),
}
