import * as v from 'valibot'
import { decodeOrNull, filled, instant } from '@/lib/decode'

const welcomeSchema = v.object({
  id: filled,
  kind: v.literal('welcome'),
  role: v.literal('assistant'),
  text: filled,
  createdAt: instant,
  /** The chat that it opens. */
  sessionId: v.string(),
})

/** What the interviewer says before anybody has written. */
export type WelcomeMessage = v.InferOutput<typeof welcomeSchema>

export function decodeWelcomeMessage(value: unknown, chatId: string): WelcomeMessage | null {
  const message = decodeOrNull(welcomeSchema, value)
  return message?.sessionId === chatId ? message : null
}
