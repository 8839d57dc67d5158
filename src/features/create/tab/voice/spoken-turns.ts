import { computed, shallowReactive, shallowRef } from 'vue'
import { mergePendingVoiceTurns, type PendingVoiceTurn } from '../../chat/messages/pending-voice-turns'
import type { RowSource } from '../conversation/displayed-rows'
import { createSpokenReplies } from './spoken-rows'

export type SpokenTurns = ReturnType<typeof createSpokenTurns>

/** What was told by voice and isn't in the chat's history yet, as the list shows it. */
export function createSpokenTurns() {
  const turns = shallowRef<readonly PendingVoiceTurn[]>([])
  const expandedTranscripts = shallowReactive(new Set<string>())
  const addReplies = createSpokenReplies()

  const addRows: RowSource = (rows) =>
    addReplies(turns.value.length > 0 ? mergePendingVoiceTurns(rows, turns.value) : rows)

  return {
    turns: computed(() => turns.value),
    expandedTranscripts,
    addRows,
    show: (next: readonly PendingVoiceTurn[]): void => void (turns.value = next),
    /** Puts a turn in the place of the one with its name. What is known besides, it keeps. */
    place(turn: PendingVoiceTurn): void {
      const isSame = ({ clientRequestId }: PendingVoiceTurn): boolean => clientRequestId === turn.clientRequestId
      const others = turns.value.filter((one) => !isSame(one))
      turns.value = [...others, { ...turns.value.find(isSame), ...turn }]
    },
    forget(): void {
      turns.value = []
      expandedTranscripts.clear()
    },
    toggleTranscript(voiceMessageId: string): void {
      if (!expandedTranscripts.delete(voiceMessageId)) expandedTranscripts.add(voiceMessageId)
    },
  }
}
