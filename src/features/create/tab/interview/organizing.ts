/*
 * Polls the conversation and the handoff while the curator arranges the story, and tells whether
 * they are still silent. A watcher starts each stage with a read and a timer; when the timer runs
 * out, `isLong` moves the work from the quick poll to the slow one.
 */
import { computed, shallowRef, watch } from 'vue'
import type { M2HandoffRoom } from '../../chat/interview/use-m2-handoff'
import type { ConversationRoom } from '../conversation/conversation-room'
import { usePolling } from '../story/use-polling'

const PAUSE_MS = 2000
const SLOW_PAUSE_MS = 10_000
/**
 * Two minutes of one stage without progress count as long.
 */
const PATIENCE_MS = 120_000

/** Follows the curator, who arranges what was told: first until they speak, then until they are done. */
export function followOrganizing({ conversation }: ConversationRoom, handoff: M2HandoffRoom) {
  const isLong = shallowRef(false)
  const status = computed(() => handoff.state.value?.status)
  const isOrganizing = computed(() => status.value === 'organizing')
  const hasCuratorReplied = computed(() =>
    conversation.messages.value.some(
      ({ role, source, content }) => role === 'assistant' && source?.presetId === 'story-curator' && content.trim(),
    ),
  )
  const isSilent = computed(() => isOrganizing.value && !hasCuratorReplied.value)
  /** They were done between two reads, and their words are still to be fetched. */
  const isUnheard = computed(() => status.value === 'completed' && !hasCuratorReplied.value)
  const isTalking = (): boolean => conversation.isAIThinking.value || conversation.isBackendTurnPending.value

  // The conversation is left alone while a reply is under way; the handoff is read in either case.
  async function read(): Promise<void> {
    if (!hasCuratorReplied.value && !isTalking()) await conversation.refreshLatest()
    await handoff.refresh(false)
  }

  // The two polls exclude each other through `isLong`. A completed handoff whose words are missing
  // is followed only by the quick one, so for at most `PATIENCE_MS`.
  usePolling({ pauseMs: PAUSE_MS, isNeeded: () => (isOrganizing.value || isUnheard.value) && !isLong.value, read })
  usePolling({ pauseMs: SLOW_PAUSE_MS, isNeeded: () => isOrganizing.value && isLong.value, read })

  // A new project or the curator's first words change the string and start the patience anew;
  // going from organizing to completed alone doesn't.
  watch(
    () =>
      (isOrganizing.value || isUnheard.value) &&
      JSON.stringify([handoff.state.value?.projectId, hasCuratorReplied.value]),
    (step, _before, onCleanup) => {
      isLong.value = false
      if (!step) return
      void read()
      const timer = setTimeout(() => (isLong.value = true), PATIENCE_MS)
      onCleanup(() => clearTimeout(timer))
    },
  )

  return {
    /** Nobody has heard anything of the curator yet. */
    isSilent,
    isSilentForLong: computed(() => isSilent.value && isLong.value),
  }
}
