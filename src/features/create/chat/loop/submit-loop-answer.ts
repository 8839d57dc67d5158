/*
 * Sends an answer to a loop's question, and helps to decide when an answer from the chat may go.
 * An answer needs a source: a skip, a pick, or words with credentials. For words written into the
 * chat, the loop is read first, and loopWaitDecision weighs that read against the question they
 * were meant for. Refusals and failed reads come back as values, so callers branch on a status.
 */
import { failureFacts } from '@/api/api-client-error'
import { isObjectRecord } from '@/lib/object-record'
import type { CreationChatApi, LoopCommandOutcome } from '../api/creation-chat-api'
import type { WriteLease } from '../conversation/conversation-types'
import { decodeCreationLoop, type CreationLoop } from './creation-loop'

/** Proves that somebody has said something in a chat. */
export interface AnswerCredentials {
  sessionId: string
  userMessageEventId: string
  quoteHash: string
}

export interface ChatAnswer {
  text: string
  /** Null says that there are none. */
  credentials?: AnswerCredentials | null
  selected?: string[]
  inputTicket?: object
  /**
   * Asked right before sending; without a lease the answer goes out unchecked.
   */
  writeLease?: Pick<WriteLease, 'isCurrent'>
}

type AnswerSource =
  | { via: 'skip'; questionId: string }
  | { via: 'pick'; questionId: string; optionLabel: string }
  | ({ via: 'chat' } & AnswerCredentials)

/**
 * If several kinds of answer are given, a skip wins over an option, and an option over the chat.
 */
export interface LoopAnswer {
  /**
   * A given id is sent unchanged, so a repeat can carry the same one; otherwise the context makes
   * a new one.
   */
  clientRequestId?: string
  loop: Pick<CreationLoop, 'id' | 'stateVersion'>
  questionId: string
  skip?: true
  optionLabel?: string
  chatAnswer?: ChatAnswer
}

interface AnswerContext {
  nextRequestId(): string
  answerCredentials?: AnswerCredentials
  delivery: Pick<CreationChatApi, 'runLoopCommand'>
}

const refuse = (message: string): LoopCommandOutcome => ({ status: 'rejected', message })

export async function submitLoopAnswer(context: AnswerContext, answer: LoopAnswer): Promise<LoopCommandOutcome> {
  const { loop, questionId, chatAnswer } = answer
  const clientRequestId = answer.clientRequestId ?? context.nextRequestId()
  const source = sourceOf(answer, context.answerCredentials)
  if (!source) return refuse('缺少可核验的回答来源')
  // The words, lease and ticket of a chat answer count only when the chat is the source. Beside a
  // pick or a skip they are left out.
  const spoken = source.via === 'chat' ? chatAnswer : undefined
  // Nothing is awaited between this check and the command, so the lease can't lapse in between.
  if (spoken?.writeLease && !spoken.writeLease.isCurrent()) return refuse('这次操作已失效，可在当前对话继续')
  return context.delivery.runLoopCommand({
    loopId: loop.id,
    command: 'submit_answer',
    clientRequestId,
    stateVersion: loop.stateVersion,
    questionId,
    selected: source.via === 'pick' ? [source.optionLabel] : (chatAnswer?.selected ?? []),
    ...(spoken && { custom: spoken.text }),
    source,
    ...(spoken?.inputTicket && { inputTicket: spoken.inputTicket }),
  })
}

function sourceOf(
  { questionId, skip, optionLabel, chatAnswer }: LoopAnswer,
  usual: AnswerCredentials | undefined,
): AnswerSource | null {
  if (skip) return { via: 'skip', questionId }
  // An empty label is no pick; the answer is then judged by its chat part.
  if (optionLabel) return { via: 'pick', questionId, optionLabel }
  // Only undefined falls back on the usual credentials. Null stays null and leads to a refusal, so
  // `??` would be wrong here.
  const credentials = chatAnswer && (chatAnswer.credentials === undefined ? usual : chatAnswer.credentials)
  return credentials ? { via: 'chat', ...credentials } : null
}

/**
 * Each value starts one of the two hashes and multiplies the other.
 */
const START = [0x811c9dc5, 0x01000193] as const
/**
 * Math.imul gives signed numbers; the shift makes them unsigned, so -1 becomes 'ffffffff' and not
 * '-1'. The padding keeps every hash at eight digits.
 */
const hex = (hash: number): string => (hash >>> 0).toString(16).padStart(8, '0')

/** Ties an answer to the words that were sent. Blanks and line breaks don't matter. */
export function hashNormalizedText(text: string): string {
  const plain = text.replace(/\s+/g, ' ').trim()
  let [first, second]: [number, number] = [...START]
  for (let index = 0; index < plain.length; index += 1) {
    const unit = plain.charCodeAt(index)
    // Math.imul keeps the low 32 bits exactly, where a plain product could grow too large to be
    // exact.
    first = Math.imul(first ^ unit, START[1])
    // The index is mixed in, so the second hash also depends on where a unit stands.
    second = Math.imul(second ^ (unit + index), START[0])
  }
  return `q${hex(first)}${hex(second)}`
}

/**
 * 'absent' and 'unknown' must stay apart: the first settles a waiting answer, the second keeps it
 * waiting.
 */
export type LoopRead =
  | { status: 'found'; loop: CreationLoop }
  | { status: 'absent' }
  | { status: 'unknown'; reason: string }

/** Never fails. */
export async function readLoopById(api: Pick<CreationChatApi, 'fetchLoopById'>, loopId: string): Promise<LoopRead> {
  return readLoop(() => api.fetchLoopById(loopId))
}

export async function readLoop(fetch: () => Promise<unknown>): Promise<LoopRead> {
  try {
    // Awaited inside the try, so that a rejected fetch becomes 'unknown' too.
    const reply = await fetch()
    // A reply that is no object, or whose loop can't be decoded, counts as 'absent' and not as a
    // failure.
    const loop = decodeCreationLoop(isObjectRecord(reply) ? reply.loop : undefined)
    return loop ? { status: 'found', loop } : { status: 'absent' }
  } catch (error) {
    return { status: 'unknown', reason: reasonOf(error) }
  }
}

function reasonOf(error: unknown): string {
  const { serverCode, code } = failureFacts(error)
  const message = error instanceof Error ? error.message : String(error)
  // The codes go before the message; the last value keeps the reason from being empty.
  return serverCode || code || message || 'read_failed'
}

interface WaitingAnswer {
  credentials: AnswerCredentials | null
  read: LoopRead | null
  questionId: string
}

/** What to do with an answer that was written into the chat. "settle": the loop has gone on without it. */
export function loopWaitDecision({ credentials, read, questionId }: WaitingAnswer): 'wait' | 'settle' | 'submit' {
  // Without credentials or a sure read nothing is decided yet, so the answer is neither sent nor
  // dropped.
  if (!credentials || !read || read.status === 'unknown') return 'wait'
  if (read.status === 'absent') return 'settle'
  const { phase, pendingQuestion } = read.loop
  return phase === 'awaiting_answer' && pendingQuestion?.id === questionId ? 'submit' : 'settle'
}
