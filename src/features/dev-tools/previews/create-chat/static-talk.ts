/*
 * Supplies a fixed conversation together with the reading and playback state that its controls
 * change. The messages are shared constants, while the state is created anew by each call. The
 * operations only write to that state and produce no sound, and the view returned beside them
 * holds the same reactive objects, so a tap shows up at once.
 */
import { reactive, shallowReactive } from 'vue'
import type { ChatDisplayMessage } from '@/features/create/chat/messages/display-message'
import { readAloudTargetKey } from '@/features/create/chat/messages/read-aloud-ref'
import { normalizeVoiceBubble } from '@/features/create/chat/messages/voice-bubble'
import type { ChatOperations, MessageReadView, VoicesView } from '@/features/create/tab/screen/screen-types'

const MESSAGES: readonly ChatDisplayMessage[] = [
  { id: 'ui-1', seq: 1, role: 'assistant', content: '你好，想聊聊什么？', timestamp: 1 },
  { id: 'ui-2', seq: 2, role: 'user', content: '想聊聊小时候。', timestamp: 2 },
  {
    id: 'ui-3',
    seq: 3,
    role: 'assistant',
    content: '我们先从一个具体的画面开始：小时候的夏天傍晚，你最常待在哪里？身边有谁，能听见什么声音？',
    timestamp: 3,
  },
  {
    id: 'ui-voice',
    role: 'user',
    content: '',
    timestamp: 4,
    voice: normalizeVoiceBubble({
      voiceMessageId: 'ui-voice',
      state: 'ready',
      durationMs: 152_000,
      transcript: '外婆家的院子里有一棵枣树。傍晚她在树下择菜，我趴在竹床上数蚂蚁，收音机里咿咿呀呀地唱着戏。',
    }),
  },
]

/** A few words in every shape, which can be read aloud and played without a sound. */
export function createStaticTalk() {
  // Shallow tracking is enough here, because `readMessage` replaces whole fields.
  const messageRead = shallowReactive({
    activeKey: null as string | null,
    phase: 'idle' as MessageReadView['phase'],
    disabled: false,
  })
  // Deep tracking is needed for the Set, which is changed in place and not replaced.
  const voices = reactive({
    playback: { voiceMessageId: null as string | null, state: 'idle' as VoicesView['playback']['state'], progress: 0 },
    expandedTranscripts: new Set<string>(),
  })

  const readMessage: ChatOperations['readMessage'] = (target) => {
    const key = readAloudTargetKey(target)
    // Reading the active target again ends it; another target takes over directly, without passing
    // through idle.
    const isOver = messageRead.activeKey === key
    messageRead.activeKey = isOver ? null : key
    messageRead.phase = isOver ? 'idle' : 'playing'
  }

  const nothing = (): void => undefined
  const ofVoices: ChatOperations['voices'] = {
    toggleVoicePlay(voiceMessageId) {
      const state = voices.playback.state === 'playing' ? 'paused' : 'playing'
      voices.playback = { voiceMessageId, state, progress: 0 }
    },
    toggleVoiceTranscript(voiceMessageId) {
      const { expandedTranscripts } = voices
      // `delete` returns true if the id was there, so one call both closes an open transcript and
      // tells whether to open it instead.
      if (!expandedTranscripts.delete(voiceMessageId)) expandedTranscripts.add(voiceMessageId)
    },
    // Only recordings that got stuck offer these.
    retryVoice: nothing,
    recoverVoice: nothing,
    discardVoice: nothing,
  }
  return { messages: MESSAGES, view: { messageRead, voices }, operations: { readMessage, voices: ofVoices } }
}
