/*
 * Feeds the chat screen with sample data and plays the part of the server, so that it can be
 * measured and tested alone. The address's query picks the room, the number of rows and the font.
 * The view, the operations and the probe share one conversation, so what a test changes through
 * the probe is what the screen shows. Many operations are only noted in `events`; sending,
 * drafting and loading older messages also change the state. That state is reactive only at its
 * top level, so messages are changed by putting a new list in place, not by altering the old one.
 */
import { shallowReactive } from 'vue'
import type { ChatDisplayMessage } from '@/features/create/chat/messages/display-message'
import { CHAT_FONT_SCALES, STANDARD_CHAT_FONT } from '@/features/create/tab/screen/chat-font-scale'
import type {
  ChatOperations,
  ChatScreenView,
  ConversationView,
  RecordingView,
} from '@/features/create/tab/screen/screen-types'
import { ROOMS } from './rooms'
import { createSampleReading } from './sample-reading'
import { createSampleRecording, createSampleVoices } from './sample-voice'
import { sampleRow, SAMPLE_REPLY } from './sample-talk'

/**
 * Lifts `readonly` from the fields themselves, not from what lies inside them.
 */
type Changeable<View> = { -readonly [Name in keyof View]: View[Name] }

/** For measurements and browser tests: what the page gives to the screen, and what it has heard from it. */
export interface ChatProbe {
  conversation: Changeable<ConversationView>
  recording: Changeable<RecordingView>
  /**
   * What the screen called, in order, with the first argument of each call.
   */
  events: { name: string; value?: unknown }[]
  /** Says something, and lets the interviewer answer, one piece every so many milliseconds. */
  answer(everyMs?: number): Promise<void>
  /** Adds a piece to the reply that is being written. */
  write(piece: string): void
  /** Keeps back older messages that are asked for, until the result is called. */
  holdOlder(): () => void
}

/**
 * This only declares the type; `createChatProbe` returns the probe and does not put it on the
 * window.
 */
declare global {
  interface Window {
    chatProbe: ChatProbe
  }
}

const OLDER_PAGE = 50
const OLDER_MS = 300
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

/**
 * A function, so that each probe starts with a message list of its own.
 */
const freshConversation = (): Changeable<ConversationView> => ({
  messages: [],
  chatId: 'sample',
  accountId: 'linwan',
  pageEpoch: 1,
  sendRevision: 0,
  pageVisible: true,
  phase: 'ready',
  error: null,
  awaitingSession: false,
  mayBeInterview: false,
  historyRestoring: false,
  historyPagingReady: true,
  hasOlder: false,
  loadingOlder: false,
  olderError: null,
  deferredHistoryPrefix: false,
})

export function createChatProbe(query: URLSearchParams) {
  const room = ROOMS[query.get('room') ?? 'talk'] ?? ROOMS.talk
  // What the room gives wins over the fresh values. An unknown room has already become `talk`, and
  // without `rows` it is asked for 130.
  const conversation = shallowReactive({ ...freshConversation(), ...room?.(Number(query.get('rows') ?? 130)) })
  const composer = shallowReactive({ draft: '', draftRevision: 0, inputLocked: false, sendLocked: false })
  const events: ChatProbe['events'] = []
  const note =
    (name: string) =>
    (value?: unknown): void =>
      void events.push({ name, value })
  const recording = createSampleRecording(query.get('room') === 'spoken' ? 'voice' : 'text', note)
  const voices = createSampleVoices(note)
  const reading = createSampleReading()
  const probe: ChatProbe = { conversation, recording: recording.view, events, answer, write, holdOlder }

  const add = (row: ChatDisplayMessage): void => void (conversation.messages = [...conversation.messages, row])

  // Replaces the last message, whoever wrote it, by a longer copy. With no messages it does
  // nothing.
  function write(piece: string): void {
    const last = conversation.messages.at(-1)
    if (last)
      conversation.messages = [...conversation.messages.slice(0, -1), { ...last, content: last.content + piece }]
  }

  async function answer(everyMs = 40): Promise<void> {
    composer.inputLocked = true
    const id = `reply:${conversation.messages.length}`
    add({ id, role: 'assistant', content: '', timestamp: Date.now(), showThinking: true })
    // The thinking is shown for thirty pieces' time, 1.2 seconds at the default pace.
    await pause(everyMs * 30)
    // Pieces of up to four characters. The `u` flag keeps characters outside the basic plane
    // whole, and `s` lets line breaks through.
    for (const piece of SAMPLE_REPLY.match(/.{1,4}/gsu) ?? []) {
      write(piece)
      await pause(everyMs)
    }
    // Takes the thinking mark off the finished reply. Like `write`, this goes by the last place
    // and not by the id, so nothing may be added behind the reply while it is being written.
    const { showThinking: _done, ...reply } = conversation.messages.at(-1) ?? {
      id,
      role: 'assistant',
      content: '',
      timestamp: 0,
    }
    conversation.messages = [...conversation.messages.slice(0, -1), reply]
    composer.inputLocked = false
  }

  let olderAreHeld: Promise<void> | undefined

  function holdOlder(): () => void {
    let letCome = (): void => undefined
    // A promise runs its function at once, so `letCome` is already the real `resolve` when the
    // release is handed out. Releasing also clears the hold, and later loads wait only `OLDER_MS`
    // again.
    olderAreHeld = new Promise((resolve) => (letCome = resolve))
    return () => {
      letCome()
      olderAreHeld = undefined
    }
  }

  async function loadOlder(): Promise<boolean> {
    conversation.loadingOlder = true
    await (olderAreHeld ?? pause(OLDER_MS))
    // With 81 as the oldest, rows 31 to 80 are put in front and more remain; the next load brings
    // 1 to 30 and ends the paging. Without a `seq` on the first message, nothing is added.
    const oldest = conversation.messages[0]?.seq ?? 1
    const from = Math.max(1, oldest - OLDER_PAGE)
    const older = Array.from({ length: oldest - from }, (_, index) => sampleRow(from + index, 1000))
    conversation.messages = [...older, ...conversation.messages]
    conversation.hasOlder = from > 1
    conversation.loadingOlder = false
    return true
  }

  const operations: ChatOperations = {
    retry: note('retry'),
    historyChats: note('historyChats'),
    openStories: note('openStories'),
    close: note('close'),
    // The user's message goes in before `answer` starts, and `answer` adds its empty reply before
    // its first pause, so both are there when this returns. The reply then grows in the
    // background.
    send(text) {
      note('send')(text)
      add({ id: `sent:${conversation.messages.length}`, role: 'user', content: text, timestamp: Date.now() })
      conversation.phase = 'ready'
      composer.draft = ''
      composer.draftRevision += 1
      conversation.sendRevision += 1
      void answer()
    },
    updateDraft: (text) => void (composer.draft = text),
    checkOutgoing: note('checkOutgoing'),
    retryRequest: note('retryRequest'),
    resendRequest: note('resendRequest'),
    loadHistoryPage: loadOlder,
    historyPositioned: note('historyPositioned'),
    assetView: note('assetView'),
    navigate: note('navigate'),
    recording: recording.operations,
    voices: voices.operations,
    readMessage: reading.readMessage,
  }
  // Holds the same reactive objects that the operations change, not copies; a copy would leave the
  // screen standing still.
  const view: ChatScreenView = {
    conversation,
    composer,
    recording: recording.view,
    voices: voices.view,
    messageRead: reading.view,
    person: { voiceSenderName: '林晚', voiceAvatarUrl: '' },
    header: { historyOpen: false, sessionNavigationBusy: false },
    fontPreference: CHAT_FONT_SCALES.find(({ scale }) => scale === query.get('font')) ?? STANDARD_CHAT_FONT,
  }
  return { probe, view, operations }
}
