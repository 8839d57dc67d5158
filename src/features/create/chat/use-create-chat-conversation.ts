/*
 * Builds one chat conversation by wiring many parts to a single core, whose `state` holds what
 * they share. The operations are made first, since they also yield the rows; the watched values
 * are then computed from that state and those rows. Parts that need each other in a circle are
 * joined by callbacks that look up the later part only when called. Leaving an owner and disposing
 * both interrupt the running turn before they clear local state, and both raise `restoreVersion`,
 * so that work which captured the older number can tell it is outdated.
 */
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
import { createConversationTask } from './conversation/conversation-task'
import { createErrands, type Errands } from './conversation/errands'
import { createChatSearch } from './conversation/find-chat'
import { createTurnFinish } from './conversation/finish'
import { createChatHistory } from './conversation/history'
import { createHistoryPrefix } from './conversation/history-prefix'
import { createHistoryReading } from './conversation/history-read'
import { createConversationInput } from './conversation/input'
import { createInputEnds, createInterruption } from './conversation/interrupt'
import { createMessageIdentities } from './conversation/message-identity'
import { createTurnObservation, type ObserveMessage } from './conversation/observe'
import { createOlderPages } from './conversation/older-pages'
import { createMessageOutcomes } from './conversation/outcomes'
import { createMessageRecovery } from './conversation/message-recovery'
import { createChatRefresh } from './conversation/refresh'
import { createReplyReading } from './conversation/reply-stream'
import { createTurnResending } from './conversation/resend'
import { createChatRestore } from './conversation/restore'
import { createTurnSending } from './conversation/send'
import { createConversationCore, isPreparingForeground, type ConversationCore } from './conversation/state'
import { createChatSwitch } from './conversation/switch-chat'
import { createTurnEnds } from './conversation/turn-ends'
import { turnMatchesProposal } from './history/proposal-ref'
import { standingOf } from './ledger/standing'
import type { Rows } from './messages/row-list'
import { runDetached } from './requests/detached'

/**
 * Holds the conversation of one chat page: its rows, its sending, and all that has to survive a bad connection. The parts
 * know each other only through what they are given here.
 */
export function useCreateChatConversation(options: CreateChatConversationOptions): CreateChatConversation {
  const core = createConversationCore(options)
  // `rows` is split off so that it doesn't end up in the returned object. conversationValues wraps
  // it as `messages` and also reads it for the recovery state.
  const { rows, ...operations } = conversationOperations(core)
  return { ...conversationValues(core, rows), ...operations }
}

/**
 * The order of the constants matters. A part that is handed over directly has to exist already,
 * while one made further down is reached through an arrow function. None of those arrows may be
 * called while this function is still wiring, because reading a `const` before its own line has
 * run throws.
 */
function conversationOperations(core: ConversationCore): ConversationOperations & Pick<Errands, 'rows'> {
  const { state, options } = core
  // `recovery` is built from `target`, and `task` from the errands, which need `target` too. The
  // circle can therefore be closed only by looking both up at the time of the call.
  const target = createChatTarget(core, {
    applyCreationTask: (chat, chatId) => task.apply(chat, { chatId, live: false }),
    bindWaiting: (place, pointer) => recovery.bindWaiting(place, pointer),
    freeTexts: (chatId) => recovery.freeTexts(chatId),
  })
  const errands = createErrands(core, target)
  // `inputEnds` comes much later because it needs the outcomes, and those are given `input`. Hence
  // the three arrows.
  const input = createConversationInput(core, {
    beforeInput: () => inputEnds.beforeInput(),
    onExpired: (token) => inputEnds.onExpired(token),
    onIdle: (token) => inputEnds.onIdle(token),
  })
  const tellTurnEnd = createTurnEnds(core, {
    closeGap() {
      // The refresh is started but not waited for, and only when the history reports a gap. The
      // prefix looks on in either case, without knowing how the refresh ends.
      if (history.hasGap()) void refreshLatest()
      prefix.lookOn()
    },
    showAnswered: () => prefix.showAnswered(),
  })
  const outcomes = createMessageOutcomes(core, { errands, target, input, tellTurnEnd })
  const history = createChatHistory(core, target)
  const prefix = createHistoryPrefix(core, history, target)
  const task = createConversationTask(core, { input, errands, moveOn: (mayGo) => restoring.moveOn(mayGo) })
  const identities = createMessageIdentities(core, input)
  const finishTurn = createTurnFinish(core, { errands, outcomes, target, history, task, identities, tellTurnEnd })
  const observe: ObserveMessage = createTurnObservation(core, { errands, outcomes, history, finishTurn })
  const inputEnds = createInputEnds(core, { errands, outcomes, observe })
  const interrupt = createInterruption(core, { errands, outcomes, input })
  const recovery = createMessageRecovery(core, { errands, outcomes, target, task, observe, tellTurnEnd })
  // `leaveOwner` and `leaveTurns` can be handed over above their own text because function
  // declarations are hoisted. Their bodies use constants such as `interrupt` and `outcomes`, which
  // are set by the time a restore calls them.
  const restoring = createChatRestore(core, {
    input,
    errands,
    target,
    history,
    prefix,
    task,
    findChat: createChatSearch(core, { target, history, recovery }),
    startRead: createHistoryReading(core, history, target),
    recovery,
    leaveOwner,
    leaveTurns,
  })
  const sending = createTurnSending(core, {
    errands,
    outcomes,
    target,
    input,
    task,
    recovery,
    observe,
    readAdmission: createAdmissionReading(core, { errands, outcomes }),
    readReply: createReplyReading(core, { errands, outcomes, finishTurn, observe }),
    // Passing `refreshLatest` itself would throw here, as its `const` follows only after this
    // call. The arrow puts off the lookup.
    refreshLatest: () => refreshLatest(),
  })

  const refreshLatest = createChatRefresh(core, { history, prefix, target, task, recovery })

  /** The turns of the chat that is left. Their replies find their way into the history by themselves. */
  function leaveTurns(): void {
    input.clearDeadline()
    input.renew()
    // With this at null, `isBackendTurnPending` turns false and `turnRecoveryState` falls back to
    // 'idle', whatever status the rows still carry.
    state.pendingRequestId = null
    outcomes.stopAwaiting()
    // Detached, so that leaving doesn't wait for the reading to stop. Without an `autoRead` option
    // nothing happens.
    runDetached(() => options.autoRead?.interrupt('stream-interrupt'))
  }

  // Clears what belongs to the person, but leaves `owner`, `restoreState` and `restoreVersion`
  // alone, since a restore uses this function as well. The interruption comes first because it
  // works with the errands, which `dropAll` then removes.
  function leaveOwner(): void {
    interrupt('stream-interrupt')
    leaveTurns()
    prefix.stopLooking()
    errands.dropAll()
    task.reset()
    core.resetChat()
    target.leaveTalk()
    state.defaultDraftResolution = null
    state.isRestoredOnce = false
  }

  /** The page is covered. A text that its writer has just sent still leaves; only reading aloud ends at once then. */
  async function rest(): Promise<void> {
    // Only a text at the step 'sending' earns the delay. In any other case the interruption below
    // follows at once.
    if (outcomes.awaited()?.step === 'sending') {
      // A restore, a new input or another interruption during the wait changes one of these three
      // values. The late 'page-hide' is then dropped, as it could otherwise hit a turn that began
      // after the page came back.
      const isStillAway = core.capture('restoreVersion', 'inputToken', 'interruptEpoch')
      runDetached(() => options.autoRead?.interrupt('page-hide'))
      await input.settled()
      if (!isStillAway()) return
    }
    interrupt('page-hide')
  }

  return {
    rows: errands.rows,
    restore: restoring.restore,
    takeInitialAutoReadTarget: restoring.takeInitialAutoReadTarget,
    // A function rather than a value, so that the caller reads the number of the moment and not
    // the one from the time of wiring.
    currentRestoreVersion: () => state.restoreVersion,
    isInTalk: core.isInTalk,
    ...createChatSwitch(core, {
      target,
      task,
      findUnsentConversation: recovery.findUnsentConversation,
      interrupt,
      leaveTurns,
      restore: () => restoring.restore(),
    }),
    seed: history.seed,
    // The call inside reaches the function declared above, not this method, since a method name in
    // an object literal makes no variable. What is added here is forgetting who the owner was.
    leaveOwner() {
      leaveOwner()
      state.owner = ''
      state.readable = null
      state.restoreState = 'idle'
      // Raised so that a check captured with `restoreVersion` under the former owner no longer
      // holds.
      state.restoreVersion += 1
    },
    // Ends the conversation for good. Once `isDisposed` is set, the check that `ensureInputChat`
    // hands over answers false whatever the token is.
    dispose() {
      interrupt('dispose')
      leaveTurns()
      prefix.stopLooking()
      task.reset()
      errands.dropAll()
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
    // The condition goes along as a function so that it can be asked again after a wait. It fails
    // as soon as another input has taken over the token or the page is disposed.
    ensureInputChat: (token) => target.ensureOpenChat(() => !state.isDisposed && token === state.inputToken),
    createWriteLease: input.createWriteLease,
    noteInputDispatch: input.noteDispatch,
    // A plain counter: going from 3 to 4 is enough to wake whoever watches `sendRevision`, even if
    // nothing else has changed.
    noteSent: () => void (state.sendRevision += 1),
    // Tied to one input: an unsent errand of another token doesn't count, nor does one of this
    // token whose turn stands at anything but 'unsent'.
    hasUnsentTextForInput: (token) =>
      errands.all().some((errand) => errand.inputToken === token && standingOf(errand.turn) === 'unsent'),
    // False has two meanings here: there is no errand with this id, or there is one that is still
    // unsent.
    submissionFor(clientRequestId) {
      const errand = errands.find(clientRequestId)
      return errand !== undefined && standingOf(errand.turn) !== 'unsent'
    },
    // Only 'page-hide' takes the way through `rest`, which may wait for a text to leave. Other
    // reasons interrupt at once. The caller gets no promise in either case.
    interruptStream: (reason) => void (reason === 'page-hide' ? rest() : interrupt(reason)),
    async takeBackVoice(voiceMessageId) {
      // Captured before the wait. Afterwards the answer is true only if `takeBack` gave undefined
      // and owner and chat are still the same, so a success that arrives after a switch of chats
      // counts as false.
      const isCurrent = core.capture('owner', 'chat')
      return (await recovery.takeBack(voiceMessageId, isCurrent, { medium: 'voice' })) === undefined && isCurrent()
    },
    tellTurnEnd,
    interruptAutoRead: () => runDetached(() => options.autoRead?.interrupt('voice-start')),

    isForegroundWritingProposal: (proposal) =>
      errands.all().some((errand) => {
        // The proposal is compared with the errand's receipt, so an errand that has none yet can't
        // match, even in the foreground.
        return errands.isForeground(errand) && errand.receipt && turnMatchesProposal(errand.receipt, proposal)
      }),
    onSentMessageIdentity: identities.listen,
    awaitSentMessageIdentity: identities.await,
    ...createTurnResending(core, { errands, outcomes, recovery, observe, send: sending.send, refreshLatest }),

    clearPointsRequirement: () => void (state.pointsRequirement = null),
    rememberM1Export: (value) => rememberM1Export(state, value),
    refreshPendingVoicePreset: task.refreshPreset,
    refreshLatest,
    // Does nothing without a chat. The chat id and the check are taken in the same step, so both
    // speak of the same chat.
    async refreshDeliveries() {
      const chatId = core.chatId()
      if (chatId) await history.refreshDeliveries(chatId, core.capture('owner', 'chat', 'restoreVersion'))
    },
    loadOlder: createOlderPages(core, history, prefix, recovery),
    applyCreationDeliveryRead: history.applyDeliveryRead,
    captureStoryCardProjectionToken: () => state.storyCardToken,
    restoreStoryCards: history.restoreCards,
  }
}

/** What the page watches. */
function conversationValues(core: ConversationCore, rows: Errands['rows']): ConversationValues {
  const { state, options } = core
  const { windowScope } = options
  return {
    messages: computed({
      get: () => rows.value,
      // Writing to `messages` doesn't replace the list. Only rows with `voice` are taken over, and
      // only where the history already has their id; nothing is added, removed or reordered. With
      // a, b and c in the history, writing a changed text row a and a changed voice row b alters b
      // alone.
      set(next) {
        const spoken = new Map(next.filter(({ voice }) => voice).map((row) => [row.id, row]))
        state.history = state.history.map((row) => spoken.get(row.id) ?? row)
      },
    }),
    readableHistory: computed(() => (state.readable?.isCurrent() ? state.readable : null)),
    historyPrefixMessages: toRef(state, 'prefixMessages'),
    deferredHistoryPrefix: toRef(state, 'isPrefixDeferred'),
    historyPrefixHasOlder: toRef(state, 'prefixHasOlder'),
    hasOlder: computed(() => state.olderCursor !== null || state.prefixHasOlder),
    loadingOlder: toRef(state, 'isLoadingOlder'),
    olderError: toRef(state, 'olderError'),
    creationDeliveryRestore: toRef(state, 'creationDeliveryRestore'),

    foregroundAdopting: toRef(state, 'foregroundAdopting'),
    foregroundPreparing: computed(() => state.foregroundAdopting || isPreparingForeground(core)),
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
    turnRecoveryState: computed(() => recoveryStateOf(core, rows.value)),

    restoreState: toRef(state, 'restoreState'),
    principalUserId: toRef(state, 'owner'),
    publicChatId: computed(core.publicChatId),
    currentChatId: computed(core.chatId),
    awaitedChat: toRef(state, 'awaited'),
    currentConversationId: computed(() => state.pointer?.conversationId ?? null),
    previousChatId: computed(() => (state.owner && windowScope?.read(state.owner)?.previousChatId) || null),
    defaultDraftKey: core.defaultDraftKey,
    defaultDraftResolution: toRef(state, 'defaultDraftResolution'),
  }
}

/**
 * Looks for the row whose status names the pending request. If r1 is pending and no row mentions
 * it, the answer is 'idle'; a busy status gives 'confirming', and 'unavailable' or 'failed' gives
 * 'failed'.
 */
function recoveryStateOf({ state }: ConversationCore, rows: Rows): 'idle' | 'confirming' | 'failed' {
  if (state.pendingRequestId === null) return 'idle'
  // The empty object lets the destructuring work when no row is found; `status` is then undefined.
  const { status } = rows.find((row) => row.status?.requestId === state.pendingRequestId) ?? {}
  // Asked before `busy`, so a status that is both failed and busy counts as failed.
  if (status?.kind === 'unavailable' || status?.kind === 'failed') return 'failed'
  return status?.busy ? 'confirming' : 'idle'
}
