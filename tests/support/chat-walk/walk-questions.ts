import type { DeliveryFactOutcome, DeliveryRead } from '@/features/create/chat/api/creation-chat-api'
import type {
  CreationDeliveryItem,
  CreationDeliveryState,
  DeliveryReceipt,
  ReplyBinding,
} from '@/features/create/chat/creation-delivery-decode'
import { encodeUtf8 } from '@/lib/encoding'
import { sha256Hex } from '@/lib/sha256'

/** What the server asks about a story, until somebody has answered it. */
export interface Question {
  deliveryId: string
  chatId: string
  /** The reply that puts it. */
  reply: ReplyBinding
  isOpen: boolean
  /** When the server was told that it was seen. */
  renderedAt?: string
}

/** The questions that a server puts into its chats, at most one at a time in each. */
export function createWalkQuestions() {
  const all: Question[] = []

  const find = (deliveryId = ''): Question | undefined => all.find((one) => one.deliveryId === deliveryId)
  const openIn = (chatId: string): Question | undefined => all.find((one) => one.isOpen && one.chatId === chatId)

  /** A record of its own for each reading, as the network brings it. */
  const itemOf = ({ deliveryId, reply, isOpen, renderedAt }: Question): CreationDeliveryItem => ({
    delivery: {
      deliveryId,
      questionText: '对吗？',
      question: { kind: 'confirm_asset' },
      ...(renderedAt && { renderedAt, renderedReply: { ...reply, text: '' } }),
    },
    sourceStatus: 'current',
    questionActive: isOpen,
    replyBinding: reply,
  })

  function stateOf(chatId: string): CreationDeliveryState {
    const own = all.filter((one) => one.chatId === chatId)
    if (own.length === 0) return { status: 'absent' }
    return { status: 'found', items: own.map(itemOf), currentDeliveryId: openIn(chatId)?.deliveryId ?? null }
  }

  function noteSeen(question: Question): DeliveryFactOutcome {
    const replayed = question.renderedAt !== undefined
    question.renderedAt ??= new Date(Date.now()).toISOString()
    return { status: 'accepted', delivery: itemOf(question).delivery, replayed }
  }

  return {
    openIn,
    stateOf,
    ask(chatId: string, seq: number, text: string): void {
      const reply = { kind: 'message', seq, textHash: sha256Hex(encodeUtf8(text)) } as const
      all.push({ deliveryId: `question-${all.length + 1}`, chatId, reply, isOpen: true })
    },
    settle(answered?: DeliveryReceipt): void {
      const question = find(answered?.deliveryId)
      if (question) question.isOpen = false
    },
    /** Answers what a page asks about one question, or tells of it. */
    answer(method: string, deliveryId: string): DeliveryRead | DeliveryFactOutcome {
      const question = find(deliveryId)
      if (!question) return { status: 'absent' }
      return method === 'POST' ? noteSeen(question) : { status: 'found', ...itemOf(question) }
    },
  }
}
