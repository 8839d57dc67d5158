/*
 * Turns a typed text into a command for the interview's handoff, or into nothing, depending on the
 * handoff's status. Patterns and word lists are held against the text without its closing marks,
 * while the command carries the text as it was typed.
 */
import {
  FINISH_AND_WRITE_PATTERN,
  FINISH_INTERVIEW_INTENT_PATTERN,
  INTERVIEW_CONSENT_REPLY_PATTERN,
  INTERVIEW_DONE_PHRASE_PATTERN,
  INTERVIEW_FINISH_REPLY_PATTERN,
  STORY_TOLD_PATTERN,
  trimSentenceEnd,
  WRITE_FOR_ME_PATTERN,
  WRITE_NOVEL_REQUEST_PATTERN,
} from './finish-phrases'
import type { M2Command, M2Handoff } from './m2-handoff'

const FINISH_WORDS = ['先结束', '先结束采访', '只结束采访']
const CONTINUE_WORDS = ['先别整理', '取消整理', '我再讲一段', '继续讲述']
const START_WORDS = ['开始整理故事', '开始整理']

const ORGANISE_NOW = [INTERVIEW_CONSENT_REPLY_PATTERN, INTERVIEW_DONE_PHRASE_PATTERN, FINISH_AND_WRITE_PATTERN]
const ASKS_TO_FINISH = [
  INTERVIEW_FINISH_REPLY_PATTERN,
  WRITE_NOVEL_REQUEST_PATTERN,
  FINISH_INTERVIEW_INTENT_PATTERN,
  WRITE_FOR_ME_PATTERN,
  FINISH_AND_WRITE_PATTERN,
]

const matches = (patterns: readonly RegExp[], words: string): boolean => patterns.some((pattern) => pattern.test(words))

/**
 * What a typed text means for an interview that is coming to its end; nothing when it is a word to the interviewer. A yes
 * counts only right under the question that it answers.
 */
export function classifyInterviewFinishReply(
  text: string,
  handoff: Pick<M2Handoff, 'status' | 'questionId' | 'authorizationId'>,
  latestMessageId: string | undefined,
): M2Command | undefined {
  const words = trimSentenceEnd(text)
  const { status, questionId, authorizationId } = handoff
  // When the question is no longer the latest message, the text falls through to undefined, since
  // the statuses below don't fit either.
  if (status === 'awaiting_confirmation' && questionId && questionId === latestMessageId) {
    if (matches(ORGANISE_NOW, words)) return { action: 'finish_and_organize', questionId, text }
    if (FINISH_WORDS.includes(words)) return { action: 'finish', questionId, text }
    return CONTINUE_WORDS.includes(words) ? { action: 'continue', questionId, text } : undefined
  }
  // 开始整理 does nothing while the server is still preparing and starts the work at ready_to_start.
  // Words to go on cancel in both.
  if (status === 'preparing' || status === 'ready_to_start') {
    const authorization = authorizationId ? { authorizationId } : {}
    if (CONTINUE_WORDS.includes(words)) return { action: 'cancel', ...authorization, text }
    const isStart = status === 'ready_to_start' && START_WORDS.includes(words)
    return isStart ? { action: 'start', ...authorization, text } : undefined
  }
  return status === 'interview' && asksToFinish(words) ? { action: 'ask', text } : undefined
}

/**
 * A reply in several parts also asks to finish when each part does. 我想讲的故事就这些，结束采访 splits in two:
 * the first part fits STORY_TOLD_PATTERN, the second FINISH_INTERVIEW_INTENT_PATTERN. A single
 * part must match ASKS_TO_FINISH, which leaves STORY_TOLD_PATTERN out.
 */
function asksToFinish(words: string): boolean {
  if (matches(ASKS_TO_FINISH, words)) return true
  const parts = words
    .split(/[，,。；;\n]+/)
    .map((part) => part.trim())
    .filter(Boolean)
  const isAsking = (part: string): boolean => matches([FINISH_INTERVIEW_INTENT_PATTERN, STORY_TOLD_PATTERN], part)
  return parts.length > 1 && parts.every(isAsking)
}
