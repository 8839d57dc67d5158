/*
 * Pairs the assistant rows of a list with the spoken messages they answer, through the event id of
 * the message. A first pass drops empty replies that are still awaited and renames the first one
 * with content; a second adds a thinking row to messages without an answer and settles the bubbles
 * of those that have one. The set of answered messages carries the result of the first pass into
 * the second.
 */
import type { ChatDisplayMessage } from '../../chat/messages/display-message'
import type { Rows } from '../../chat/messages/row-list'
import type { VoiceBubble } from '../../chat/messages/voice-bubble'

const SETTLED = { replyReadFailed: false, recoveryPending: false, recoveryBusy: false, agentProcessing: false }

/** Its reply is awaited. When looking for it has failed, the bubble says so instead. */
const isAwaited = ({ state, agentProcessing, replyReadFailed }: VoiceBubble): boolean =>
  state !== 'failed' && agentProcessing === true && !replyReadFailed

/**
 * Gives each spoken message one reply row that keeps its name: first the interviewer is thinking there, then the row becomes
 * the reply. Rows that say the same as before stay the same records.
 */
export function createSpokenReplies(): (rows: Rows) => Rows {
  // Keyed by the incoming row, so the same record gives the same copy again on the next call, and
  // copies can go once their row is dropped.
  const renamed = new WeakMap<ChatDisplayMessage, ChatDisplayMessage>()

  function withName(row: ChatDisplayMessage, id: string): ChatDisplayMessage {
    const known = renamed.get(row)
    if (known?.id === id) return known
    const named = { ...row, id }
    renamed.set(row, named)
    return named
  }

  return (rows) => {
    const spoken = new Map<string, VoiceBubble>()
    for (const { role, voice, userMessageEventId } of rows) {
      if (role === 'user' && voice && userMessageEventId) spoken.set(userMessageEventId, voice)
    }
    const answered = new Set<string>()
    const named = rows.flatMap((row) => {
      const { role, assetNotice, replyToUserMessageEventId = '' } = row
      const voice = role === 'assistant' && !assetNotice ? spoken.get(replyToUserMessageEventId) : undefined
      // Only the first reply with content takes the name. Later ones to the same message keep
      // their own ids, or two rows would share one.
      if (!voice || answered.has(voice.voiceMessageId)) return row
      // An empty reply would stand beside the thinking row that `withReply` adds, so it goes while
      // the answer is awaited.
      if (!row.content.trim() && !row.storyCards?.length) return isAwaited(voice) ? [] : row
      answered.add(voice.voiceMessageId)
      return withName(row, replyRowId(voice))
    })
    // Needs a pass of its own: a message stands before its reply, so `answered` has to be complete
    // first.
    return named.flatMap((row) => (row.voice ? withReply(row, row.voice, answered) : row))
  }
}

const replyRowId = ({ voiceMessageId }: VoiceBubble): string => `voice-reply-${voiceMessageId}`

function withReply(row: ChatDisplayMessage, voice: VoiceBubble, answered: ReadonlySet<string>): ChatDisplayMessage[] {
  if (voice.replyReadFailed && voice.agentProcessing) voice = { ...voice, agentProcessing: false }
  if (answered.has(voice.voiceMessageId)) {
    const isSettled = voice.state !== 'ready' || !(voice.agentProcessing || voice.replyReadFailed)
    return [isSettled ? row : { ...row, voice: { ...voice, ...SETTLED } }]
  }
  if (!isAwaited(voice)) return [voice === row.voice ? row : { ...row, voice }]
  const { timestamp, userMessageEventId } = row
  const reply = { id: replyRowId(voice), role: 'assistant', content: '', showThinking: true } as const
  return [row, { ...reply, timestamp, replyToUserMessageEventId: userMessageEventId }]
}
