/*
 * Joins the rooms of the create tab into one view for its screen and one set of operations. State
 * stays in the rooms: the view wraps their refs, so components read plain values and follow later
 * changes. Operations run the other way and hand each gesture to the room that deals with it,
 * mostly without waiting for the end. What a gesture brings about therefore returns to the screen
 * through the view, not as a result of the call.
 */
import { computed, proxyRefs } from 'vue'
import { openPage } from '@/platform/page-host'
import { testScenarioState } from '../test-scenarios/test-scenario-state'
import type { CreateTab } from './create-tab'
import { ASSISTANT_ROLES } from './screen/assistant-roles'
import { writingOperations } from './writing/writing-view'
import type { ChatHistoryOperations, ChatOperations, ChatScreenView } from './screen/screen-types'

/** What the screen shows, one record for each room: a component is drawn again only for the rooms that it reads. */
export function useScreenView(tab: CreateTab): ChatScreenView {
  const { visit, room, speech, turns, spoken, interview, story, writing, ending, chats, signInState } = tab
  const { capture } = tab.voice.recording
  const { conversation } = room
  const { readableHistory } = conversation

  // Being signed out is not enough: in any other sign-in state the room's own phase and error
  // remain in view.
  const awaitingSession = computed(
    () => !visit.isSignedIn.value && (signInState.value === 'checking' || signInState.value === 'retryable'),
  )
  // While the session is awaited, the room's phase is overruled: 'checking' gives 'loading' and
  // 'retryable' gives 'error', whatever the room itself reports.
  const phase = computed(() => {
    if (!awaitingSession.value) return room.phase.value
    return signInState.value === 'checking' ? 'loading' : 'error'
  })

  // Remains true for a settled room as long as a readable history still supplies rows. The same
  // ref also disables reading aloud in messageRead below, so both change together.
  const historyRestoring = computed(() => !room.isSettled.value || Boolean(readableHistory.value?.rows))

  // proxyRefs unwraps only the refs directly on its own object, so each nested record needs its
  // own call; without it, components would receive the refs themselves. In chatId and hasOlder the
  // readable history goes first, and because of ?? a hasOlder of false from there stands instead
  // of falling through to the conversation.
  return proxyRefs({
    conversation: proxyRefs({
      messages: room.rows,
      chatId: computed(() => readableHistory.value?.chatId ?? conversation.currentChatId.value),
      accountId: visit.userId,
      pageEpoch: computed(() => visit.activity.epoch),
      pageVisible: computed(() => visit.activity.active),
      sendRevision: conversation.sendRevision,
      phase,
      error: computed(() => (awaitingSession.value ? '暂时无法连接' : room.error.value)),
      awaitingSession,
      historyRestoring,
      historyPagingReady: computed(() => conversation.restoreState.value === 'ready'),
      hasOlder: computed(() => readableHistory.value?.hasOlder ?? conversation.hasOlder.value),
      loadingOlder: conversation.loadingOlder,
      olderError: conversation.olderError,
      deferredHistoryPrefix: conversation.deferredHistoryPrefix,
      thinkingLabel: computed(
        () => interview.label.value || (conversation.foregroundPreparing.value ? '正在连接记者' : undefined),
      ),
      assistantRole: computed(() => ASSISTANT_ROLES[conversation.activePreset.value]),
      mayBeInterview: conversation.mayBeInterview,
    }),
    person: proxyRefs({
      voiceSenderName: computed(() => room.person.value.name),
      voiceAvatarUrl: computed(() => room.person.value.avatarUrl),
    }),
    header: proxyRefs({
      historyOpen: computed(() => chats.state.visible),
      folderState: writing.generation.folderState,
      folderGenerating: writing.generation.isFolderGenerating,
      folderUnread: writing.isUnread,
      // Nobody's chats can be listed until the server has told whose chat this is.
      sessionNavigationBusy: computed(
        () =>
          room.isSwitching.value ||
          capture.isRecording.value ||
          (visit.isSignedIn.value && !conversation.principalUserId.value),
      ),
    }),
    composer: proxyRefs({
      draft: turns.composer.draft,
      draftRevision: turns.composer.draftRevision,
      inputLocked: turns.inputLocked,
      sendLocked: turns.sendLocked,
      calls: turns.composer.calls,
    }),
    focus: ending.focus,
    inputGuard: story.guardView,
    story: ending.story,
    writing: ending.writing,
    isEndingKept: ending.isKept,
    interviewEnd: interview.view,
    assessment: tab.materials.assessment.view,
    messageRead: proxyRefs({
      activeKey: speech.readAloud.activeKey,
      phase: speech.readAloud.phase,
      disabled: historyRestoring,
    }),
    recording: proxyRefs({
      inputMode: capture.inputMode,
      isRecording: capture.isRecording,
      elapsedSeconds: capture.elapsedSeconds,
      waveform: capture.waveform,
      limitReached: capture.limitReached,
      countdownSeconds: capture.recordingCountdownSeconds,
      countdownVisible: capture.recordingCountdownVisible,
    }),
    voices: proxyRefs({ playback: speech.voiceReplay.view, expandedTranscripts: spoken.expandedTranscripts }),
    fontPreference: tab.fontPreference,
    isTestScenario: computed(() => testScenarioState.active),
  })
}

/** What somebody does on the screen. */
export function screenOperations(tab: CreateTab): ChatOperations {
  const { turns, room, speech, spoken, deliveries, story } = tab
  const { recording, sending } = tab.voice
  const { conversation } = room
  // Several methods are handed over detached from their rooms, such as turns.updateDraft and
  // conversation.loadOlder, so they must not depend on this.
  return {
    retry: tab.retry,
    // The promise is dropped here as in the other void calls, so neither an outcome nor a failure
    // reaches the component through the call.
    readEnding: () => void tab.readEnding(),
    historyChats: tab.openHistory,
    openStories: tab.openMyStories,
    close: tab.leaveToHome,
    send: (text, draftRevision) => void turns.send(text, draftRevision),
    updateDraft: turns.updateDraft,
    // Receives turns.resend as its way to send again, the same function that resendRequest calls
    // directly.
    checkOutgoing: (requestId) => void conversation.checkOutgoingText(requestId, turns.resend),
    retryRequest: conversation.retryPendingTurn,
    resendRequest: (requestId) => void turns.resend(requestId),
    loadHistoryPage: conversation.loadOlder,
    historyPositioned: room.positioned,
    readMessage: speech.readAloud.readMessage,
    focusSwitchTap: () => void story.switchFocus(),
    inputGuardSend: story.sendUnsent,
    inputGuardClear: story.clearUnsent,
    inputGuardCancel: story.keepUnsent,
    assetView: story.showNoticed,
    story: story.operations,
    interviewEnd: tab.interview.run,
    assessment: tab.materials.assessment.act,
    recording: {
      toggleInputMode: recording.switchInputMode,
      // Nothing here awaits the start, so an end or a cancel can be called while it is still under
      // way. Keeping them in order is up to the recording.
      voiceStart: () => void recording.start(),
      voiceEnd: () => void recording.end(),
      voiceCancel: () => void recording.cancel(),
    },
    voices: {
      // The component passes only the id; playVoice looks up the sound in the rows.
      toggleVoicePlay: (id) => playVoice(tab, id),
      toggleVoiceTranscript: spoken.toggleTranscript,
      retryVoice: (id) => void sending.retryVoice(id),
      recoverVoice: (id) => void sending.recoverVoice(id),
      discardVoice: (id) => void sending.discardVoice(id),
    },
    deliveryRendered: deliveries.noteSeen,
    assetPresentationRendered: (presentation) => void deliveries.noteAssetShown(presentation),
    writing: writingOperations(tab.writing, room),
    exitTestScenario: tab.exitTestScenario,
    navigate: (route) => void openPage(route),
  }
}

/**
 * Looks the row up at the moment of the tap, so the address and length are those it has now, not
 * those it was drawn with. An id without a row does nothing.
 */
function playVoice({ room, speech }: CreateTab, voiceMessageId: string): void {
  const row = room.rows.value.find(({ voice }) => voice?.voiceMessageId === voiceMessageId)
  // The search already implies a voice, but find does not narrow the type of the row, so this
  // check covers both a missing row and the type.
  if (!row?.voice) return
  const { audioUrl, durationMs } = row.voice
  // The chat is taken from the row's own metadata, not from the current chat, and is undefined
  // where the row has no metadata.
  speech.voiceReplay.toggle({ voiceMessageId, chatId: row.metadata?.historyChatId, audioUrl, durationMs })
}

/**
 * The spread comes first, so the three operations below win over members of the same name in
 * chats. It copies the members once, when the operations are made.
 */
export const historyOperations = ({ chats, isSettingsOpen, switchChat }: CreateTab): ChatHistoryOperations => ({
  ...chats,
  selectChat: (chatId) => void switchChat(chatId),
  // Passes no chat id, which is what sets it apart from selectChat. Handing over switchChat itself
  // would let an argument of the caller, such as a click event, arrive as the id.
  newChat: () => void switchChat(),
  // Without void the arrow function would return the assigned true.
  openSettings: () => void (isSettingsOpen.value = true),
})
