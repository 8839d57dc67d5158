import { computed, shallowReactive, shallowRef } from 'vue'
import { mergePendingVoiceTurns, type PendingVoiceTurn } from '../../chat/messages/pending-voice-turns'
import type { RowSource } from '../conversation/displayed-rows'
import { createSpokenReplies } from './spoken-rows'

export type SpokenTurns = ReturnType<typeof createSpokenTurns>

/** What was told by voice and isn't in the chat's history yet, as the list shows it. */
export function createSpokenTurns(openChatId: () => string | null = () => null) {
  const turns = shallowRef<readonly PendingVoiceTurn[]>([])
  /** Names the message that this page is sending just now. */
  const sentNow = shallowRef('')
  const expandedTranscripts = shallowReactive(new Set<string>())
  const addReplies = createSpokenReplies()

  const shown = computed(() =>
    turns.value
      .flatMap((turn) => (isOfEarlierChat(turn, openChatId()) ? besideEarlier(turn) : turn))
      .map((turn) => (turn.clientRequestId === sentNow.value ? withoutQuestion(turn) : turn)),
  )
  const addRows: RowSource = (rows) =>
    addReplies(shown.value.length > 0 ? mergePendingVoiceTurns(rows, shown.value) : rows)

  return {
    turns: computed(() => turns.value),
    expandedTranscripts,
    addRows,
    show: (next: readonly PendingVoiceTurn[]): void => void (turns.value = next),
    /** Shows it as being sent until it has left, or hasn't. */
    async followSending<Result>(clientRequestId: string, sending: Promise<Result>): Promise<Result> {
      sentNow.value = clientRequestId
      try {
        return await sending
      } finally {
        if (sentNow.value === clientRequestId) sentNow.value = ''
      }
    },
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

const isOfEarlierChat = ({ chatId }: PendingVoiceTurn, openId: string | null): boolean =>
  openId !== null && chatId !== undefined && chatId !== openId

/** What an earlier chat has heard is told by the history above. The rest finds its place by its time. */
const besideEarlier = (turn: PendingVoiceTurn): PendingVoiceTurn[] =>
  turn.userMessageEventId ? [] : [{ ...turn, historyAfterSeq: undefined }]

/** Nobody has to ask what became of a message before its sending has ended. */
const withoutQuestion = (turn: PendingVoiceTurn): PendingVoiceTurn => ({
  ...turn,
  bubble: { ...turn.bubble, recoveryPending: false },
})
