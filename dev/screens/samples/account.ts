/*
 * Describes the account, welcome and app-download screens for the sample catalogue: which
 * component to import, at which route, inside which shell, and with what values in its named
 * states. The default export is merged with those of the neighbouring sample files by component
 * name, so a key must be unique across them or the file merged later wins. The imports sit inside
 * arrow functions, so a component is not loaded until its function is called.
 */
import { LONG_NAME } from '../sample-works'
import { sampleOf } from '../screen-sample'

/**
 * The untouched form, with a phone number and consent given. The other login states spread it and
 * override a few fields; failed adds a code, a countdown of 42 and the field at fault.
 */
const login = {
  showGateHint: true,
  showExpiredHint: false,
  phone: '13800138000',
  code: '',
  countdown: 0,
  submitting: false,
  sendingCode: false,
  error: '',
  errorField: '',
  agreed: true,
}

/**
 * AppDownloadScreen writes out each state in full, since referralState, busy, canRetry and
 * canDownloadDirect change together.
 */
export default {
  AuthLoginScreen: sampleOf(() => import('@/features/account/sign-in/AuthLoginScreen.vue'), {
    route: 'pages/auth/login',
    shell: { insetTop: 'immersive' },
    states: {
      full: login,
      loading: { ...login, code: '123456', submitting: true },
      failed: { ...login, code: '123456', countdown: 42, error: '验证码错误，请重新输入', errorField: 'code' },
    },
  }),
  LoginConsentScreen: sampleOf(() => import('@/features/account/sign-in/LoginConsentScreen.vue'), {
    route: 'pages/auth/ai-consent',
    shell: { insetTop: 'immersive' },
    states: { full: {}, loading: { authenticated: true, submitting: true } },
  }),
  SplashScreen: sampleOf(() => import('@/features/welcome/SplashScreen.vue'), {
    route: 'pages/consume/splash',
    shell: { insetTop: 'immersive' },
    states: { full: {} },
  }),
  AppStartupScreen: sampleOf(() => import('@/features/welcome/AppStartupScreen.vue'), {
    route: 'pages/auth/app-startup',
    shell: { insetTop: 'immersive' },
    states: { full: {} },
  }),
  AppDownloadScreen: sampleOf(() => import('@/features/share/install/AppDownloadScreen.vue'), {
    route: 'pages/h5/app-download',
    shell: { bodyMode: 'reserved' },
    states: {
      full: {
        referralState: 'ready',
        inviter: LONG_NAME,
        busy: false,
        feedback: '',
        canRetry: false,
        canDownloadDirect: true,
      },
      loading: { referralState: 'pending', busy: true, feedback: '', canRetry: false, canDownloadDirect: false },
      failed: { referralState: 'unavailable', busy: false, feedback: '', canRetry: true, canDownloadDirect: false },
    },
  }),
}
