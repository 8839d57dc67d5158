import { chineseTextOr } from '@/lib/chinese-text'
import { isObjectRecord } from '@/lib/object-record'
import { parseJson } from '@/lib/parse-json'
import type { CoverOperationFailure } from './cover-records'

/** What the server said: the wanted data, or why there is none. */
export interface CoverAnswer {
  status: number
  data: unknown
  code?: string
  /** In the server's own words, which may be anything. */
  message: string
}

export const hasSucceeded = ({ status }: CoverAnswer): boolean => status >= 200 && status <= 299

/** Null when the body can't be read. */
export function readCoverAnswer(status: number, body: string): CoverAnswer | null {
  const answer = parseJson(body)
  if (!isObjectRecord(answer)) return null
  const { code, message } = isObjectRecord(answer.error) ? answer.error : {}
  return {
    status,
    data: answer.data,
    message: typeof message === 'string' ? message.trim() : '',
    ...(typeof code === 'string' && code && { code }),
  }
}

export const coverFailure = (message: string, serverCode?: string): CoverOperationFailure => ({
  ok: false,
  message,
  blocked: false,
  ...(serverCode && { serverCode }),
})

const NOT_IN_THIS_ENVIRONMENT = ['仅在内部 fixture 环境可用', '当前环境不可用', '服务未配置']

/** For a candidate that was neither drawn nor decided on. */
export function coverRequestFailure(answer: CoverAnswer): CoverOperationFailure {
  const { status, code } = answer
  const blocked = status === 503 && isEnvironmentToBlame(answer)
  const message = blocked
    ? 'AI 封面生成当前环境不可用（仅开发/test 内部环境）'
    : chineseTextOr(answer.message, `AI 封面生成失败（HTTP ${status}）`)
  return { ok: false, message, blocked, status, ...(code && { serverCode: code }) }
}

function isEnvironmentToBlame({ code = '', message }: CoverAnswer): boolean {
  if (code === 'object_store_unavailable' || code === 'operation_blocked_by_env') return true
  if (!message) return code === 'ai_cover_provider_unavailable'
  return NOT_IN_THIS_ENVIRONMENT.some((words) => message.includes(words))
}
