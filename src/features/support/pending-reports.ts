import { getConsumerSession } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import type { SupportTicketRequest } from './support-client'

/** A report that was sent and not answered. The server may have it, so only this very request is sent again. */
export interface PendingReport {
  readonly request: SupportTicketRequest
  readonly reasonIndex: number
  readonly explanation: string
  readonly screenshotPath: string
}

const reports = new Map<string, PendingReport>()
let isListening = false

/** Nothing while nobody is signed in. */
function keyOf(target: string): string | undefined {
  const account = getAccountState()
  const accountId = account.getAccountId()
  return accountId ? JSON.stringify([accountId, account.getSessionGeneration(), target]) : undefined
}

export function findPendingReport(target: string): PendingReport | undefined {
  const key = keyOf(target)
  return key === undefined ? undefined : reports.get(key)
}

/** Throws a text for the user when another report on this target is still open. */
export function keepPendingReport(target: string, report: PendingReport): () => void {
  const key = keyOf(target)
  if (key === undefined) throw new Error('登录状态未就绪，请重新登录')
  const { idempotencyKey } = report.request
  const isSame = () => reports.get(key)?.request.idempotencyKey === idempotencyKey
  if (reports.has(key) && !isSame()) throw new Error('请先确认上一条举报的提交结果')
  forgetWithSession()
  reports.set(key, Object.freeze(report))
  return () => void (isSame() && reports.delete(key))
}

function forgetWithSession(): void {
  if (isListening) return
  isListening = true
  getConsumerSession().subscribe(({ type }) => {
    if (type === 'session_invalidated') reports.clear()
  })
}
