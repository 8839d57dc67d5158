import type { PremiereSlotOffer } from './premiere-booking'

/** What the application page shows before anything was read. */
const DEFAULTS = {
  dramaTitle: '当前视频',
  headline: '申请线上首映礼',
  lead: '档期与资格由服务端读取，确认后才可提交申请。',
  rulePill: '服务端规则',
  threshold: 60,
  dramaStatus: '待读取',
  eligibilityChip: '待确认',
  creatorWords: '',
  curtainThanks: '',
}
export type ApplyPageContext = typeof DEFAULTS & { slots: readonly PremiereSlotOffer[] }

/** An empty text counts as missing, the number 0 doesn't. */
export function buildApplyPageContext(overrides: Partial<ApplyPageContext> = {}): ApplyPageContext {
  const given = Object.entries(overrides).filter(([, value]) => value !== undefined && value !== '')
  return { ...DEFAULTS, slots: [], ...Object.fromEntries(given) }
}
