/*
 * Turns the state of a poster or report read into Chinese words for the reader. One lookup
 * explains a failure and falls back on the caller's text, the other gives a heading for a status.
 */
import { chineseTextOr } from '@/lib/chinese-text'

export type PostEventResource = 'poster' | 'report'

const ACCESS_TEXTS: Record<PostEventResource, Readonly<Record<string, string>>> = {
  poster: {
    unauthorized: '需要登录后读取会后海报',
    forbidden: '当前身份无权读取这张纪念海报',
    not_found: '纪念海报尚未发布，请稍后查看',
    decode: '纪念海报暂时无法显示，请稍后重试',
  },
  report: {
    unauthorized: '需要登录后读取首映数据报告',
    forbidden: '首映数据报告仅对主创或管理员开放',
    not_found: '首映数据报告尚未发布，请稍后查看',
    decode: '首映数据报告暂时无法显示，请稍后重试',
  },
}

/** Why somebody doesn't see it. */
export function postEventAccessMessage(
  resource: PostEventResource,
  { kind = 'network', message }: { kind?: string; message?: string | null },
  fallback: string,
): string {
  // A kind with its own text ignores the server's message. Another kind, such as rate_limited, may
  // show that message if it is Chinese; a missing kind counts as network and gives the fallback.
  return ACCESS_TEXTS[resource][kind] ?? (kind === 'network' ? fallback : chineseTextOr(message, fallback))
}

const TITLES: Record<PostEventResource, Readonly<Record<string, string>>> = {
  poster: { loading: '正在读取纪念海报', error: '纪念海报读取失败', empty: '纪念海报暂无数据' },
  report: { loading: '正在读取首映报告', error: '首映报告读取失败', empty: '首映报告暂无数据' },
}
const UNAVAILABLE: Record<PostEventResource, string> = { poster: '纪念海报暂不可用', report: '首映报告暂不可用' }

export const postEventStatusTitle = (resource: PostEventResource, status: string): string =>
  TITLES[resource][status] ?? UNAVAILABLE[resource]
