/*
 * Implements the creation chat API in memory, without sending a request. One counter, private to
 * each delivery, picks the scripted line for a turn and is the starting point of its sequence
 * numbers. startStream reads that counter and openStream then raises it, so they have to be called
 * in that order for `afterSeq` to match the stream. A reply comes through a timer, while the other
 * calls settle at once with fixed values or reject.
 */
import type { CreationChatApi } from '@/features/create/chat/api/creation-chat-api'
import { withQuery } from '@/lib/query'

/** What the interviewer of the preview says, in this order and in answer to anything. */
export const CHAT_PREVIEW_LINES = [
  '我是Yarvi。你可以直接输入，或者按住说话。我会一边采访，一边帮你整理成故事。',
  '那天电话响起前，你在做什么？',
  '这里出现了一个关键角色：外婆。她的视角会让故事更完整。',
] as const

const LETTER_MS = 30

const now = (): string => new Date().toISOString()
/**
 * Makes the error only when the returned function is called, so building the delivery leaves no
 * rejected promise behind.
 */
const refuse = (message: string) => (): Promise<never> => Promise.reject(new Error(message))

/** Takes the place of the server: each message is answered by the next line, letter by letter. */
export function createFixtureChatDelivery(): CreationChatApi {
  // Counts streams that were opened, not replies that were completed: a stream closed halfway has
  // still used up its line.
  let turns = 0
  const chat = { chatId: 'fixture-chat', conversationId: 'fixture-conversation' }

  return {
    ensureChat: async () => ({ ...chat, lastSeq: 0, createdAt: now() }),
    fetchChat: async () => ({ ...chat, lastSeq: turns, createdAt: now() }),
    fetchMessages: async () => ({
      items: CHAT_PREVIEW_LINES.map((text, index) => ({
        seq: index + 1,
        role: index === 1 ? 'user' : 'assistant',
        text,
        createdAt: now(),
      })),
      lastSeq: CHAT_PREVIEW_LINES.length,
      hasMore: false,
      nextAfterSeq: CHAT_PREVIEW_LINES.length,
    }),

    async startStream({ chatId, clientRequestId, autoRead }) {
      const path = `/api/v1/creation/chats/${encodeURIComponent(chatId)}/messages/stream`
      const streamPath = withQuery(path, { afterSeq: turns, clientRequestId, autoRead: autoRead ? '1' : '0' })
      return { afterSeq: turns, streamPath }
    },
    openStream(_request, { onChunk, onDone }) {
      // The remainder starts the lines over: turn counts 0, 1 and 2 take them in order, and 3
      // takes the first again.
      const reply = CHAT_PREVIEW_LINES[turns % CHAT_PREVIEW_LINES.length] ?? ''
      const before = turns
      turns += 1
      const materialCount = { total: turns, nonCorrection: turns, scenes: 0 }
      let told = 0
      const timer = setInterval(() => {
        // Raised before use, so the first letter of the first turn has seq 1 and comes from
        // `charAt(0)`.
        told += 1
        onChunk({ seq: before + told, text: reply.charAt(told - 1) })
        if (told < reply.length) return
        // Stops the timer before reporting the end, so `onDone` runs once even if it throws.
        clearInterval(timer)
        onDone({ reply, lastSeq: before + told, mode: 'interview', materialCount })
      }, LETTER_MS)
      // Closing early drops the remaining letters, and `onDone` is then not called.
      return { close: () => clearInterval(timer), suspendReconnect: () => undefined }
    },

    fetchStoryMeta: async () => ({ activeStoryId: null, stories: [], storyCards: [] }),
    assessMaterial: async () => ({
      status: 'ineligible',
      reason: 'fixture',
      cardEligibility: { eligible: false, rejectedByRichness: false },
    }),
    confirmStoryCard: refuse('fixture confirm must not run'),
    generateStory: async () => ({ taskId: 'fixture-task', status: 'started' }),
    fetchGenerateTask: async () => ({
      status: 'done',
      result: { ok: true, draftId: 'fixture-draft', wordCount: 100 },
    }),
    finishStoryGeneration: async () => ({ status: 'ready', novelId: 'fixture-novel', alreadyImported: true }),
    closeStory: async () => ({ storyId: 'fixture-story', status: 'closed' }),

    fetchLoop: async () => ({ loop: null }),
    fetchLoopById: refuse('fixture loop must not be read by id'),
    createLoop: refuse('fixture loop must not be created'),
    runLoopCommand: refuse('fixture loop command must not run'),

    fetchCreationProject: async () => null,
    runCreationCommand: refuse('fixture creation command must not run'),
    markCreationDeliveryFact: refuse('fixture delivery must not be marked'),
  }
}
