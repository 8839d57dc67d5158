/*
 * Joins the rooms of the create tab around one visit and one conversation, and decides what stops
 * when a chat, a person or the page goes. The rooms need each other in a circle, so those built
 * early reach later ones through functions that must not run before setup has got that far. A
 * session that begins reads the chat, the restored chat reads its story, and the phone's copy
 * fills the gap meanwhile. Whatever has to end goes through one table of ordered steps, where the
 * order is part of the behaviour.
 */
import { computed, nextTick, shallowRef, watch } from 'vue'
import { getConsumerSession } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { navigateRequiringSession } from '@/features/account/session-guard'
import { sanitizeCreateEntryLink } from '@/lib/routes/deep-link'
import { CREATE_TAB } from '@/lib/routes/root-tabs'
import { settleWithin } from '@/lib/settle-within'
import { showToast } from '@/platform/messages'
import { switchTab, usePage } from '@/platform/page-host'
import { voiceMessageFromHistory } from '../chat/messages/voice-rows'
import { pageChatApi, testScenarioState } from '../test-scenarios/test-scenario-state'
import { createChatHistoryController } from './chats/chat-history-controller'
import { createConversationRoom, type ConversationRoom } from './conversation/conversation-room'
import { createDeliveryRoom } from './deliveries/delivery-room'
import { createTalkEnding, type TalkEnding } from './ending/talk-ending'
import { createInterviewEnd, type InterviewEnd } from './interview/interview-end'
import { isStructuredInterview } from './interview/structured-interview'
import { createMaterialRoom, type MaterialRoom } from './materials/material-room'
import { readChatFontScale, saveChatFontScale } from './screen/chat-font-scale'
import { createScenarioMode } from './scenario/scenario-mode'
import { createSpeechRoom } from './speech/speech-room'
import { BUSY } from './story/creation-commands'
import { refused } from './story/step-result'
import { createStoryRoom, type StoryRoom } from './story/story-room'
import { tellStory } from './story/tell-story'
import { createButtonWords } from './turns/button-words'
import { createTextTurns, type TextTurns } from './turns/text-turns'
import { createArrival } from './visit/arrival'
import { createNetworkWatch } from './visit/network-watch'
import { useReadingOn } from './visit/read-on'
import type { ConnectionState } from './visit/reconnecting'
import { createVisit, readLoginUserId } from './visit/visit'
import { createSpokenTurns } from './voice/spoken-turns'
import { createVoiceRoom } from './voice/voice-room'
import { findRefusedVoices } from './writing/points/refused-voices'
import { tellWriting, writingForStory } from './writing/tell-writing'
import { createWritingRoom, type WritingRoom } from './writing/writing-room'
import { useWritingView } from './writing/writing-view'
import { openMyStories } from './writing/generation/written-stories'

/**
 * How long, in milliseconds, readStory lets a newly read chat wait for its story.
 */
const STORY_PATIENCE_MS = 3000

/** What can come to an end while the page lives on, and the page itself. */
type Ending = 'hide' | 'unload' | 'other-chat' | 'other-user' | 'switch' | 'session-end'

export type CreateTab = ReturnType<typeof useCreateTab>

/** The create tab: its rooms in the order in which they need each other, and what each does when something ends. */
export function useCreateTab() {
  const page = usePage()
  const visit = createVisit()
  const writingOfStory = shallowRef<WritingRoom>()
  // Built before the room, which takes readAloud.autoRead as a value. The functions here name
  // constants from further down, and calling one before its constant is set would throw.
  const speech = createSpeechRoom(visit, {
    room: () => room,
    isRecording: () => voice.recording.capture.isRecording.value,
    deliveryHeard: (deliveryId) => deliveries.noteHeard(deliveryId),
  })
  const spoken = createSpokenTurns(() => conversation.currentChatId.value)
  const room: ConversationRoom = createConversationRoom(visit, {
    listeners: {
      autoRead: speech.readAloud.autoRead,
      isSpeaking: () => voice.isHolding(),
      mapHistoryItem: voiceMessageFromHistory,
      ...tellStory(() => story),
      ...tellWriting(() => writing),
      // Stands after the spreads, so it would replace an onAssessment that came with them. That is
      // why the story is told by hand here, after the materials.
      onAssessment(found) {
        materials.assessment.hear(found)
        story.listeners.onAssessment(found)
      },
    },
    rowSources: [
      (rows) => ending.addLines(rows),
      spoken.addRows,
      (rows) => materials.counts.addCounts(rows),
      (rows) => interview.addRows(rows),
    ],
    // Early rows don't pass through the row sources above, so spoken rows and counts are added
    // here. The spoken rows come first, so that counts are reserved for them, too.
    prepareEarly: (rows, history) => materials.counts.reserveCounts(spoken.addRows(rows), history),
    readEnding: () => ending.read(),
    onRestored: readStory,
  })
  const { conversation } = room
  const turns: TextTurns = createTextTurns(visit, room, {
    takers: [(turn) => interview.taker(turn)],
    // Builds what goes along with a turn. Without a subject nothing more is asked for. A turn that
    // answers no open question gets the interview's invitation; an answer has to be admitted by
    // the deliveries and carries their fields instead. Where two parts share a key, the later
    // spread wins.
    async prepare(turn) {
      writing.contract.hear(turn.text)
      materials.assessment.forget()
      const question = deliveries.questionOf(turn)
      // A question that is 'over' still counts as one for the subject, but not as one that can be
      // answered: the subject is told true, while isAnswer below is false.
      const subject = story.subjects.subjectOf(turn, question !== null)
      const isAnswer = question !== null && question !== 'over'
      if (!subject || !isAnswer) return subject && { ...subject, ...(await interview.invitationFor(turn)) }
      const admitted = await deliveries.admit(turn.text, question)
      return admitted && { ...subject, ...admitted }
    },
    onEnd: (turn, isSent) => story.subjects.noteEnd(turn, isSent),
    isInputHeld: () => testScenarioState.active,
    isSendingHeld: () =>
      voice.isHolding() || interview.isHolding() || interview.isBeingRead() || conversation.foregroundPreparing.value,
    confirmRendered: (chatId, deliveryId) => deliveries.confirmRendered(chatId, deliveryId),
  })
  const { composer } = turns
  const words = createButtonWords(visit, room, turns)
  const deliveries = createDeliveryRoom(visit, room, {
    composer,
    isAllowed: () => !isStructuredInterview(conversation) && !conversation.assetCuratorAvailable.value,
    heardKey: () => speech.readAloud.activeKey.value,
  })
  const interview: InterviewEnd = createInterviewEnd(visit, room, {
    composer,
    isTalking: () => turns.sendLocked.value,
  })
  const materials: MaterialRoom = createMaterialRoom(visit, room, {
    story: () => story,
    // The ref is empty until the writing room is built further down, and until then there is no
    // contract. Since it is a ref, a computed value that has read it runs again once it is filled.
    hasContract: () => writingOfStory.value?.contract.isActive.value ?? false,
    beginTalk: composer.call,
    // Words from the materials are refused while the story is busy, and otherwise take the same
    // way as those of the buttons.
    say: async (text) => (story.isBusy.value ? refused(BUSY) : words.say(text)),
  })
  const voice = createVoiceRoom(visit, room, {
    spoken,
    turns,
    autoRead: speech.readAloud.autoRead,
    voiceReplyTarget: deliveries.askedNow,
    onTurn: () => story.releaseStale(),
    voiceReviewIntent: () => story.spokenReviews.intentNow(),
    handOffVoiceReview: (entry) => story.spokenReviews.handOff(entry),
  })
  const ofWriting = writingForStory(writingOfStory)
  // Voice and materials have to exist by now, because their members are handed over as values
  // here. The writing comes later and is reached through ofWriting, which holds the ref.
  const story: StoryRoom = createStoryRoom(visit, room, {
    input: {
      draft: () => composer.draft.value,
      clearDraft: () => composer.replaceDraft(''),
      sendDraft: () => turns.send(composer.draft.value),
      isVoiceRunning: voice.recording.isRunning,
      finishVoice: voice.recording.end,
      cancelVoice: voice.recording.cancel,
    },
    beginTalk: composer.call,
    ...ofWriting,
    outlook: { ...ofWriting.outlook, candidate: materials.assessment.candidate, storyMeta: materials.storyMeta },
    listedStoryId: materials.listedStoryId,
  })
  // From here on the materials can reach the story. Before the statement above had finished, their
  // getter would have thrown.
  materials.followDirection()
  const writing: WritingRoom = createWritingRoom(visit, room, {
    story,
    storyMeta: materials.storyMeta,
    finishedNovelId: materials.finishedNovelId,
    isSendingHeld: () => turns.sendLocked.value,
    // Takes the page's own switchChat and not the room's, so that the steps of the 'switch' ending
    // run before the next chat is opened.
    openChat: (chatId) => switchChat(chatId),
    confirmRendered: deliveries.confirmRendered,
    voices: findRefusedVoices(room, spoken, voice.sending.retryVoice),
    words,
  })
  // Closes the circle: the story was built with this ref, and the writing room needs the finished
  // story.
  writingOfStory.value = writing
  const ending: TalkEnding = createTalkEnding(room, {
    focus: story.focusView,
    story: story.view,
    writing: useWritingView(writing, room),
    // Everything that the lines tell is summed up in the contract.
    addLines: (rows) => (writing.contract.isActive.value ? rows : story.addNotices(rows)),
  })
  const chats = createChatHistoryController({
    load: pageChatApi.listChats,
    rename: pageChatApi.renameChat,
    scope: readHistoryOwner,
  })
  const arrival = createArrival(visit, {
    onArrived() {
      network.start()
      room.sync()
    },
    onSession: () => void beginSession(),
    onConsentMissing: () => room.fail('暂时无法确认授权'),
  })
  // A turn of the scenario is treated like a change of person, so nothing of the chat before is
  // carried over.
  const scenario = createScenarioMode(visit, { onTurn: () => end('other-user'), fail: room.fail })
  const connectionState = computed(readConnectionState)
  const network = createNetworkWatch({
    connectionState: () => connectionState.value,
    reconnect(failure) {
      // Set before either way of reconnecting begins. The 'switch' ending takes it back through
      // beginFully.
      visit.activity.setReadOnlyReconnect(true)
      void (failure === 'session-error' ? arrival.ensureSignedIn() : readChat())
    },
    refresh() {
      const hasWords = conversation.messages.value.length > 0
      // A restore under way already brings what a refresh would. Otherwise a talk that couldn't be
      // read is read in full, one with messages only has its newest part refreshed, and an empty
      // one is left alone.
      if (!mayRead() || room.isRestoring.value) return
      if (isUnread()) void readChat()
      else if (hasWords) void conversation.refreshLatest()
    },
  })
  useReadingOn(conversation, () => void (mayRead() && isUnread() && readChat()))
  const fontPreference = shallowRef(readChatFontScale())
  const isSettingsOpen = shallowRef(false)
  const isReportOpen = shallowRef(false)
  const closeSettings = (): void => void (isSettingsOpen.value = false)
  const beginFully = (): void => visit.activity.setReadOnlyReconnect(false)

  const mayRead = (): boolean => visit.activity.active && visit.isSignedIn.value && !testScenarioState.blocked
  /** The talk is in sight, from the phone's copy or an earlier visit, but couldn't be read. An error in its place has a button. */
  const isUnread = (): boolean =>
    room.phase.value !== 'error' && (room.error.value !== null || conversation.restoreState.value === 'failed')

  // When the scenario can't be resolved, the session is forgotten and nothing is read. Otherwise
  // the read starts before the copy is sought: seedSnapshot notes the revision of the restore when
  // it begins, and drops the copy if that has changed by the time the phone answers.
  async function beginSession(): Promise<void> {
    if (!(await scenario.resolveTestScenarioOnce())) return arrival.forgetSession()
    writing.begin()
    void speech.readAloud.begin(readChat())
    void room.seedSnapshot()
  }

  // Voices are recovered only after the restore has settled, and nobody waits for them.
  async function readChat(): Promise<void> {
    await room.restore()
    void voice.recover()
  }

  /**
   * What was open before is shown while its story is read, also from the phone's copy: one can speak there at once. A chat that
   * is new here waits for it, though not for long, and one without a word of its teller's not at all.
   */
  async function readStory(isLive: () => boolean): Promise<void> {
    void materials.reloadStories()
    // The writing is resumed before the story is restored. Both later steps ask isLive again,
    // because the chat may have been left meanwhile; then neither the story nor the kept ending is
    // touched.
    const reading = writing
      .resume()
      .then(() => (isLive() ? story.restore(isLive) : undefined))
      .finally(() => void (isLive() && ending.release()))
    // The room becomes ready only after this function has returned, so isReady is false on a first
    // read and true when the chat is read again. A first read with a message of the user's and no
    // kept ending therefore waits here; the same chat read a second time passes at once. The catch
    // lets the chat be shown even when its story fails.
    const hasWords = conversation.messages.value.some(({ role }) => role === 'user')
    if (hasWords && !room.isReady.value && !ending.isKept.value)
      await settleWithin(reading, STORY_PATIENCE_MS, () => new Error()).catch(() => undefined)
  }

  // The chat tells the other rooms that it is left, so they forget after it.
  const forgetPerson = [
    voice.forget,
    network.disarm,
    closeSettings,
    chats.reset,
    turns.forgetSends,
    room.forget,
    visit.leaveChat,
    speech.readAloud.forget,
    story.forget,
    materials.forget,
    writing.forget,
  ]
  // The steps are taken off their rooms and called bare, so a function listed here must not rely
  // on "this". Hiding lets the room rest, so that it can be shown again, while unloading disposes
  // of it.
  const endings: Record<Ending, readonly (() => void)[]> = {
    // The phone keeps its copy before a reply is broken off: half of it would pass for the whole.
    hide: [
      network.stop,
      turns.forgetSends,
      voice.rest,
      room.keepSnapshot,
      room.rest,
      story.rest,
      writing.rest,
      arrival.forgetSession,
    ],
    // The copy comes first here, too.
    unload: [
      network.dispose,
      chats.reset,
      turns.forgetSends,
      voice.rest,
      room.keepSnapshot,
      room.dispose,
      story.rest,
      writing.rest,
      turns.stopKeepingDrafts,
    ],
    // What was spoken in the chat before goes first, or it would take along what waits in this one.
    'other-chat': [voice.forget, visit.leaveChat, conversation.interruptAutoRead, writing.leaveChat, voice.showWaiting],
    'other-user': forgetPerson,
    // All this belongs to the chat that is still open; the next one is opened after it.
    switch: [
      voice.forget,
      chats.close,
      beginFully,
      network.disarm,
      turns.forgetSends,
      visit.leaveChat,
      story.forget,
      writing.forget,
    ],
    'session-end': [...forgetPerson, arrival.endSession, testScenarioState.clear],
  }
  // Runs the steps in order without waiting for any promise. One that throws keeps those after it
  // from running.
  const end = (ending: Ending): void => endings[ending].forEach((step) => step())

  /** The chats are listed for the person whose chat is open, and for nobody while the server hasn't told who that is. */
  function readHistoryOwner(): string | null {
    // A chat still held for one account while another is signed in gives null, and so does an
    // empty session key.
    const isConfirmed = conversation.principalUserId.value === getAccountState().getAccountId()
    return (isConfirmed && visit.sessionKey()) || null
  }

  function readConnectionState(): ConnectionState {
    if (testScenarioState.active) return 'idle'
    if (!visit.isSignedIn.value) {
      if (arrival.signInState.value === 'checking') return 'loading'
      return arrival.signInState.value === 'retryable' ? 'session-error' : 'idle'
    }
    // Anything in sight counts as 'idle', even when its read has failed: with rows from the
    // phone's copy an error gives 'idle', without rows the same error gives 'history-error'.
    // Loading is asked before the error, so a new attempt doesn't show the old failure.
    if (room.isReady.value || room.rows.value.length > 0 || conversation.hasLocalInput.value) return 'idle'
    if (room.isRestoring.value || room.phase.value === 'loading') return 'loading'
    return room.phase.value === 'error' ? 'history-error' : 'idle'
  }

  /** Opens another chat, or begins one when none is named. */
  async function switchChat(chatId?: string): Promise<void> {
    // A choice made during a switch is dropped, not queued. Choosing the chat that is already open
    // only closes the list, and none of the ending steps run.
    if (room.isSwitching.value || !visit.isSignedIn.value) return
    if (chatId !== undefined && chatId === conversation.publicChatId.value) return chats.close()
    end('switch')
    await room.switchChat(chatId)
    void voice.recover()
  }

  // The sync flush runs the steps within the change of id itself; a queued watcher would run them
  // after other code had already worked with the new chat. From no chat to 'a' nothing ends. From
  // 'a' to 'b' the steps run and voices are recovered a tick later. From 'a' to none only the
  // steps run.
  const stopWatchingChat = watch(
    conversation.currentChatId,
    (chatId, previous) => {
      if (previous) end('other-chat')
      // The talk has gone on there, and what was told before still needs looking after.
      if (previous && chatId) void nextTick(voice.recover)
    },
    { flush: 'sync' },
  )
  const stopWatchingAwaited = watch(conversation.awaitedChat, (chat) => void (chat && voice.showWaiting()))
  const stopListening = getConsumerSession().subscribe(({ type }) => {
    if (type === 'session_invalidated') return end('session-end')
    const next = readLoginUserId()
    // While a stored key is exchanged for a session, nobody can say whose it is.
    if (!next) return
    // The first sign-in finds no earlier user and ends nothing. When 'a' is followed by 'b', the
    // steps run while the visit still names 'a', and only then is 'b' entered. The same user again
    // just starts the session.
    if (visit.userId.value && visit.userId.value !== next) end('other-user')
    visit.userId.value = next
    arrival.startSession()
  })

  /** Where a sign-in leads back to. */
  const ownRoute = (): string => sanitizeCreateEntryLink(`/${page.fullPath}`) ?? CREATE_TAB
  const leaveToHome = (): void => void switchTab('/pages/consume/home')

  return {
    visit,
    room,
    speech,
    turns,
    spoken,
    voice,
    deliveries,
    interview,
    materials,
    story,
    writing,
    ending,
    chats,
    signInState: arrival.signInState,
    exitTestScenario: scenario.exitTestScenario,
    fontPreference,
    isSettingsOpen,
    isReportOpen,
    ownRoute,
    leaveToHome,
    show(): void {
      // It may have been chosen in another window.
      fontPreference.value = readChatFontScale()
      void arrival.show()
    },
    hide(): void {
      closeSettings()
      chats.close()
      // Asked before the recording is left, as the notice is only for somebody whose recording was
      // being heard.
      if (voice.recording.capture.isHeard()) showToast({ text: '你离开时，录音已停止', isFailure: true })
      voice.recording.leave()
      // The steps run only if the activity reports that this call has hidden it.
      if (visit.activity.hide()) end('hide')
    },
    // The listeners go first, so that a change of chat or session caused by the steps below can't
    // set off another ending. Unlike in hide, the steps don't depend on what the activity answers.
    unload(): void {
      stopListening()
      stopWatchingChat()
      stopWatchingAwaited()
      voice.recording.leave()
      visit.activity.unload()
      end('unload')
    },
    // The size in use changes only once it has been saved. After a failure the old one stays and
    // the reason is shown.
    changeFontScale(scale: string): void {
      const saved = saveChatFontScale(scale)
      if (saved.ok) fontPreference.value = saved.data
      else showToast({ text: saved.message })
    },
    /** The way on from an error. */
    retry(): void {
      // A page that isn't active has to arrive anew, and a blocked scenario has to be resolved by
      // starting the session again, since mayRead is false until then. Only after these does the
      // sign-in decide between reading the chat and signing in.
      if (!visit.activity.active) void arrival.show()
      else if (testScenarioState.blocked) arrival.startSession()
      else void (visit.isSignedIn.value ? readChat() : arrival.ensureSignedIn())
    },
    /** Somebody taps on what the phone has kept of a story. */
    async readEnding(): Promise<void> {
      // The kept rows stay in sight when the read fails and would hide the error, so it is told in
      // a toast.
      showToast({ text: '正在读取最新状态，请稍候' })
      await readChat()
      if (room.error.value) showToast({ text: room.error.value })
    },
    // Without a session this leads to the sign-in, with the way back to this page. During a switch
    // the tap does nothing.
    openHistory(): void {
      if (!visit.isSignedIn.value) void navigateRequiringSession(ownRoute())
      else if (!room.isSwitching.value) chats.open()
    },
    openMyStories,
    switchChat,
  }
}
