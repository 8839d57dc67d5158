import type { ThreadMessage } from '@/features/social/inbox/inbox-records'

/** What two people have said to each other. */
export interface Thread {
  conversationId: string
  participantIds: readonly [string, string]
  /** Their sequences are 1, 2, 3 … and nothing in them changes. */
  messages: ThreadMessage[]
  /** How far each of them has read. */
  readThrough: Map<string, number>
  /** What was sent, by sender and the phone's own id of the message. */
  sent: Map<string, ThreadMessage>
  /** Older threads don't say who the other one is, or say that nobody knows. */
  peer?: 'missing' | 'unknown'
}
