import { buildProfileQrPayload } from '@/features/social/qr/qr-payload'
import { renderQrImage } from '@/features/social/qr/qr-image'
import { sampleOf } from '../screen-sample'

const image = await renderQrImage(buildProfileQrPayload({ code: 'tavlo'.padEnd(43, 'k') }))
const qrImageSrc = image.ok ? image.dataUrl : ''
const profile = { displayName: '林晚', publicUserId: '218604913', avatarInitial: '林', qrReady: true }

export default {
  MyQrCodeScreen: sampleOf(() => import('@/features/social/qr/MyQrCodeScreen.vue'), {
    route: 'pages/social/my-qr-code',
    shell: { bodyMode: 'overlay', insetTop: 'chrome' },
    states: {
      own: { profile, qrImageSrc },
      viewed: {
        viewedProfile: true,
        profile: { ...profile, displayName: '一个名字长得没有人能一口气念完的人👩‍🚀' },
        qrImageSrc,
      },
      loading: { profile: { ...profile, qrReady: false }, loading: true },
      failed: { profile: { ...profile, qrReady: false }, statusMessage: '二维码暂不可用，请重试' },
    },
  }),
}
