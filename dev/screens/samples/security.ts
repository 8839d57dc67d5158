/*
 * Assembles preview props for account security: the summary, phone change, password reset and
 * signed-in devices. The form screens are composed from fragments for a resting form, a running
 * countdown and a failure, and later spreads replace earlier ones. Device rows come from a small
 * builder with defaults. Success and receipt screens need only a few literal props, or none.
 */
import type { DeviceSession } from '@/features/account/security/device-sessions'
import { LONG_NAME } from '../sample-works'
import { sampleOf } from '../screen-sample'

const summary = {
  maskedPhone: '138****0001',
  deviceCount: 3,
  profileLoaded: true,
  loading: false,
  error: '',
  passwordState: 'configured',
} as const
/**
 * deviceCount is null rather than 0, so an unread count can be told from an account without
 * devices. passwordState is left out for the same reason: it is not known yet.
 */
const unread = { maskedPhone: '', deviceCount: null, profileLoaded: false, loading: false, error: '' }

const resting = { isSubmitting: false, isSendingCode: false, error: '', errorField: '' }
/**
 * Takes the field first and the message second, and returns a whole form object. It must therefore
 * be spread after idle or known, whose resting form would otherwise overwrite the error.
 */
const failed = (errorField: string, error: string) => ({ form: { ...resting, error, errorField } })
const idle = { form: resting, countdown: 0 }
/**
 * Adds an empty code and a readable phone to the idle form; states for a code already requested
 * spread counting over it.
 */
const known = { ...idle, maskedPhone: '138****0001', code: '' }
/**
 * Must come after idle or known in a spread to replace their countdown of 0, and after known to
 * replace its empty code. In the wrong-code state the result is 42 seconds left with a six-digit
 * code filled in.
 */
const counting = { countdown: 42, code: '302918' }
/**
 * The field is 'form' because the failure belongs to the whole form and not to one input. Both the
 * new-phone and the forgot screens use it.
 */
const unsent = failed('form', '短信服务暂时不可用，请稍后重新获取验证码')
/**
 * Blanks the phone and sets profileError, leaving the form itself at rest. An account that cannot
 * be read is thus kept apart from a form error.
 */
const unreadAccount = { ...known, maskedPhone: '', profileError: '账号信息暂时无法读取，请重试' }

/**
 * facts is spread last, so it overrides any default, and an omitted fact keeps it. The third
 * device below changes its label, platform and current flag but keeps the default lastSeenAt of 5
 * March; the first changes only its label and time, to 4 March.
 */
const device = (sessionId: string, facts: Partial<DeviceSession>): DeviceSession => ({
  sessionId,
  deviceLabel: 'HUAWEI Pura 80',
  platform: 'HarmonyOS',
  lastSeenAt: '2026-03-05T08:07:09Z',
  current: false,
  metadataComplete: true,
  ...facts,
})
/**
 * Exactly one device is marked current. The second shows incomplete metadata, with placeholder
 * texts and metadataComplete false set together.
 */
const devices = [
  device('a', { deviceLabel: LONG_NAME, lastSeenAt: '2026-03-04T08:07:09Z' }),
  device('b', { deviceLabel: '未识别设备', platform: '设备信息未记录', metadataComplete: false }),
  device('c', { deviceLabel: 'iPhone 17', platform: 'iOS', current: true }),
]
/**
 * The revoking state puts 'a' in revokingIds, which is the session id of the first device and not
 * the current one. The empty, loading and failed states all clear devices and are told apart by
 * loading and error.
 */
const listed = { devices, loading: false, error: '', revokingIds: [] }

/**
 * In the mismatch state the two passwords differ in the last digit and the error points at
 * 'confirm'. The submitting state uses equal ones and replaces the form with a copy that has
 * isSubmitting true. The last failed state has matching but short passwords, so its error is about
 * the 8-character minimum and not about a mismatch.
 */
export default {
  AccountSecurityScreen: sampleOf(() => import('@/features/account/security/AccountSecurityScreen.vue'), {
    route: 'pages/me/account-security',
    states: {
      full: summary,
      'first password': { ...summary, passwordState: 'not_configured' },
      loading: { ...unread, loading: true },
      failed: { ...unread, error: '部分账号安全信息暂无法读取，请重试' },
    },
  }),
  ChangePhoneVerifyScreen: sampleOf(() => import('@/features/account/security/ChangePhoneVerifyScreen.vue'), {
    route: 'pages/me/change-phone-verify',
    states: {
      full: known,
      'wrong code': { ...known, ...counting, ...failed('code', '验证码不对，请核对或重新获取') },
      loading: { ...known, maskedPhone: '', profileLoading: true },
      failed: unreadAccount,
    },
  }),
  ChangePhoneNewScreen: sampleOf(() => import('@/features/account/security/ChangePhoneNewScreen.vue'), {
    route: 'pages/me/change-phone-new',
    states: {
      full: { ...idle, phone: '', code: '' },
      sending: { ...idle, phone: '13900001234', code: '', form: { ...resting, isSendingCode: true } },
      failed: { ...idle, ...counting, ...unsent, phone: '13900001234' },
    },
  }),
  ChangePhoneSuccessScreen: sampleOf(() => import('@/features/account/security/ChangePhoneSuccessScreen.vue'), {
    route: 'pages/me/change-phone-success',
    states: { full: { maskedPhone: '139****1234' } },
  }),
  MissingReceiptScreen: sampleOf(() => import('@/features/account/security/MissingReceiptScreen.vue'), {
    route: 'pages/me/change-phone-success',
    states: { full: { title: '手机号已更换', heading: '无法打开换绑回执', text: '缺少本次真实换绑回执。' } },
  }),
  ResetPasswordScreen: sampleOf(() => import('@/features/account/security/ResetPasswordScreen.vue'), {
    route: 'pages/me/reset-password',
    states: {
      full: { ...known, password: '', confirmPassword: '', passwordState: 'configured' },
      'first password': { ...known, password: '', confirmPassword: '', passwordState: 'not_configured' },
      mismatch: {
        ...known,
        ...counting,
        password: 'rain2026',
        confirmPassword: 'rain2025',
        passwordState: 'configured',
        ...failed('confirm', '两次输入的密码不一致，请再确认一次'),
      },
      submitting: {
        ...known,
        ...counting,
        password: 'rain2026',
        confirmPassword: 'rain2026',
        form: { ...resting, isSubmitting: true },
      },
      loading: { ...known, maskedPhone: '', password: '', confirmPassword: '', profileLoading: true },
      failed: { ...unreadAccount, password: '', confirmPassword: '' },
    },
  }),
  PasswordSuccessScreen: sampleOf(() => import('@/features/account/security/PasswordSuccessScreen.vue'), {
    route: 'pages/me/password-success',
    states: { full: {} },
  }),
  DeviceSessionsScreen: sampleOf(() => import('@/features/account/security/DeviceSessionsScreen.vue'), {
    route: 'pages/me/device-sessions',
    states: {
      full: listed,
      revoking: { ...listed, revokingIds: ['a'] },
      empty: { ...listed, devices: [] },
      loading: { ...listed, devices: [], loading: true },
      failed: { ...listed, devices: [], error: '登录设备数据无效，请刷新重试' },
    },
  }),
  AuthForgotScreen: sampleOf(() => import('@/features/account/security/AuthForgotScreen.vue'), {
    route: 'pages/auth/forgot',
    states: {
      full: { ...idle, phone: '', code: '' },
      failed: { ...idle, ...counting, ...unsent, phone: '13900001234' },
    },
  }),
  AuthForgotSetScreen: sampleOf(() => import('@/features/account/security/AuthForgotSetScreen.vue'), {
    route: 'pages/auth/forgot-set',
    states: {
      full: { form: resting, password: '', confirmPassword: '' },
      failed: { password: 'rain', confirmPassword: 'rain', ...failed('password', '密码需 8–20 位且含字母和数字') },
    },
  }),
}
