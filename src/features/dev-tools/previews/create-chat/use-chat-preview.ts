/*
 * Puts a whole chat screen together from a real conversation, a fixture delivery, a composer and
 * the sheets. The page's query chooses the state: a fixed talk, or scripted turns that run first
 * and then set `isReady`. What is typed or heard goes through `send` to the conversation, whose
 * messages flow back into `view`. The caller gets the view and operations to render, and has to
 * call `end` to dispose of the conversation.
 */
import { computed, proxyRefs, shallowRef } from 'vue'
import { forgetMessage, openMessages } from '@/features/create/chat/ledger/message-ledger'
import type { ChatDisplayMessage } from '@/features/create/chat/messages/display-message'
import { useCreateChatConversation } from '@/features/create/chat/use-create-chat-conversation'
import type { ChatOperations, ChatScreenView } from '@/features/create/tab/screen/screen-types'
import { openMyStories } from '@/features/create/tab/writing/generation/written-stories'
import { parseQuery } from '@/lib/query'
import { readWebLocation } from '@/platform/launch'
import { writeLog } from '@/platform/log'
import { switchTab } from '@/platform/page-host'
import { createFixtureChatDelivery } from './fixture-delivery'
import { createPreviewComposer } from './preview-composer'
import { createPreviewSheets } from './preview-sheets'
import { countPreviewTurns, takePreviewTurns } from './preview-turns'
import { createStaticTalk } from './static-talk'

/** What the phone keeps of the preview stays apart from everybody's chats. */
const OWNER = 'preview-user'

/** What the page's address can ask for. */
type PreviewQuery = Readonly<Partial<Record<string, string>>>

/** The creation chat with an interviewer who needs no server, in the state that the address asks for. */
export function useChatPreview(query: PreviewQuery) {
  // A fixed talk wins over the rest of the query: the other options are then read from an empty
  // object, so neither a posed recording nor an expanded composer can mix with it.
  const staticTalk = query.panel === 'chat-ui' ? createStaticTalk() : undefined
  const { panel, recovery = '', composer: composerState, turn }: PreviewQuery = staticTalk ? {} : query
  const isAlwaysThinking = ['failed', 'confirming'].includes(recovery)

  const conversation = useCreateChatConversation({
    delivery: createFixtureChatDelivery(),
    principalKeyResolver: async () => OWNER,
  })
  const composer = createPreviewComposer({
    posesRecording: panel === 'recording',
    isExpanded: isAlwaysThinking || composerState === 'expanded',
    send,
  })
  const sheets = createPreviewSheets()
  // The fixed talk has no turns to wait for, so it is ready from the start.
  const isReady = shallowRef(staticTalk !== undefined)
  if (!staticTalk) void begin()

  async function begin(): Promise<void> {
    // A turn that an earlier visit has cut off.
    for (const message of openMessages(OWNER)) forgetMessage(OWNER, message)
    try {
      // The page's own query comes first, and the browser's address is asked only when that has no
      // `turn`. The count is held between 1 and 3: `turn=5` gives 3, while `turn=abc` or none
      // gives 1.
      await takePreviewTurns(conversation, countPreviewTurns(turn ?? parseQuery(readWebLocation()?.search).turn))
    } catch (error) {
      const source = 'features/dev-tools/previews/create-chat/use-chat-preview'
      writeLog({ level: 'warning', source, message: '[chat_preview] The turns have ended early', error })
    }
    // Also reached after a failed turn, so the page is shown with whatever messages have arrived
    // by then.
    isReady.value = true
  }

  async function send(text: string): Promise<void> {
    const words = text.trim()
    // The draft is cleared only when the conversation reports the message as sent; otherwise the
    // words stay in the field. Blank text is not sent.
    if (words && (await conversation.send(words))) composer.replaceDraft('')
  }

  // A reply that is awaited has such a row of its own.
  const addedRows = computed(() => (isAlwaysThinking && !conversation.isAIThinking.value ? [thinkingRow()] : []))
  // `proxyRefs` unwraps only the top level of its object, which is why the nested groups with refs
  // are wrapped on their own.
  const view: ChatScreenView = proxyRefs({
    conversation: proxyRefs({
      ...STANDING,
      messages: computed(() => staticTalk?.messages ?? [...conversation.messages.value, ...addedRows.value]),
      sendRevision: conversation.sendRevision,
    }),
    person: { voiceSenderName: '我', voiceAvatarUrl: '' },
    header: proxyRefs({ historyOpen: computed(() => sheets.isOpen.history), sessionNavigationBusy: false }),
    fontPreference: sheets.fontPreference,
    ...composer.view,
    ...staticTalk?.view,
  })

  // The fixed talk's operations are spread in before the history and retry stubs, so a stub would
  // win if both had the same key.
  const operations: ChatOperations = {
    historyChats: () => void (sheets.isOpen.history = true),
    close: () => void switchTab('/pages/me/mine-home'),
    openStories: openMyStories,
    send: (text) => void send(text),
    updateDraft: composer.replaceDraft,
    recording: composer.recording,
    ...staticTalk?.operations,
    // There is one page of history, it never fails, and no message gets stuck.
    loadHistoryPage: async () => false,
    retry: nothing,
    checkOutgoing: nothing,
    retryRequest: nothing,
    resendRequest: nothing,
    historyPositioned: nothing,
  }

  return {
    isReady,
    view,
    operations,
    sheets,
    // Lets go of the microphone and closes the sheets, but leaves the conversation alive so that
    // the page can be used again.
    rest(): void {
      composer.release()
      sheets.close()
    },
    // Final, unlike `rest`: the conversation is disposed of as well.
    end(): void {
      composer.release()
      conversation.dispose()
    },
  }
}

/**
 * This and the constants below may stand after the function that uses them, as it runs only once
 * the module has been evaluated.
 */
const nothing = (): void => undefined

/**
 * The parts of the conversation view that do not change here; `messages` and `sendRevision` are
 * added to them as live refs.
 */
const STANDING = {
  chatId: 'preview-chat',
  accountId: OWNER,
  pageEpoch: 1,
  pageVisible: true,
  phase: 'ready',
  error: null,
  awaitingSession: false,
  historyRestoring: false,
  historyPagingReady: true,
  hasOlder: false,
  loadingOlder: false,
  olderError: null,
  deferredHistoryPrefix: false,
  mayBeInterview: false,
} as const

/**
 * The id is constant, so the row keeps its identity when the list is computed again; at most one
 * such row is added.
 */
const thinkingRow = (): ChatDisplayMessage => ({
  id: 'preview-thinking',
  role: 'assistant',
  content: '',
  timestamp: Date.now(),
  showThinking: true,
})
