/*
 * Talks to the server about shared watching rooms: opening one, inviting, joining, reading its
 * state or events, and sending commands. The functions trim and check the ids they are given, and
 * unusable input ends as an 'invalid' failure without a request. Otherwise `ask` gets the path,
 * the request options, a decoder, the text for an unknown outcome and one shared error mapping.
 * The decoders turn away answers that don't fit the question, such as another room's snapshot or
 * an event that was already read.
 */
import * as v from 'valibot'
import { decodeOrNull, filledTrimmed } from '@/lib/decode'
import { withQuery } from '@/lib/query'
import { ask, checked, post } from '../inbox/ask-server'
import { createErrorMap, inboxFailure, type InboxFailure, type InboxResult } from '../inbox/inbox-result'
import {
  decodeCommandAnswer,
  decodeWatchParty,
  decodeWatchPartyEvents,
  type WatchPartyEvent,
  type WatchPartySnapshot,
} from './watch-party-records'

const PARTIES = '/api/v1/watch-parties'
/**
 * Encoding keeps an id with "/" or "?" in it within one path segment. `rest` is added as it is, so
 * it has to be a ready piece of path.
 */
const pathOf = (partyId: string, rest = ''): string => `${PARTIES}/${encodeURIComponent(partyId)}${rest}`

const MEANINGS = new Map<string, readonly [InboxFailure['kind'], string]>([
  ...['member_required', 'host_required', 'permission_denied'].map(
    (code) => [code, ['forbidden', '你无权操作该共看房间']] as const,
  ),
  ...['party_not_found', 'party_expired', 'capability_expired'].map(
    (code) => [code, ['not-found', '共看房间或邀请已失效']] as const,
  ),
  ...['client_sequence_stale', 'party_not_ready'].map(
    (code) => [code, ['invalid', '共看命令不满足当前房间状态']] as const,
  ),
])
const mapWatchPartyError = createErrorMap(MEANINGS, '共看命令不满足当前房间状态')

const refused = (message: string): InboxFailure => inboxFailure('invalid', message)

export async function createWatchParty(releaseId: string): Promise<InboxResult<WatchPartySnapshot>> {
  const id = releaseId.trim()
  if (!id) return refused('缺少作品标识')
  // No id to compare with here: the new room's id is first learnt from this answer.
  const decode = (data: unknown) => checked(decodeWatchParty(data), '共看房间创建缺少服务端确认')
  return ask(PARTIES, post({ releaseId: id }), decode, '共看房间创建结果未知，请重试', mapWatchPartyError)
}

const inviteSchema = v.object({ capabilityId: filledTrimmed, expiresAt: v.nullable(v.string()) })
export type WatchPartyInvite = Readonly<v.InferOutput<typeof inviteSchema>>

/** What lets others in. */
export async function createWatchPartyInvite(partyId: string): Promise<InboxResult<WatchPartyInvite>> {
  const id = partyId.trim()
  if (!id) return refused('缺少共看房间标识')
  const decode = (data: unknown) => checked(decodeOrNull(inviteSchema, data), '共看邀请缺少服务端确认')
  return ask(pathOf(id, '/invites'), post({}), decode, '共看邀请创建结果未知，请重试', mapWatchPartyError)
}

export async function fetchWatchPartySnapshot(partyId: string): Promise<InboxResult<WatchPartySnapshot>> {
  const id = partyId.trim()
  if (!id) return refused('缺少共看房间标识')
  // With the id given, a snapshot of any other room decodes to null and so doesn't count as a
  // confirmation.
  const decode = (data: unknown) => checked(decodeWatchParty(data, id), '共看快照缺少服务端确认')
  return ask(pathOf(id), {}, decode, '共看快照加载结果未知，请重试', mapWatchPartyError)
}

export async function joinWatchParty(partyId: string, capability: string): Promise<InboxResult<WatchPartySnapshot>> {
  const [id, secret] = [partyId.trim(), capability.trim()]
  if (!id || !secret) return refused('共看邀请不完整')
  const decode = (data: unknown) => checked(decodeWatchParty(data, id), '加入结果缺少服务端确认')
  return ask(
    pathOf(id, '/join'),
    post({ capability: secret }),
    decode,
    '加入共看房间结果未知，请重试',
    mapWatchPartyError,
  )
}

export async function fetchWatchPartyEvents(
  partyId: string,
  afterSequence: number,
  limit = 100,
): Promise<InboxResult<WatchPartyEvent[]>> {
  const id = partyId.trim()
  // Events count from 1, so 0 is a valid cursor and means "from the beginning".
  if (!id || !Number.isSafeInteger(afterSequence) || afterSequence < 0) return refused('共看事件游标不合法')
  // The same `afterSequence` goes into the query and the decoder. With 7, an answer whose first
  // item has sequence 7 again is refused as a whole.
  return ask(
    withQuery(pathOf(id, '/events'), { afterSequence, limit }),
    {},
    (data) => decodeWatchPartyEvents(data, afterSequence),
    '共看事件补拉结果未知，请重试',
    mapWatchPartyError,
  )
}

export interface WatchPartyCommand {
  partyId: string
  /** The server takes a command with a known one for the same command. */
  clientSequence: number
  kind: 'ready' | 'chat'
  text: string | null
  position?: number | null
}

export async function sendWatchPartyCommand(command: WatchPartyCommand): Promise<InboxResult<{ sequence: number }>> {
  const { clientSequence, kind, position = null } = command
  // Blank text becomes null before the checks below: a chat of spaces is refused, while "ready"
  // with blank text passes and is sent with null.
  const [id, text] = [command.partyId.trim(), command.text?.trim() || null]
  // Unlike the event cursor, a command's number starts at 1.
  if (!id || !Number.isSafeInteger(clientSequence) || clientSequence < 1) return refused('共看命令序号不合法')
  if (kind === 'ready' && (position !== null || text !== null)) return refused('准备命令不能携带播放位置或消息')
  if (kind === 'chat' && text === null) return refused('共看聊天内容不能为空')
  // The answer has to name the same kind as the command, or it counts as unconfirmed.
  return ask(
    pathOf(id, '/commands'),
    post({ clientSequence, kind, position, text }),
    (data) => checked(decodeCommandAnswer(data, kind), '共看命令缺少服务端确认'),
    '共看命令结果未知，请补拉事件后重试',
    mapWatchPartyError,
  )
}
