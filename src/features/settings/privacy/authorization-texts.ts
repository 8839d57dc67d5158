/*
 * Turns the stored values of authorizations into the words that a page shows, and checks whether
 * an interview id fits into an address. Values that are missing get a text of their own instead of
 * a blank.
 */
import type { PortraitAuthorization } from './privacy-calls'

/** "2026/3/5 08:04:09" on this phone's clock */
export function formatAuthorizationTime(instant: string | null | undefined): string {
  // Null, undefined and unreadable dates all end as NaN here and give '未记录', never "Invalid Date".
  const atMs = Date.parse(instant ?? '')
  return Number.isFinite(atMs) ? new Date(atMs).toLocaleString('zh-CN', { hour12: false }) : '未记录'
}

export const starringModeLabel = (mode: PortraitAuthorization['starringMode']): string =>
  ({ self: '本人主演模式', ai: 'AI角色模式', unknown: '模式未记录' })[mode]

export const portraitStateLabel = (state: PortraitAuthorization['state']) =>
  ({
    draft: { label: '草稿', tone: 'warning' },
    active: { label: '有效', tone: 'success' },
    expired: { label: '已过期', tone: 'warning' },
    revoked: { label: '已撤销', tone: 'brand' },
  })[state] as { label: string; tone: 'warning' | 'success' | 'brand' }

const SCOPES = new Map([
  ['promo_preview', '宣发预览'],
  ['promo_publish', '宣发发布'],
])
/**
 * A code without words of its own stays as it is: 'promo_preview,voice' becomes '宣发预览、voice'.
 */
export const authorizationScopeLabel = (scope: string): string =>
  scope
    ? scope
        .split(',')
        .map((code) => SCOPES.get(code) ?? code)
        .join('、')
    : '未记录'

/** Narrower than what the server takes: such an id can stand in an address. */
export const isInterviewDetailId = (id: string): boolean => /^[a-z\d][\w-]{0,127}$/i.test(id)
