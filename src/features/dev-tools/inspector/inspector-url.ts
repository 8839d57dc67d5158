/*
 * Turns a registered route and the values typed for it into an address, or into a message that
 * says why there is none. Blank values are dropped first, so the later checks see only what was
 * really filled in.
 */
import { INSPECTOR_ROUTES, INSPECTOR_TAB_ROUTES } from './inspector-routes'

export type ParameterValues = Readonly<Record<string, string>>

/** Pages that refuse any other query. */
export const INSPECTOR_REQUIRED_PARAMETERS: Readonly<Record<string, readonly string[]>> = {
  'pages/launch/conference-apply': ['dramaId'],
  'pages/launch/premiere-drama-detail': ['premiereId'],
  'pages/me/my-launch-detail': ['premiereId'],
  'pages/launch/conference-lobby': ['premiereId', 'ticketId'],
}

type InspectorUrl = { ok: true; data: string } | { ok: false; message: string }

const refuse = (message: string): InspectorUrl => ({ ok: false, message })

/** The address of a page with what was filled in for it, or why there is none. */
export function buildInspectorUrl(route: string, values: ParameterValues): InspectorUrl {
  if (!INSPECTOR_ROUTES.some((entry) => entry.route === route)) return refuse('页面未注册')
  const filled = Object.entries(values)
    .map(([key, value]) => [key, value.trim()] as const)
    .filter(([, value]) => value)
  const filledKeys = filled.map(([key]) => key)
  const required = INSPECTOR_REQUIRED_PARAMETERS[route]
  if (required) {
    const missing = required.filter((key) => !filledKeys.includes(key))
    if (missing.length > 0) return refuse(`请先填写 ${missing.join('、')}，或选择对应的真实数据`)
    // Nothing required is missing at this point, so a larger count can only mean extra keys:
    // premiereId, ticketId and scene for the lobby make 3 against 2.
    if (filledKeys.length > required.length) return refuse('此页面只接受列出的参数，请清除额外参数值')
  }
  if (filled.length === 0) return { ok: true, data: `/${route}` }
  if (INSPECTOR_TAB_ROUTES.includes(route)) return refuse('Tab 首页不接收参数，请清空参数')
  // Keys and values are both encoded, so an & or = typed into a value cannot split the query.
  const query = filled.map((pair) => pair.map(encodeURIComponent).join('=')).join('&')
  return { ok: true, data: `/${route}?${query}` }
}
