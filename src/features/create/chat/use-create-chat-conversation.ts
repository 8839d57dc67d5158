import { computed, toRef } from 'vue'
import { createAdmissionReading } from './conversation/admission-read'
import { mayBeInterview, rememberM1Export } from './conversation/chat-state'
import { createChatTarget } from './conversation/chat-target'
import type {
  ConversationOperations,
  ConversationValues,
  CreateChatConversation,
  CreateChatConversationOptions,
} from './conversation/conversation-types'
import { createConversationTask } from './conversation/creation-task'
import { createTurnEntry } from './conversation/enter-turn'
import { createChatSearch } from './conversation/find-chat'
import { createTurnFinish } from './conversation/finish'
import { createChatHistory } from './conversation/history'
import { createHistoryPrefix } from './conversation/history-prefix'
import { createHistoryReading } from './conversation/history-read'
import { createConversationInput } from './conversation/input'
import { createInputDiscovery } from './conversation/input-discovery'
import { createInputEnds } from './conversation/input-ends'
import { createInterruption } from './conversation/interrupt'
import { createTurnJournal } from './conversation/journal'
import { createMessageIdentities } from './conversation/message-identity'
import { createTurnObservation, type ObserveTurn } from './conversation/observe'
import { createOlderPages } from './conversation/older-pages'
import { createRecoveryReport } from './conversation/recovery-report'
import { createChatRefresh } from './conversation/refresh'
import { createReplyReading } from './conversation/reply-stream'
import { createTurnResending } from './conversation/resend'
import { createChatRestore } from './conversation/restore'
import { createTurnSending } from './conversation/send'
import { createSendFailure } from './conversation/send-failure'
import { createConversationCore, isPreparingForeground, type ConversationCore } from './conversation/state'
import { createChatSwitch } from './conversation/switch-chat'
import { createTurnEnds } from './conversation/turn-ends'
import { createTurnEntries } from './conversation/turn-entries'
import { createTurnIntents } from './conversation/turn-intents'
import { createTurnRows } from './conversation/turn-rows'
import { createConversationTurns } from './conversation/turns'
import { turnMatchesProposal } from './history/proposal-ref'
import { runDetached } from './requests/detached'

/**
 * Holds the conversation of one chat page: its rows, its sending, and all that has to survive a bad connection. The parts
 * know each other only through what they are given here.
 */
export function useCreateChatConversation(options: CreateChatConversationOptions): CreateChatConversation {
  const core = createConversationCore(options)
  return { ...conversationValues(core), ...conversationOperations(core) }
}

function conversationOperations(core: ConversationCore): ConversationOperations {
  const { state, options } = core
  const target = createChatTarget(core, (chat, chatId) => task.apply(chat, { chatId, live: false }))
  const entries = createTurnEntries(core)
  const rows = createTurnRows(core, entries, target)
  const input = createConversationInput(core, {
    beforeInput: () => inputEnds.beforeInput(),
    onExpired: (token) => inputEnds.onExpired(token),
    onIdle: (token) => inputEnds.onIdle(token),
  })
  const turns = createConversationTurns(core, { entries, rows, target, input })
  const journal = createTurnJournal(core, { entries, rows, target })
  const history = createChatHistory(core, journal)
  const prefix = createHistoryPrefix(core, history, target)
  const task = createConversationTask(core, { input, entries, restore: () => restoring.restore(), leaveTurns })
  const identities = createMessageIdentities(core, input)
  const reportRecovery = createRecoveryReport(core, entries, history)
  const tellTurnEnd = createTurnEnds(core)
  const finishTurn = createTurnFinish(core, {
    entries,
    rows,
    turns,
    target,
    history,
    task,
    identities,
    reportRecovery,
    tellTurnEnd,
  })
  const observeTurn: ObserveTurn = createTurnObservation(core, { entries, rows, turns, history, finishTurn })
  const inputEnds = createInputEnds(core, { entries, rows, turns, observeTurn })
  const intents = createTurnIntents(core, target, turns)
  const interrupt = createInterruption(core, { entries, rows, turns, input })
  const discover = createInputDiscovery(core, { entries, turns, journal, intents, observeTurn })
  const restoring = createChatRestore(core, {
    input,
    entries,
    rows,
    target,
    journal,
    history,
    prefix,
    task,
    findChat: createChatSearch(core, { target, history, journal, turns }),
    startRead: createHistoryReading(core, history),
    observeTurn,
    discover,
    leaveOwner,
  })
  const sending = createTurnSending(core, {
    entries,
    rows,
    turns,
    target,
    input,
    task,
    intents,
    enterTurn: createTurnEntry(core, { entries, turns, target }),
    readAdmission: createAdmissionReading(core, { entries, rows, turns }),
    readReply: createReplyReading(core, { entries, rows, turns, finishTurn, observeTurn }),
    takeFailure: createSendFailure(core, { entries, turns, observeTurn }),
  })

  /** The turns of the chat that is left. Their replies find their way into the history by themselves. */
  function leaveTurns(): void {
    input.clearDeadline()
    input.renew()
    state.pendingRequestId = null
    turns.clearAwaited()
    runDetached(() => options.autoRead?.interrupt('stream-interrupt'))
  }

  function leaveOwner(): void {
    interrupt('stream-interrupt')
    leaveTurns()
    entries.dropAll()
    task.reset()
    core.resetChat()
    state.pointer = null
    state.defaultDraftResolution = null
    state.isRestoredOnce = false
  }

  return {
    restore: restoring.restore,
    takeInitialAutoReadTarget: restoring.takeInitialAutoReadTarget,
    currentRestoreVersion: () => state.restoreVersion,
    ...createChatSwitch(core, {
      target,
      task,
      findUnsentConversation: journal.findUnsentConversation,
      interrupt,
      leaveTurns,
      restore: () => restoring.restore(),
    }),
    seed: history.seed,
    leaveOwner() {
      leaveOwner()
      state.owner = ''
      state.readable = null
      state.restoreState = 'idle'
      state.restoreVersion += 1
    },
    dispose() {
      interrupt('dispose')
      leaveTurns()
      task.reset()
      entries.dropAll()
      identities.dispose()
      state.restoreVersion += 1
      state.isDisposed = true
    },

    ...sending,
    beginInputIntent: input.begin,
    isInputIntentSelected: input.isSelected,
    isInputIntentCurrent: input.isCurrent,
    currentInputToken: () => state.inputToken,
    withInputDeadline: input.withDeadline,
    ensureInputChat: (token) => target.ensureOpenChat(() => !state.isDisposed && token === state.inputToken),
    createWriteLease: input.createWriteLease,
    noteInputDispatch: input.noteDispatch,
    noteSent: () => void (state.sendRevision += 1),
    hasUnsentTextForInput: (token) =>
      entries.all().some((entry) => entry.inputToken === token && entry.turn.state === 'not_sent'),
    submissionFor: (clientRequestId) => entries.get(clientRequestId)?.postAttempted ?? false,
    interruptStream: interrupt,
    tellTurnEnd,
    interruptAutoRead: () => runDetached(() => options.autoRead?.interrupt('voice-start')),

    isForegroundWritingProposal: (proposal) =>
      entries.all().some((entry) => {
        return entries.isForeground(entry) && entry.receipt && turnMatchesProposal(entry.receipt, proposal)
      }),
    onSentMessageIdentity: identities.listen,
    awaitSentMessageIdentity: identities.await,
    ...createTurnResending(core, {
      entries,
      rows,
      turns,
      journal,
      intents,
      discover,
      observeTurn,
      send: sending.send,
    }),

    clearPointsRequirement: () => void (state.pointsRequirement = null),
    rememberM1Export: (value) => rememberM1Export(state, value),
    refreshPendingVoicePreset: task.refreshPreset,
    refreshLatest: createChatRefresh(core, { history, journal, target, task, observeTurn }),
    loadOlder: createOlderPages(core, history, prefix),
    applyCreationDeliveryRead: history.applyDeliveryRead,
    captureStoryCardProjectionToken: () => state.storyCardToken,
    restoreStoryCards: history.restoreCards,
  }
}

/** What the page watches. */
function conversationValues(core: ConversationCore): ConversationValues {
  const { state, options } = core
  const { windowScope } = options
  return {
    messages: toRef(state, 'messages'),
    readableHistory: computed(() => (state.readable?.isCurrent() ? state.readable : null)),
    historyPrefixMessages: toRef(state, 'prefixMessages'),
    deferredHistoryPrefix: toRef(state, 'isPrefixDeferred'),
    historyPrefixHasOlder: toRef(state, 'prefixHasOlder'),
    hasOlder: computed(() => state.olderCursor !== null || state.prefixHasOlder),
    loadingOlder: toRef(state, 'isLoadingOlder'),
    olderError: toRef(state, 'olderError'),
    creationDeliveryRestore: toRef(state, 'creationDeliveryRestore'),

    foregroundAdopting: toRef(state, 'foregroundAdopting'),
    foregroundPreparing: computed(() => isPreparingForeground(core)),
    creationTask: computed(() => (state.creationTaskChatId === core.chatId() ? state.creationTask : null)),

    activePreset: toRef(state, 'activePreset'),
    mayBeInterview: computed(() => mayBeInterview(state)),
    interviewPresetVersion: toRef(state, 'interviewPresetVersion'),
    assetCuratorAvailable: toRef(state, 'assetCuratorAvailable'),
    m2Available: toRef(state, 'm2Available'),
    assetProgressComplete: toRef(state, 'assetProgressComplete'),
    planProgressComplete: toRef(state, 'planProgressComplete'),
    m1Export: toRef(state, 'm1Export'),
    pointsRequirement: toRef(state, 'pointsRequirement'),
    storyCreateQuota: toRef(state, 'storyCreateQuota'),

    sendRevision: toRef(state, 'sendRevision'),
    hasLocalInput: computed(() => state.localInputToken !== null),
    isAIThinking: toRef(state, 'isAIThinking'),
    isBackendTurnPending: computed(() => state.pendingRequestId !== null),
    turnRecoveryState: computed(() => recoveryStateOf(core)),

    restoreState: toRef(state, 'restoreState'),
    principalUserId: toRef(state, 'owner'),
    publicChatId: computed(core.publicChatId),
    currentChatId: computed(core.chatId),
    currentConversationId: computed(() => state.pointer?.conversationId ?? null),
    previousChatId: computed(() => (state.owner && windowScope?.read(state.owner)?.previousChatId) || null),
    defaultDraftKey: core.defaultDraftKey,
    defaultDraftResolution: toRef(state, 'defaultDraftResolution'),
  }
}

function recoveryStateOf({ state }: ConversationCore): 'idle' | 'confirming' | 'failed' {
  if (state.pendingRequestId === null) return 'idle'
  const { status } = state.messages.find((row) => row.status?.requestId === state.pendingRequestId) ?? {}
  if (status?.kind === 'unavailable' || status?.kind === 'failed') return 'failed'
  return status?.busy ? 'confirming' : 'idle'
}
