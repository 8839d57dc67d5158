import type { CreateChatConversation } from '@/features/create/chat/conversation/conversation-types'
import { pause } from '@/lib/pause'

const MOST_TURNS = 3
const LONGEST_TURN_MS = 8000
const LOOK_EVERY_MS = 30

/** How many turns an address asks for. */
export function countPreviewTurns(wish: string | undefined): number {
  const turns = Math.trunc(Number(wish))
  return Math.min(MOST_TURNS, Math.max(1, turns || 1))
}

type Talk = Pick<CreateChatConversation, 'send' | 'isAIThinking'>

/** Says something that many times, each time after the answer. It ends with the conversation. */
export async function takePreviewTurns({ send, isAIThinking }: Talk, turns: number): Promise<void> {
  for (let turn = 1; turn <= turns; turn += 1) {
    await send(`预览第 ${turn} 轮`)
    const latest = Date.now() + LONGEST_TURN_MS
    while (isAIThinking.value) {
      if (Date.now() > latest) throw new Error('create_chat_preview_turn_timeout')
      await pause(LOOK_EVERY_MS)
    }
  }
}
