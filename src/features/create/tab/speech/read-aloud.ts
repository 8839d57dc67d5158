import { computed, nextTick, shallowRef } from 'vue'
import { showScopedToast } from '@/components/toast/scoped-toast'
import { useCalmValue } from '@/components/use-calm-value'
import { showToast } from '@/platform/messages'
import { useVoice } from '@/platform/use-voice'
import type { AutoReadRequest, ConversationAutoRead } from '../../chat/conversation/conversation-types'
import { isNotDirectionClarification } from '../../chat/creation-delivery-decode'
import type { ReadAloudTarget } from '../../chat/messages/display-message'
import { readAloudTargetDeliveries } from '../../chat/messages/read-aloud-ref'
import { createAutoReadController, type AutoReadController } from '../../chat/speech/auto-read-controller'
import { createAutoReadPreferenceStore } from '../../chat/speech/auto-read-preference'
import { fetchReadAloudAudio, fetchTtsAudioAccess, fetchTtsCapability } from '../../chat/speech/read-aloud-api'
import { createReadAloudPlayer } from '../../chat/speech/read-aloud-player'
import { openReadAloudStream } from '../../chat/speech/read-aloud-stream'
import type { ConversationRoom } from '../conversation/conversation-room'
import type { Visit } from '../visit/visit'

export interface ReadAloudNeeds {
  /** It is built later, and asks this room what to read. */
  room(): ConversationRoom
  /** Throws when there is none. */
  openChatId(): string
  interruptReplay(): void
  /** Somebody is listening to what they told. */
  isReplaying(): boolean
  isRecording?(): boolean
  /** Somebody has heard a question to its end. */
  deliveryHeard?(deliveryId: string): void
}

const SILENT: AutoReadRequest = { autoRead: false, generation: 0 }

/** Reads the interviewer's words aloud: by itself after a turn, or when somebody taps the speaker beside a message. */
export function createReadAloud(visit: Visit, needs: ReadAloudNeeds) {
  const controller = shallowRef<AutoReadController>()
  const phase = computed(() => controller.value?.phase.value ?? 'idle')
  let ownerId = ''

  useVoice(
    () => phase.value !== 'idle',
    () => controller.value?.interrupt(),
  )

  function forget(): void {
    controller.value?.interrupt()
    controller.value = undefined
    ownerId = ''
  }

  function createController(): AutoReadController {
    const preference = createAutoReadPreferenceStore(ownerId)
    const own = createAutoReadController({
      playback: createReadAloudPlayer(),
      readPreference: preference.read,
      writePreference: preference.write,
      isPageActive: () => visit.activity.active,
      notifyError: (text) => showScopedToast(text, () => visit.activity.active && own === controller.value),
      streamAudio: (target, requestId, callbacks, signal) =>
        openReadAloudStream({ chatId: needs.openChatId(), target, requestId }, callbacks, signal),
      resolveAudio: async (target, requestId, signal) =>
        fetchReadAloudAudio(needs.openChatId(), target, requestId, signal),
      refreshAudioUrl: fetchTtsAudioAccess,
      onPlaybackEnded: reportHeard,
    })
    return own
  }

  function reportHeard(target: ReadAloudTarget): void {
    for (const delivery of readAloudTargetDeliveries(needs.room().rows.value, target)) {
      if (isNotDirectionClarification(delivery)) needs.deliveryHeard?.(delivery.deliveryId)
    }
  }

  /** Asks whether the server can speak. Until it has answered, nothing is read without being asked for. */
  async function prepare(): Promise<void> {
    const userId = visit.userId.value.trim()
    if (userId !== ownerId) forget()
    if (!userId) return
    ownerId = userId
    const own = (controller.value ??= createController())
    const { epoch } = visit.activity
    own.setCapability('unknown')
    // In a browser the speakers are switched off, and nothing could silence what is read by itself.
    const capability = __PHONE__ ? await fetchTtsCapability() : 'unavailable'
    if (own === controller.value && visit.activity.active && visit.activity.epoch === epoch)
      own.setCapability(capability)
  }

  /** Reads the welcome of a chat that nobody has written in yet. */
  async function begin(restored: Promise<void>): Promise<void> {
    const isSameVisit = visit.captureVisit()
    const prepared = prepare()
    const own = controller.value
    const generation = own?.generation()
    await Promise.all([prepared, restored])
    if (!own || own !== controller.value || own.generation() !== generation) return
    if (!isSameVisit() || visit.activity.readOnlyReconnect) return
    const welcome = needs.room().conversation.takeInitialAutoReadTarget()
    if (welcome) own.expectRef(welcome)
  }

  /** A question about an asset, or a reply without words, isn't read by itself. */
  function hasWords(target: ReadAloudTarget): boolean {
    if (target.kind !== 'message') return target.kind !== 'creation_delivery'
    const { value: rows } = needs.room().rows
    return rows.some(({ role, seq, content }) => role === 'assistant' && seq === target.seq && content.trim() !== '')
  }

  const autoRead: ConversationAutoRead = {
    captureRequest: () => (needs.isReplaying() ? undefined : controller.value?.captureRequest()) ?? SILENT,
    expectTurn: (seq, generation) => controller.value?.expectTurn(seq, generation),
    async expectRef(target, generation) {
      // The reply may come into the list in this very turn.
      await nextTick()
      if (hasWords(target)) controller.value?.expectRef(target, generation)
    },
    onReady: (event, generation) => controller.value?.onReady(event, generation),
    onError: (event, generation) => controller.value?.onError(event, generation),
    interrupt(reason) {
      // Sending a text doesn't end what its sender is listening to, nor does the reply.
      if (reason !== 'send') needs.interruptReplay()
      if (reason === 'dispose') forget()
      else controller.value?.interrupt()
    },
  }

  return {
    autoRead,
    begin,
    forget,
    capability: computed(() => controller.value?.capability.value ?? 'unknown'),
    isEnabled: computed(() => controller.value?.capability.value === 'ready' && controller.value.enabled.value),
    activeKey: computed(() => controller.value?.activeKey.value ?? null),
    // Between two sentences it waits for a moment.
    phase: useCalmValue(phase, (next, previous) => next === 'waiting_audio' && previous === 'playing'),
    readMessage(target: ReadAloudTarget): void {
      if (needs.isRecording?.()) return void showToast({ text: '请先结束录音，再朗读消息。' })
      controller.value?.readMessage(target)
    },
    toggleAutoRead(): void {
      if (controller.value?.capability.value === 'ready') controller.value.toggleEnabled()
      else showToast({ text: '自动朗读当前不可用' })
    },
  }
}
