/*
 * Builds the replay of told voice messages and the reading aloud of replies, and wires them so
 * that each can silence the other. The replay is made first because reading aloud takes its
 * `interrupt` and its playing state. A watcher tells the visitor when a replay has failed.
 */
import { watch } from 'vue'
import { showScopedToast } from '@/components/toast/scoped-toast'
import { createVoiceMessageApi } from '../../chat/voice/delivery/voice-message-api'
import type { Visit } from '../visit/visit'
import { createReadAloud, type ReadAloudNeeds } from './read-aloud'
import { createVoiceReplayController } from './voice-replay'

/** What is heard in the chat: replies that are read aloud, and what somebody has told. One voice at a time. */
export function createSpeechRoom(
  visit: Visit,
  needs: Omit<ReadAloudNeeds, 'interruptReplay' | 'isReplaying' | 'openChatId'>,
) {
  const { fetchVoiceAudioUrl } = createVoiceMessageApi()

  // Throws when no chat is open. Inside the async `refreshUrl` that becomes a rejection, which the
  // replay controller treats as a missing address.
  function openChatId(): string {
    const { value: chatId } = needs.room().conversation.currentChatId
    if (!chatId) throw new Error('not_found')
    return chatId
  }

  const voiceReplay = createVoiceReplayController({
    isRecording: needs.isRecording,
    interruptOthers: () => needs.room().conversation.interruptAutoRead(),
    refreshUrl: async ({ chatId, voiceMessageId }) => fetchVoiceAudioUrl(chatId ?? openChatId(), voiceMessageId),
  })
  const readAloud = createReadAloud(visit, {
    ...needs,
    openChatId,
    interruptReplay: voiceReplay.interrupt,
    isReplaying: () => voiceReplay.view.value.state === 'playing',
  })

  watch(
    () => voiceReplay.view.value.state,
    (state) => {
      // A failure that comes after the visit has gone inactive stays unannounced.
      if (state !== 'failed' || !visit.activity.active) return
      const isSameVisit = visit.captureVisit()
      showScopedToast('这段讲述暂时没能播放，可以再点一次', isSameVisit)
    },
  )

  return { voiceReplay, readAloud }
}
