/*
 * Supplies sample states for four screens: supporting a premiere, the confirmation afterwards,
 * reserving a seat, and the notice that support fell short. Small base objects hold a known
 * premiere, a confirmed or missing receipt and a blank invitation, and the states spread them with
 * what differs. Some states pass very few props, so these also show what a screen does with its
 * own defaults.
 */
import type { WatchReservationLink } from '@/features/launch/invite/landing/watch-reservation'
import { sampleOf } from '../screen-sample'

const LONG_TITLE = '旧书店不打烊，以及一封写了三十年还没有寄出的信'
/**
 * The full support state adds a remain of 12, which is the threshold of 60 less the 48 assists. It
 * is not calculated, so the three numbers must be changed together.
 */
const known = {
  dramaTitle: LONG_TITLE,
  slotLabel: '2026-12-24 20:00',
  deadlineAt: '12-23 20:00',
  assistCount: 48,
  threshold: 60,
}
/**
 * Holds no kind: the support states add it, while the watch state goes without and relies on what
 * the screen does when it is absent.
 */
const confirmed = {
  success: true,
  ticketId: 'ticket-1',
  dramaTitle: '雨停之前别回头',
  slotText: '2026-12-24 20:00',
  holderPhone: '139****0001',
}
/**
 * The counterpart of confirmed for a missing receipt, with success false and no ticket id. The
 * openWatch state passes it unchanged, again without a kind.
 */
const open = { success: false, ticketId: '', message: '缺少本次确认回执，请返回邀请链接重新验证。' }
/**
 * The annotation demands a value for the required fields, so unknown ones are empty strings or
 * null. The invalid and begun states pass this blank link as it is and are told apart by phase;
 * the others fill in a title first.
 */
const letter: WatchReservationLink = {
  inviteId: '',
  premiereId: 'premiere-1',
  inviterId: '',
  inviterName: '',
  dramaTitle: '',
  slotText: '',
  expiresAt: '',
  guestName: null,
  signatureVerified: false,
  tier: 'family',
}

/** What friends see who are asked to support a premiere or to come, and what its author sees if too few did. */
export default {
  SupportH5Screen: sampleOf(() => import('@/features/launch/invite/landing/SupportH5Screen.vue'), {
    route: 'pages/launch/support-h5',
    states: {
      ready: { dramaTitle: '雨停之前别回头', slotLabel: '2026-12-24 20:00', ctaLabel: '验证手机号后助力' },
      full: {
        ...known,
        remain: 12,
        inviterName: '沈小满',
        confirmed: true,
        goldenQuote: '有些故事，只有讲给懂的人听，才算真正完成。',
      },
      loading: { loading: true },
      invalid: { statusMessage: '邀请链接无效', actionDisabled: true, ctaLabel: '验证手机号后助力' },
    },
  }),
  ParticipantSuccessScreen: sampleOf(() => import('@/features/launch/invite/landing/ParticipantSuccessScreen.vue'), {
    route: 'pages/launch/support-help-success',
    states: {
      support: { ...confirmed, kind: 'support', message: '服务端已确认参与。' },
      watch: { ...confirmed, message: '服务端已确认预约。' },
      another: { ...confirmed, kind: 'support', message: '服务端已确认参与。', isOwn: false },
      open: { ...open, kind: 'support' },
      openWatch: open,
    },
  }),
  WatchReservationScreen: sampleOf(() => import('@/features/launch/invite/landing/WatchReservationScreen.vue'), {
    route: 'pages/launch/launch-watch-reserve-h5',
    states: {
      full: { link: { ...letter, dramaTitle: LONG_TITLE, inviterName: '沈小满' }, phase: 'expired' },
      invalid: { link: letter, phase: 'invalid' },
      begun: { link: letter, phase: 'begun', statusMessage: '首映礼已经开始，不能再预约了' },
      arriving: { link: { ...letter, dramaTitle: '雨停之前别回头', slotText: '2026-12-24 20:00' }, phase: 'ready' },
      owner: { link: { ...letter, dramaTitle: '雨停之前别回头' }, phase: 'submitting', navigationMode: 'owner' },
    },
  }),
  SupportFailedScreen: sampleOf(() => import('@/features/launch/own/SupportFailedScreen.vue'), {
    route: 'pages/launch/support-failed',
    states: {
      missed: { ...known, showFailed: true, cancelReasonBody: '助力未达标' },
      unknown: { showFailed: false, statusMessage: '取消状态未知，请回查' },
    },
  }),
}
