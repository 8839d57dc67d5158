/*
 * Prepares the states of the scanning screens and of the personal QR card, and lends its card
 * profile and QR image to the add-friend samples. The image is really rendered, by a top-level
 * await, so modules that import this one wait until it is done.
 */
import { buildProfileQrPayload } from '@/features/social/qr/qr-payload'
import { renderQrImage } from '@/features/social/qr/qr-image'
import { sampleOf } from '../screen-sample'

/**
 * The code is padded to 43 characters, five letters and 38 times 'k', before it goes through the
 * same payload builder the feature exports.
 */
const image = await renderQrImage(buildProfileQrPayload({ code: 'tavlo'.padEnd(43, 'k') }))
/**
 * A failed render gives an empty string instead of an error, so the other samples still load.
 */
export const qrImageSrc = image.ok ? image.dataUrl : ''
export const cardProfile = { displayName: '林晚', publicUserId: '218604913', avatarInitial: '林', qrReady: true }

const scanned = {
  userId: 'linwan',
  name: '林晚',
  gender: 'female',
  region: '浙江 杭州',
  avatarInitial: '林',
  serverConfirmed: true,
  avatarUrl: null,
} as const

/**
 * The name in the viewed state ends in an emoji joined from several code points, which shows
 * whether the screen wraps or cuts long names cleanly. The loading and failed states turn qrReady
 * off and pass no image.
 */
export default {
  ScanCodeScreen: sampleOf(() => import('@/features/social/qr/ScanCodeScreen.vue'), {
    route: 'pages/social/scan-code',
    shell: { bodyMode: 'overlay', insetTop: 'chrome' },
    states: {
      ready: {},
      running: { scanning: true, statusMessage: '正在打开相机扫码' },
      failed: { statusMessage: '相机权限被拒绝，请在设置中开启后重试', needsSettings: true },
    },
  }),
  ScanUserResultScreen: sampleOf(() => import('@/features/social/qr/ScanUserResultScreen.vue'), {
    route: 'pages/social/scan-user-result',
    shell: { bodyMode: 'overlay', insetTop: 'chrome' },
    states: {
      ready: { profile: scanned },
      sent: { profile: scanned, requestSent: true, statusMessage: '好友申请已发送，等待对方确认' },
      self: { profile: scanned, requestDisabled: true, actionLabel: '这是我自己' },
      empty: { profile: null, statusMessage: '请返回重新扫码，查看对方资料' },
    },
  }),
  MyQrCodeScreen: sampleOf(() => import('@/features/social/qr/MyQrCodeScreen.vue'), {
    route: 'pages/social/my-qr-code',
    shell: { bodyMode: 'overlay', insetTop: 'chrome' },
    states: {
      own: { profile: cardProfile, qrImageSrc },
      viewed: {
        viewedProfile: true,
        profile: { ...cardProfile, displayName: '一个名字长得没有人能一口气念完的人👩‍🚀' },
        qrImageSrc,
      },
      loading: { profile: { ...cardProfile, qrReady: false }, loading: true },
      failed: { profile: { ...cardProfile, qrReady: false }, statusMessage: '二维码暂不可用，请重试' },
    },
  }),
}
