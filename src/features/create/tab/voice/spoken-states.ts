/*
 * Keeps asking the server for the state of messages whose waveform or archive is still pending. A
 * change of rows or turns sets one timer; when it fires, a pass reads a few due messages one after
 * another, writes what it learns into the outbox and the shown rows, and then sets the next timer.
 * Each pass belongs to the visit in which its timer was set and stops when that visit is over.
 */
import { watch } from 'vue'
import { waitingPauseMs } from '@/lib/waiting-pause'
import { monotonicNowMs } from '@/platform/clock'
import type { ChatDisplayMessage } from '../../chat/messages/display-message'
import { mergeVoiceBubble, voiceBubbleFromPendingVoice, type VoiceBubble } from '../../chat/messages/voice-bubble'
import { currentAttemptId } from '../../chat/voice/delivery/voice-delivery-state'
import { createVoiceMessageApi } from '../../chat/voice/delivery/voice-message-api'
import type { VoiceMessageStatus } from '../../chat/voice/delivery/voice-message-records'
import { latestVoiceDelivery, updateVoiceOutboxRecord } from '../../chat/voice/outbox/voice-outbox-records'
import type { ConversationRoom } from '../conversation/conversation-room'
import type { Visit } from '../visit/visit'
import type { SpokenTurns } from './spoken-turns'

interface StateReadOptions {
  visit: Visit
  room: ConversationRoom
  spoken: SpokenTurns
  /** The outbox may know more, also from another window. */
  onChange(): void
}

const EVERY_MS = 2000
const READS_PER_PASS = 5

/** The sound of a message that wasn't sent stays here. */
const isUnfinished = ({ state, waveformState, archiveState }: VoiceBubble): boolean =>
  state !== 'failed' && (waveformState === 'pending' || archiveState === 'pending')

/**
 * The sound of a message arrives after its words. Asks for it until it is there, a few messages at a time, and less often the longer
 * it has been waited for: some never arrive.
 */
export function watchSpokenStates({ visit, room, spoken, onChange }: StateReadOptions) {
  const { messages, currentChatId, principalUserId } = room.conversation
  let timer: ReturnType<typeof setTimeout> | undefined
  let isReading = false
  /** When each message was first asked for, and last. */
  const asked = new Map<string, { firstMs: number; lastMs: number }>()

  function listUnfinished(): string[] {
    const bubbles = [...messages.value.map(({ voice }) => voice), ...spoken.turns.value.map(({ bubble }) => bubble)]
    const ids = bubbles.flatMap((bubble) => (bubble && isUnfinished(bubble) ? bubble.voiceMessageId : []))
    // A message can be both in the history and among the pending turns, but is asked for once.
    return [...new Set(ids)]
  }

  // A message never asked for sorts to the front. Two such give NaN, which `sort` takes as equal,
  // so they keep their order.
  const lastAskedMs = (voiceMessageId: string): number => asked.get(voiceMessageId)?.lastMs ?? -Infinity

  // The pause follows from the time between the first and the last asking, not from now. Asked
  // first at 0 and last at 60000, a message hands 60000 to `waitingPauseMs` and is due once the
  // result has passed since the last asking.
  function isDue(voiceMessageId: string): boolean {
    const times = asked.get(voiceMessageId)
    return !times || monotonicNowMs() - times.lastMs >= waitingPauseMs(times.lastMs - times.firstMs, 0)
  }

  function sync(): void {
    // At most one timer or one pass exists at a time. Writing rows during a pass sets off the
    // watcher, which must not start a second one.
    if (timer !== undefined || isReading || !visit.activity.active || listUnfinished().length === 0) return
    const isSameVisit = visit.captureVisit()
    timer = setTimeout(() => {
      timer = undefined
      // A timer set in an earlier visit reads nothing; `sync` decides afresh for the present one.
      if (isSameVisit()) void readSome(isSameVisit)
      else sync()
    }, EVERY_MS)
  }

  async function readSome(isSameVisit: () => boolean): Promise<void> {
    isReading = true
    const due = listUnfinished().filter(isDue)
    due.sort((one, other) => lastAskedMs(one) - lastAskedMs(other))
    for (const voiceMessageId of due.slice(0, READS_PER_PASS)) {
      if (!isSameVisit()) break
      const lastMs = monotonicNowMs()
      // Noted before the request, so that one that fails counts too and lengthens the pause.
      asked.set(voiceMessageId, { firstMs: asked.get(voiceMessageId)?.firstMs ?? lastMs, lastMs })
      const turn = spoken.turns.value.find(({ bubble }) => bubble.voiceMessageId === voiceMessageId)
      // A pending turn may belong to an earlier chat and names its own; a row of the history
      // belongs to the open one. A failure is dropped here, so the pass goes on to the next
      // message.
      await readOne(turn?.chatId ?? currentChatId.value ?? '', voiceMessageId, isSameVisit).catch(() => undefined)
      if (isSameVisit()) onChange()
    }
    // Must be reset before `sync`, which would otherwise return at once and end the asking.
    isReading = false
    sync()
  }

  async function readOne(chatId: string, voiceMessageId: string, isSameVisit: () => boolean): Promise<void> {
    const status = await createVoiceMessageApi().fetchVoiceMessageState(chatId, voiceMessageId)
    if (!isSameVisit()) return
    noteInOutbox(principalUserId.value, status)
    const isMeant = ({ voice }: ChatDisplayMessage): boolean => voice?.voiceMessageId === voiceMessageId
    // Without a matching row the list stays untouched, as a new array would set off the watchers
    // for nothing.
    if (!messages.value.some(isMeant)) return
    messages.value = messages.value.map((row) =>
      row.voice && isMeant(row) ? { ...row, voice: mergeVoiceBubble(row.voice, status) } : row,
    )
  }

  function noteInOutbox(ownerId: string, status: VoiceMessageStatus): void {
    const entry = latestVoiceDelivery(ownerId, status.voiceMessageId)
    const attemptId = status.deliveryRequestId ?? status.clientRequestId
    // A status of another attempt than the entry's current one must not be written into it.
    if (!entry || currentAttemptId(entry) !== attemptId) return
    const { mediaId, archiveState, waveform, waveformState, transcript } = mergeVoiceBubble(
      voiceBubbleFromPendingVoice(entry),
      status,
    )
    // Only the sound and the transcript are taken over. The stage of the sending isn't decided
    // here.
    const known = { mediaId, archiveState, waveform, waveformState, transcript }
    updateVoiceOutboxRecord(ownerId, entry.clientRequestId, known)
  }

  watch([messages, spoken.turns], sync)

  return {
    // Only clears the timer. Since `timer` is undefined again, a later change can set a new one.
    stop(): void {
      clearTimeout(timer)
      timer = undefined
    },
  }
}
