import * as v from 'valibot'
import { nonEmpty } from '@/lib/decode'
import { storage } from '@/platform/storage'
import { createNamespacedStore } from '../record-store/namespaced-store'

const loopAnswerSchema = v.object({
  loopId: nonEmpty,
  questionId: nonEmpty,
  clientRequestId: nonEmpty,
  answerText: v.string(),
  /** The turn that says it. */
  chatClientRequestId: v.optional(v.string()),
  sessionId: v.optional(v.string()),
  /** Set once the server has stored the message. */
  identity: v.optional(v.looseObject({ userMessageEventId: nonEmpty, messageSeq: v.optional(v.number()) })),
  inputTicket: v.optional(v.looseObject({ attemptId: v.optional(v.string()) })),
})

/** A turn that answers a question of the creation loop, until the loop has taken it. */
export type PendingLoopAnswer = v.InferOutput<typeof loopAnswerSchema>

const isLoopAnswer = (value: unknown): value is PendingLoopAnswer => v.is(loopAnswerSchema, value)

const store = createNamespacedStore<PendingLoopAnswer>({
  namespace: 'lumo.createChat.loopAnswers.v2',
  identity: ({ clientRequestId }) => clientRequestId,
  valid: isLoopAnswer,
  legacy(owner) {
    const stored = storage.get(`lumo.createChat.pendingLoopAnswer.v1:${owner}`) ?? ''
    if (stored === '') return []
    if (!isLoopAnswer(stored)) throw new Error('chat_legacy_loop_answer_unreadable')
    return [stored]
  },
})

export const listPendingLoopAnswers = (owner: string): PendingLoopAnswer[] => store.read(owner).records

/** Without an id, the last answer of the list. */
export function findPendingLoopAnswer(owner: string, chatClientRequestId?: string): PendingLoopAnswer | null {
  const answers = listPendingLoopAnswers(owner)
  if (!chatClientRequestId) return answers.at(-1) ?? null
  return answers.find((answer) => answer.chatClientRequestId === chatClientRequestId) ?? null
}

const FIXED = ['chatClientRequestId', 'loopId', 'questionId', 'answerText'] as const

/** An answer keeps its words and its question. False: refused, nothing has changed. */
export function savePendingLoopAnswer(owner: string, answer: PendingLoopAnswer): boolean {
  const known = store.get(owner, answer.clientRequestId)
  if (known && FIXED.some((name) => known[name] !== answer[name])) return false
  return store.put(owner, answer)
}

export const removePendingLoopAnswer = (owner: string, clientRequestId: string): void =>
  store.remove(owner, clientRequestId)
