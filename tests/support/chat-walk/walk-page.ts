/*
 * Opens a page that can talk without a screen: it joins the real rooms for conversation, text,
 * voice, deliveries and points, and gives a walk the means to show, hide, type, speak and switch
 * chats. Calls leave through the given delivery, which is wrapped so that attempts are noted in
 * `seen`. Reading a chat ends in `settle` or `fail`, and both mark the page as settled. The rooms
 * refer to each other through closures, so the order in which they are created matters. What is
 * done from outside runs in the page's own life, and `close` ends that life together with the
 * effects.
 */
import { effectScope, nextTick, shallowRef, watch } from 'vue'
import type {
  ConversationApi,
  CreateChatConversation,
  SendOptions,
} from '@/features/create/chat/conversation/conversation-types'
import { voiceMessageFromHistory } from '@/features/create/chat/messages/voice-rows'
import { createChatWindowScope } from '@/features/create/chat/records/chat-window-scope'
import { createRequestRunner } from '@/features/create/chat/requests/request-runner'
import { createChatHistoryCache } from '@/features/create/chat/support/chat-history-cache'
import { createChatRestoreController } from '@/features/create/chat/support/chat-restore-controller'
import { useCreateChatConversation } from '@/features/create/chat/use-create-chat-conversation'
import type { ConversationRoom } from '@/features/create/tab/conversation/conversation-room'
import { useDisplayedRows } from '@/features/create/tab/conversation/displayed-rows'
import { createDeliveryRoom, type DeliveryRoom } from '@/features/create/tab/deliveries/delivery-room'
import type { ChatOperations, ConversationView } from '@/features/create/tab/screen/screen-types'
import { usePresentationReports } from '@/features/create/tab/screen/use-presentation-reports'
import { usePolling } from '@/features/create/tab/story/use-polling'
import { createTextTurns, type TextTurn, type TextTurns } from '@/features/create/tab/turns/text-turns'
import { useReadingOn } from '@/features/create/tab/visit/read-on'
import { createVisit } from '@/features/create/tab/visit/visit'
import { createSpokenTurns } from '@/features/create/tab/voice/spoken-turns'
import { createVoiceRoom } from '@/features/create/tab/voice/voice-room'
import { hearOfBegunStories } from '@/features/create/tab/writing/generation/begun-elsewhere'
import { createPointsResume } from '@/features/create/tab/writing/points/points-resume'
import { createPointsShortage } from '@/features/create/tab/writing/points/points-shortage'
import { findRefusedVoices } from '@/features/create/tab/writing/points/refused-voices'
import { createWritingScope } from '@/features/create/tab/writing/writing-scope'
import type { InboxGeneration } from '@/features/create/stories/inbox/story-inbox-records'
import type { KeyValueStorage } from '@/platform/storage'
import { lives, type Life } from './quick-clock'

export type WalkPage = ReturnType<typeof openWalkPage>
export type WalkRooms = ReturnType<typeof openRooms>

interface PageParts {
  life: Life
  windowStorage: KeyValueStorage
  delivery: ConversationApi
  /** How far the story is. */
  readStory(): number
  /** Asks the inbox for the stories that are being written. */
  readTasks(): Promise<InboxGeneration[]>
  /** A talk that couldn't be read is read again by itself. */
  readsOn: boolean
  /** Each text is looked at for the question that it may answer. */
  hasQuestions: boolean
}

/** The create tab as far as somebody talks through it. */
export function openWalkPage(parts: PageParts) {
  const { life } = parts
  // The scope is detached: no surrounding scope stops it, so the watchers of the rooms run until
  // `close` does.
  const scope = effectScope(true)
  const rooms = scope.run(() => openRooms(parts))!
  const { visit, conversation, turns, voice, shortage } = rooms
  const inLife = <Result>(work: () => Result): Result => lives.run(life, work)
  return {
    ...rooms,
    life,
    inLife,
    // The chat is read only if the visit really became active; showing a page that is already open
    // reads nothing when `show` reports no change.
    show: () => inLife(() => void (visit.activity.show() && rooms.read())),
    hide(): void {
      inLife(() => {
        if (!visit.activity.hide()) return
        turns.forgetSends()
        voice.rest()
        conversation.interruptStream('page-hide')
        shortage.close()
      })
    },
    /** Types a text and sends it. What stands in the composer already goes first. Gives what was sent. */
    say(text: string): string {
      return inLife(() => {
        const { composer, sendLocked, send } = turns
        if (!visit.activity.active || sendLocked.value) return ''
        // A draft goes before the new text. With 第3句 in the composer, `say('第4句')` sends and
        // returns 第3句, so the caller must go by the result and not by what it passed. A hidden or
        // locked page gives an empty string.
        const written = composer.draft.value || text
        composer.replaceDraft(written)
        // Sending isn't awaited: the walk gets the words at once and moves the clock itself to let
        // the calls go on.
        void send(written)
        return written
      })
    },
    speak: (durationMs: number): Promise<boolean> => inLife(() => speak(rooms, durationMs)),
    close(): void {
      life.isOver = true
      scope.stop()
      // What still waits for an answer gets one when its user is signed out, and would ask on by the real clock.
      visit.activity.unload()
    },
  }
}

/** The rooms of the create tab, joined as the tab joins them. */
function openRooms({ life, windowStorage, delivery, readStory, readTasks, readsOn, hasQuestions }: PageParts) {
  const visit = createVisit()
  visit.userId.value = life.owner
  visit.isSignedIn.value = true
  const windowScope = createChatWindowScope(windowStorage, { read: () => null, follow: () => undefined })
  const requests = createRequestRunner()
  // `conversation` is declared further down, so this getter may be called only after that
  // declaration has run. The same holds for `voice` and `deliveries` in the closures below.
  const spoken = createSpokenTurns(() => conversation.currentChatId.value)
  const error = shallowRef<string | null>(null)
  const isSettled = shallowRef(false)
  /** The messages whose ends the page was told, the attempts that left from it, and how far it has read the story. */
  const seen = { ends: [] as string[], sent: new Set<string>(), story: 0 }
  const conversation: CreateChatConversation = useCreateChatConversation({
    delivery: {
      ...delivery,
      startStream(request) {
        // Noted before the call leaves, so an attempt counts as sent from this page even if the
        // call fails on its way.
        seen.sent.add(request.clientRequestId)
        return delivery.startStream(request)
      },
    },
    requests,
    windowScope,
    principalKeyResolver: async () => life.owner,
    historySessionScope: () => 'session',
    mapHistoryItem: voiceMessageFromHistory,
    isSpeaking: () => voice.isHolding(),
    onTurnEnd({ messageId }) {
      // A list and not a set: an end that is told twice must stay visible as a duplicate, because
      // the check at the end compares the list with its distinct values.
      seen.ends.push(messageId)
      seen.story = readStory()
    },
  })
  const restoring = createChatRestoreController({
    conversation,
    windowScope,
    page: visit.activity,
    session: () => ({ key: 'session', ownerId: life.owner, cacheHistory: false }),
    cache: createChatHistoryCache,
    onLoading: () => void (isSettled.value = false),
    async onReady(isLive) {
      await nextTick()
      // Another chat may have been opened during the tick. Without this question the late restore
      // would settle the page for a chat that it has left.
      if (!isLive()) return
      settle()
      // What was read while nobody looked is on the screen now. The next visit reads anew.
      if (readsOn) restoring.positioned()
    },
    onError: fail,
  })

  function settle(): void {
    seen.story = readStory()
    error.value = null
    isSettled.value = true
  }

  // A failed reading settles the page as well, with an error in place of the story being read:
  // `seen.story` keeps its last value.
  function fail(): void {
    error.value = '暂时无法读取对话'
    isSettled.value = true
  }

  const rows = useDisplayedRows(conversation, [spoken.addRows])
  // Only what is listed here exists in the room. The cast hides the rest from the type check, so a
  // room that begins to use another field fails when it runs and not when it is compiled.
  const room = {
    conversation,
    requests,
    windowScope,
    rows,
    error,
    isSettled,
    isReady: isSettled,
    restore: restoring.start,
    keepSnapshot: () => undefined,
  } as unknown as ConversationRoom
  async function prepare(turn: TextTurn): Promise<SendOptions | null> {
    const question = deliveries.questionOf(turn)
    // Without a question, or with one that is over, the text gets empty options. Only a question
    // that still stands goes through admission, which may also give null.
    return question && question !== 'over' ? deliveries.admit(turn.text, question) : {}
  }

  // When questions are off, the key is left out altogether and the text turns get no `prepare`.
  const turns: TextTurns = createTextTurns(visit, room, {
    ...(hasQuestions && { prepare }),
    isSendingHeld: () => voice.isHolding() || conversation.foregroundPreparing.value,
    confirmRendered: (chatId, deliveryId) => deliveries.confirmRendered(chatId, deliveryId),
  })
  // Must come after `turns`, whose composer is read right here. The turns reach back to the
  // deliveries only inside callbacks. The written type is needed because the two refer to each
  // other.
  const deliveries: DeliveryRoom = createDeliveryRoom(visit, room, {
    composer: turns.composer,
    isAllowed: () => !conversation.assetCuratorAvailable.value,
    heardKey: () => null,
  })
  // Messages count as presented only while the page is active and settled, so what arrives on a
  // hidden page isn't reported as seen.
  usePresentationReports(
    () => ({ accountId: life.owner, pageEpoch: visit.activity.epoch, messages: rows.value }) as ConversationView,
    () => visit.activity.active && isSettled.value,
    {
      deliveryRendered: (deliveryId: string) => lives.run(life, () => deliveries.noteSeen(deliveryId)),
    } as ChatOperations,
  )
  const voice: ReturnType<typeof createVoiceRoom> = createVoiceRoom(visit, room, {
    spoken,
    turns,
    voiceReplyTarget: deliveries.askedNow,
  })
  const writing = createWritingScope(visit, room, { focusedStoryId: shallowRef(null) as never })
  const { refused, retryVoice } = findRefusedVoices(room, spoken, voice.sending.retryVoice)
  const shortage = createPointsShortage(writing, room, refused)
  createPointsResume(writing, room, {
    shortage,
    isHeld: () => turns.sendLocked.value,
    openChat: switchTo,
    confirmRendered: deliveries.confirmRendered,
    retryVoice,
  })

  watch(
    conversation.currentChatId,
    (chatId, previous) => {
      // A conversation that gets its first chat comes from null and leaves nothing behind.
      // Clearing here would drop the voice state of the message for which the chat was just made.
      if (!previous) return
      voice.forget()
      visit.leaveChat()
      voice.showWaiting()
      if (chatId) void nextTick(voice.recover)
    },
    { flush: 'sync' },
  )

  const tasks = shallowRef<InboxGeneration[]>([])
  // The app asks every five seconds, which would be most of what a walk does.
  usePolling({
    pauseMs: 30_000,
    // A hidden page doesn't ask. If a call fails, the last list stays as it was and the polling
    // sees no error.
    isNeeded: () => visit.activity.active,
    read: () =>
      readTasks().then(
        (listed) => void (tasks.value = listed),
        () => undefined,
      ),
  })
  hearOfBegunStories(conversation, tasks)

  async function read(): Promise<void> {
    // Voice messages are looked after only once the restore has ended. That recovery isn't
    // awaited, so `read` is done before it.
    await restoring.start()
    void voice.recover()
  }

  if (readsOn) {
    // Asked anew each time: a page that was hidden meanwhile, or whose chat has been read after
    // all, starts no further reading.
    const isUnread = (): boolean => visit.activity.active && conversation.restoreState.value === 'failed'
    useReadingOn(conversation, () => void (isUnread() && read()))
  }

  /** Without a chat: begins a new one. */
  async function switchTo(chatId?: string): Promise<void> {
    voice.forget()
    turns.forgetSends()
    visit.leaveChat()
    restoring.reset()
    // Taken after the reset, so it stands for this switch. If it differs once the chat is open,
    // something else has reset the restore meanwhile, and this result must not settle the page.
    const { revision } = restoring
    const opened = chatId === undefined ? conversation.createIndependentChat() : conversation.resumeChat(chatId)
    try {
      if ((await opened) === 'applied' && restoring.revision === revision && visit.activity.active) settle()
    } catch {
      fail()
    }
    void voice.recover()
  }

  const { windowId } = windowScope
  return { windowId, visit, conversation, rows, turns, deliveries, voice, spoken, shortage, seen, read, switchTo }
}

/** Has a recording of this length sent, which no other has. Tells whether it was taken. */
async function speak(
  { conversation, visit, turns, deliveries, voice, spoken, seen }: WalkRooms,
  durationMs: number,
): Promise<boolean> {
  if (!visit.activity.active || turns.sendLocked.value) return false
  // The intent and the visit are captured before anything is awaited. Creating a chat takes time,
  // and both are asked again afterwards, so that a recording doesn't land in a chat opened since.
  const token = conversation.beginInputIntent()
  const isHere = visit.captureVisit()
  // A failure is swallowed here and shows itself below as a missing chat, which gives false.
  if (!conversation.currentChatId.value) await conversation.ensureInputChat(token).catch(() => undefined)
  const chatId = conversation.currentChatId.value
  if (!chatId || !isHere() || !conversation.isInputIntentCurrent(token)) return false
  const taken = { filePath: `_doc/lumo-voice-outbox/${durationMs}.wav`, durationMs, recordedAt: Date.now() }
  const creationDeliveryRef = deliveries.askedNow()
  const origin = { ownerId: conversation.principalUserId.value, chatId, token, isHere, creationDeliveryRef }
  // True means that the recording was taken, not that it arrived. Whether it did is seen later
  // from the rows and the server.
  void voice.sending.sendTake(taken as never, origin).catch(() => undefined)
  // Runs right after the call, without waiting, and so catches the turns that `sendTake` adds at
  // once. Turns that were noted before do no harm in a set.
  for (const { clientRequestId } of spoken.turns.value) seen.sent.add(clientRequestId)
  return true
}
