/*
 * Polls for a change of preset while the open chat has a spoken turn that the agent is still
 * processing. A change in the watched state starts the loop, and each read plans the next one
 * until the preset has changed or nothing is awaited. The flag and the timer together keep it to
 * one loop at a time.
 */
import { watch } from 'vue'
import { waitingPauseMs } from '@/lib/waiting-pause'
import { monotonicNowMs } from '@/platform/clock'
import type { ConversationRoom } from '../conversation/conversation-room'
import type { Visit } from '../visit/visit'
import type { SpokenTurns } from './spoken-turns'

const LEAST_PAUSE_MS = 3000
/** An interviewer of these presets has taken the talk over for good. */
const LATER_PRESETS = ['story-curator', 'novel-architect']

interface PresetReadOptions {
  visit: Visit
  room: ConversationRoom
  spoken: SpokenTurns
}

/** While a spoken message is worked on, somebody else than the interviewer may take over. A receipt wouldn't tell. */
export function watchSpokenPreset({ visit, room, spoken }: PresetReadOptions) {
  const { activePreset, currentChatId, principalUserId, refreshPendingVoicePreset } = room.conversation
  let timer: ReturnType<typeof setTimeout> | undefined
  let isReading = false
  let sinceMs = 0

  const isAwaited = (): boolean =>
    visit.activity.active &&
    !LATER_PRESETS.includes(activePreset.value) &&
    spoken.turns.value.some(({ chatId, bubble }) => chatId === currentChatId.value && bubble.agentProcessing)

  async function read(): Promise<void> {
    timer = undefined
    isReading = true
    const hasChanged = await refreshPendingVoicePreset().catch(() => false)
    isReading = false
    const pauseMs = waitingPauseMs(monotonicNowMs() - sinceMs, LEAST_PAUSE_MS)
    // Asked again here because stop can clear a timer but not a read under way. A failed read
    // counts as unchanged, so polling goes on.
    if (!hasChanged && isAwaited()) timer = setTimeout(() => void read(), pauseMs)
  }

  function stop(): void {
    clearTimeout(timer)
    timer = undefined
  }

  watch([() => visit.activity.active, principalUserId, currentChatId, activePreset, spoken.turns], () => {
    if (!isAwaited()) return stop()
    if (isReading || timer !== undefined) return
    // The wait is measured from the start of the loop, not from the last read.
    sinceMs = monotonicNowMs()
    void read()
  })
  return { stop }
}
