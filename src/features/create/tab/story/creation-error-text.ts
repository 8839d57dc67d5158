/*
 * Turns a failed creation request into Chinese text for people, and tells whether the failure
 * means that the project has moved on. The server's code is looked at first; the error's own
 * message is a fallback.
 */
import { failureFacts } from '@/api/api-client-error'
import { chineseTextOr } from '@/lib/chinese-text'

const UNAVAILABLE = '创作服务暂时不可用，稍后可重读状态。'

export const readFailureText = (error: unknown): string => creationErrorText(error, UNAVAILABLE)

/** What people are told of a creation command that has failed. */
export function creationErrorText(error: unknown, otherwise = '刚才的创作操作没有完成，已保留当前内容。'): string {
  const code = failureFacts(error).serverCode ?? ''
  const message = chineseTextOr(error instanceof Error && error.message, '')
  if (code === 'creation_not_ready') return message || '当前阶段尚未准备好，请核对评估结果后继续。'
  if (code === 'creation_prerequisite') return '请先确认上一阶段，再继续生成。'
  // Asked before the next test, so a code that holds both "stale" and "unavailable" is told as a
  // newer version, not as an outage.
  if (isOutdated(code)) return '项目已有新版本，请确认后按最新版本继续这次修改。'
  if (code.includes('unavailable')) return UNAVAILABLE
  return message || otherwise
}

const isOutdated = (code: string): boolean => code === 'creation_assets_conflict' || code.includes('stale')

/** Somebody says yes to what has changed meanwhile. */
export const isConflict = (error: unknown): boolean =>
  failureFacts(error).status === 409 || isOutdated(failureFacts(error).serverCode ?? '')
