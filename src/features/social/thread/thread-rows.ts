import { recentTimeLabel } from '@/lib/date-time'
import type { ThreadMessage } from '../inbox/inbox-records'
import { readInvitation, type Invitation } from '../inbox/invitation-links'
import type { PendingThreadMessage } from '../inbox/outbox'
import { readSharedLink, type SharedLink } from './shared-link'

export interface ThreadRow {
  message: ThreadMessage
  isMine: boolean
  /** Above the row, when some time has passed. */
  timeLabel: string
  /** The same person has just said something else. */
  isGoingOn: boolean
  share: SharedLink | null
  invitation: Invitation | null
}

const SILENCE_MS = 300_000

/** Messages never change, so each is looked through once. */
const links = new WeakMap<ThreadMessage, Pick<ThreadRow, 'share' | 'invitation'>>()
function linksOf(message: ThreadMessage): Pick<ThreadRow, 'share' | 'invitation'> {
  const known = links.get(message)
  if (known) return known
  const text = message.kind === 'text' ? message.text : ''
  const found = { share: readSharedLink(text), invitation: readInvitation(text) }
  links.set(message, found)
  return found
}

function timeLabelOf({ createdAt }: ThreadMessage, previous: ThreadMessage | undefined, now: number): string {
  const timestamp = Date.parse(createdAt)
  const before = Date.parse(previous?.createdAt ?? '')
  const isSameDay = new Date(timestamp).toDateString() === new Date(before).toDateString()
  return isSameDay && Math.abs(timestamp - before) < SILENCE_MS ? '' : recentTimeLabel(timestamp, now)
}

export function buildThreadRows(messages: readonly ThreadMessage[], userId: string, now = Date.now()): ThreadRow[] {
  return messages.map((message, place) => {
    const previous = messages[place - 1]
    const timeLabel = timeLabelOf(message, previous, now)
    return {
      message,
      timeLabel,
      ...linksOf(message),
      isMine: userId !== '' && message.senderId === userId,
      isGoingOn: !timeLabel && previous?.senderId === message.senderId,
    }
  })
}

/** Words that are on their way, as the message that they will be. */
const toThreadMessage = (
  { clientMessageId, text, saidAt, sequence }: PendingThreadMessage,
  senderId: string,
): ThreadMessage => ({
  messageId: clientMessageId,
  conversationId: '',
  sequence,
  senderId,
  createdAt: saidAt,
  kind: 'text',
  text,
  mediaId: null,
  resourceRef: null,
  inviteCapabilityId: null,
})

/** What is on its way stands below all others. What was refused stays where it was said, and the talk goes on below it. */
export function withPending(
  messages: readonly ThreadMessage[],
  pending: readonly PendingThreadMessage[],
  senderId: string,
): ThreadMessage[] {
  const all = [...messages]
  for (const one of pending) {
    const next = one.phase === 'refused' ? all.findIndex(({ sequence }) => sequence > one.sequence) : -1
    all.splice(next < 0 ? all.length : next, 0, toThreadMessage(one, senderId))
  }
  return all
}
