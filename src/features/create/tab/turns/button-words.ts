import { watch } from 'vue'
import type { SendOptions } from '../../chat/conversation/conversation-types'
import type { ConversationRoom } from '../conversation/conversation-room'
import { BEGUN, refused, tellRefusal, type StepResult } from '../story/step-result'
import type { Visit } from '../visit/visit'
import { NOT_NOW, type TextTurns } from './text-turns'

const NOT_SENT = '还没连上，请稍后再试一次'

export type ButtonWords = ReturnType<typeof createButtonWords>

/** Buttons that say something in the name of the teller. */
export function createButtonWords(visit: Visit, { conversation }: ConversationRoom, turns: TextTurns) {
  /** Takes the step once the teller's own last words have been answered. It is dropped if they go on talking then. */
  async function afterReply(step: () => Promise<StepResult>): Promise<StepResult> {
    if (!turns.isAwaitingReply()) return step()
    const isSameVisit = visit.captureVisit()
    const token = conversation.currentInputToken()
    const stop = watch(turns.isAwaitingReply, () => {
      stop()
      if (isSameVisit() && conversation.currentInputToken() === token) void step().then(tellRefusal)
    })
    return BEGUN
  }

  return {
    afterReply,
    say: (text: string, added?: SendOptions): Promise<StepResult> =>
      afterReply(async () => {
        if (turns.sendLocked.value) return refused(NOT_NOW)
        const { value: before } = conversation.sendRevision
        const isSent = await turns.send(text, undefined, added)
        // What was written down stands in the chat, with a way to send it.
        return isSent || conversation.sendRevision.value !== before ? BEGUN : refused(NOT_SENT)
      }),
  }
}
