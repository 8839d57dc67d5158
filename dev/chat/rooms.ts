/*
 * Builds sample states of a chat as partial conversation views, kept in a table by name. An entry
 * is a function that gets a row count, and the views are put together from the sample talk, the
 * sample voice rows and rows written out here. Two small builders make those rows for the two
 * sides and give them one timestamp, taken when the module loads.
 */
import type { ChatDisplayMessage, TurnStatus } from '@/features/create/chat/messages/display-message'
import type { ConversationView } from '@/features/create/tab/screen/screen-types'
import { sampleRows } from './sample-talk'
import { SPOKEN_ROWS } from './sample-voice'

type Room = Partial<ConversationView>

const now = Date.now()

/**
 * The given status is laid over a failed default, so `{ kind: 'sending' }` replaces the kind alone
 * and keeps the label and the request id. Without a status the key is left out of the row
 * altogether.
 */
const sent = (id: string, content: string, status?: Partial<TurnStatus>): ChatDisplayMessage => ({
  id,
  role: 'user',
  content,
  timestamp: now,
  ...(status && { status: { kind: 'failed', label: '未发送', requestId: id, ...status } }),
})
const said = (id: string, content: string, more: Partial<ChatDisplayMessage> = {}): ChatDisplayMessage => ({
  id,
  role: 'assistant',
  content,
  timestamp: now,
  ...more,
})

const stuck: ChatDisplayMessage[] = [
  sent('sending', '这一句还在路上。', { kind: 'sending' }),
  sent('retrying', '这一句正在重试。', { busy: true }),
  sent('check', '没有人知道这一句到了没有。', { action: 'reload', unconfirmedSend: true }),
  sent('resend', '这一句没有发出去，点一下感叹号就能再发一次。', { action: 'resend' }),
  sent('details', '这一句发不了。', { kind: 'unavailable', label: '这段对话已经结束' }),
  sent('unread', '回复没有读完。', { kind: 'waiting', action: 'reload', label: '回复未完成', replyMessageId: 'reply' }),
]

const every: ChatDisplayMessage[] = [
  said('welcome', '你好，我是 Miroo。想从哪一天讲起？', { kind: 'welcome' }),
  sent('plain', '从 1998 年的夏天。'),
  said('counted', '那年夏天，谁和你在一起？', { materialCount: { total: 12, scenes: 3 } }),
  sent('long', '外婆。'.repeat(30)),
  said('steps', '', {
    showThinking: true,
    showStreamSteps: true,
    streamSteps: [{ type: 'tool_call', name: '整理素材', status: 'running' }],
  }),
  said('curator', '我把这些整理成了三个场景。', {
    source: { sessionId: 'a', messageSeq: 4, presetId: 'story-curator' },
  }),
  said('outline', '大纲写好了。', { metadata: { action: 'create_outline_ready', outlineId: 'o' } }),
  said('notice', '故事方向卡已生成', { assetNotice: { noticeId: 'n', storyId: 's', stage: 'direction' } }),
  said('notice-2', '大纲 7 章已确认', { assetNotice: { noticeId: 'n2', storyId: 's', stage: 'outline' } }),
  ...stuck,
]

/** The states that somebody can find the chat in. */
export const ROOMS: Readonly<Record<string, (rows: number) => Room>> = {
  // The count is turned into the first place: 30 rows start at 1001 - 30 = 971 and end at 1000.
  talk: (rows) => ({ messages: sampleRows(1001 - rows, 1000), hasOlder: true }),
  loading: () => ({ phase: 'loading' }),
  first: () => ({ phase: 'empty' }),
  thinking: () => ({ messages: [...sampleRows(990, 1000), said('reply', '', { showThinking: true })] }),
  failed: () => ({ messages: [...sampleRows(995, 1000), ...stuck] }),
  offline: () => ({ phase: 'error', error: '网络连接已断开' }),
  unreachable: () => ({ phase: 'error', error: '暂时无法连接', awaitingSession: true }),
  // The places jump back from 1000 to 9 here. The ids still differ, and the second batch counts
  // its times back from its own last row.
  noted: () => ({ messages: sampleRows(995, 1000).concat(sampleRows(9, 12)) }),
  spoken: () => ({ messages: [said('asked', '那年冬天，谁在巷口等你？'), ...SPOKEN_ROWS] }),
  every: () => ({ messages: every }),
}
