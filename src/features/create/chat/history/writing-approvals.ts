import * as v from 'valibot'
import { decodeOrNull, filled, instant, positiveInteger } from '@/lib/decode'
import type { ChatDisplayMessage, WritingApprovalAction } from '../messages/display-message'
import { insertByTime } from './insert-by-time'

const approvalListSchema = v.object({
  status: v.literal('found'),
  items: v.array(
    v.object({
      kind: v.literal('native_writing_approved'),
      sessionId: v.string(),
      receiptId: filled,
      storyId: filled,
      nativeHandoffId: filled,
      jobId: filled,
      taskId: filled,
      billingSequence: positiveInteger,
      createdAt: instant,
      text: v.literal('我已确认生成这个故事。'),
    }),
  ),
})

/** Puts a user's approvals to have a story written among the rows of the chat. What was known before stays known. */
export function mergeWritingApprovals(
  entries: readonly ChatDisplayMessage[],
  previous: readonly ChatDisplayMessage[],
  serverList: unknown,
  chatId: string,
  { hasOlder }: { hasOlder: boolean },
): ChatDisplayMessage[] {
  const rows = entries.filter((entry) => !entry.writingApprovalAction)
  const known = previous.flatMap(({ writingApprovalAction }) => writingApprovalAction ?? [])
  const ofChat = known.filter(({ sessionId }) => sessionId === chatId)
  const byReceipt = new Map([...readApprovals(serverList, chatId), ...ofChat].map((one) => [one.receiptId, one]))
  // An older approval stands on a page that isn't loaded yet.
  const earliest = hasOlder ? earliestTime(rows) : Number.NEGATIVE_INFINITY
  return [...byReceipt.values()]
    .map(toRow)
    .filter(({ timestamp }) => timestamp >= earliest)
    .sort((first, second) => first.timestamp - second.timestamp)
    .reduce(insertByTime, rows)
}

/** One bad item, and the whole list counts as not sent: half of it would look like the whole. */
function readApprovals(serverList: unknown, chatId: string): WritingApprovalAction[] {
  const items = decodeOrNull(approvalListSchema, serverList)?.items ?? []
  const isOfChat = items.every(({ sessionId }) => sessionId === chatId)
  return isOfChat && new Set(items.map(({ receiptId }) => receiptId)).size === items.length ? items : []
}

function earliestTime(rows: readonly ChatDisplayMessage[]): number {
  const first = rows.find(({ seq, timestamp }) => seq !== undefined && Number.isFinite(timestamp))
  return first?.timestamp ?? Number.NEGATIVE_INFINITY
}

const toRow = (action: WritingApprovalAction): ChatDisplayMessage => ({
  id: `writing-action-${action.receiptId}`,
  role: 'user',
  content: action.text,
  timestamp: Date.parse(action.createdAt),
  writingApprovalAction: action,
  metadata: { source: 'contract_card_action' },
})
