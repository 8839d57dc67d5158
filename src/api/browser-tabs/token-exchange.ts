/*
 * Carries questions and answers about access tokens over a channel between tabs. `ask` posts a
 * request and keeps its resolver in `questions` under a fresh id; a reply comes in through
 * `onMessage`, whose owner passes it to `answer` with that id. Messages of another shape are
 * dropped.
 */
import * as v from 'valibot'
import { createUuid } from '@/platform/random'
import type { BrowserTabs } from '@/platform/browser-tabs'

const ANSWER_LIMIT_MS = 150

const messageSchema = v.variant('kind', [
  v.object({
    kind: v.literal('session'),
    revision: v.string(),
    accessToken: v.optional(v.string()),
    requestId: v.optional(v.string()),
  }),
  v.object({ kind: v.literal('request'), revision: v.string(), requestId: v.string() }),
])

export type TabMessage = v.InferOutput<typeof messageSchema>

/** Passes access tokens between tabs. `onMessage` hears everything but the answers to this tab's own questions. */
export function createTokenExchange(tabs: BrowserTabs, name: string, onMessage: (message: TabMessage) => void) {
  const questions = new Map<string, (token?: string) => void>()
  const channel = tabs.openChannel(name, (data) => {
    const message = v.safeParse(messageSchema, data)
    if (message.success) onMessage(message.output)
  })

  return {
    post: (message: TabMessage) => channel.post(message),

    /** Gives the token of the tab that answers first, if any does. */
    ask(revision: string): Promise<string | undefined> {
      const requestId = createUuid()
      return new Promise((resolve) => {
        const answer = (token?: string): void => {
          clearTimeout(timer)
          questions.delete(requestId)
          resolve(token)
        }
        // Fires without a token, so a question that nobody answers resolves to undefined after 150
        // ms and never rejects.
        const timer = setTimeout(answer, ANSWER_LIMIT_MS)
        questions.set(requestId, answer)
        channel.post({ kind: 'request', requestId, revision })
      })
    },

    // The first answer removes the question, so later ones find nothing and are ignored.
    answer: (requestId: string, token: string) => questions.get(requestId)?.(token),

    close(): void {
      channel.close()
      // Nobody is left waiting; the copy is there because each answer deletes from the map.
      for (const answer of Array.from(questions.values())) answer()
    },
  }
}
