/** What becomes of one call. "definitive": the server has refused; otherwise nobody knows whether it arrived. */
export type DirectShareResult<Success> = ({ ok: true } & Success) | { ok: false; message: string; definitive: boolean }

export interface DirectShareOperations {
  /** Whether the account, the session and the service are still the same. */
  isCurrent(): boolean
  openConversation(userId: string): Promise<DirectShareResult<{ conversationId: string }>>
  createMessageId(conversationId: string): string
  send(message: DirectShareMessage): Promise<DirectShareResult<{ messageId: string }>>
}

export interface DirectShareMessage {
  conversationId: string
  /** The server takes a message with a known id for the same message. */
  clientMessageId: string
  text: string
}

export interface ShareRecipient {
  userId: string
  name: string
}

export interface DirectShareEntry extends ShareRecipient {
  conversationId: string
  clientMessageId: string
  /** "unclear": it may have arrived, but the server takes it no more, so it isn't tried again. */
  phase: 'ready' | 'sending' | 'sent' | 'rejected' | 'unknown' | 'unclear'
  /** Why it failed last. */
  message: string
}

export interface DirectShareBatch {
  readonly entries: readonly Readonly<DirectShareEntry>[]
  readonly storyShareActionId: string
  /**
   * Sends to everybody who still needs it. `report` hears of the first message that arrived. While it goes on, also for
   * a panel that was closed, another call only waits for it.
   */
  submit(report?: Report): Promise<void>
}

type Report = (actionId: string, messageId: string) => void

const UNKNOWN = '发送结果未确认，请重试原操作'

/** Nothing more can be done for this friend. */
export const isSettled = ({ phase }: Pick<DirectShareEntry, 'phase'>): boolean =>
  phase === 'sent' || phase === 'rejected' || phase === 'unclear'

/** One text for several friends. Nobody gets it twice, however often it is tried. */
export function createDirectShareBatch(
  recipients: readonly ShareRecipient[],
  text: string,
  storyShareActionId: string,
  operations: DirectShareOperations,
): DirectShareBatch {
  const names = new Map(recipients.map(({ userId, name }) => [userId, name]))
  const entries = Array.from(names, ([userId, name]): DirectShareEntry => ({
    userId,
    name,
    conversationId: '',
    clientMessageId: '',
    phase: 'ready',
    message: '',
  }))
  let running: Promise<void> | undefined
  let isReported = false

  /** Gives the id of the message that has arrived; nothing when it has not, or the batch may not go on. */
  async function deliver(entry: DirectShareEntry): Promise<string | undefined> {
    // What may have arrived once can't be called refused any more.
    const mayHaveArrived = entry.phase === 'unknown' && entry.clientMessageId !== ''
    const fail = (message: string, definitive: boolean): undefined => {
      const refusal = mayHaveArrived ? 'unclear' : 'rejected'
      entry.phase = definitive ? refusal : 'unknown'
      entry.message = message || (entry.phase === 'rejected' ? '' : UNKNOWN)
    }
    entry.phase = 'sending'
    entry.message = ''
    try {
      if (!entry.conversationId) {
        const opened = await operations.openConversation(entry.userId)
        if (!operations.isCurrent()) return undefined
        if (!opened.ok) return fail(opened.message, opened.definitive)
        entry.conversationId = opened.conversationId
        entry.clientMessageId = operations.createMessageId(opened.conversationId)
      }
      const { conversationId, clientMessageId } = entry
      const sent = await operations.send({ conversationId, clientMessageId, text })
      if (!operations.isCurrent()) return undefined
      if (!sent.ok) return fail(sent.message, sent.definitive)
      entry.phase = 'sent'
      return sent.messageId
    } catch {
      return operations.isCurrent() ? fail(UNKNOWN, false) : undefined
    }
  }

  async function deliverAll(report?: Report): Promise<void> {
    for (const entry of entries) {
      if (!operations.isCurrent()) return
      if (isSettled(entry)) continue
      const messageId = await deliver(entry)
      if (!messageId || !storyShareActionId || !report || isReported) continue
      isReported = true
      tell(report, storyShareActionId, messageId)
    }
  }

  return {
    entries,
    storyShareActionId,
    submit(report) {
      running ??= deliverAll(report).finally(() => (running = undefined))
      return running
    },
  }
}

function tell(report: Report, actionId: string, messageId: string): void {
  try {
    report(actionId, messageId)
  } catch {
    // Counting a share must not keep the others from their message.
  }
}
