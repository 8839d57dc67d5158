import { computed, nextTick, shallowRef } from 'vue'
import { getAccountState } from '@/features/account/account-state'
import type { CreateChatConversationOptions } from '../../chat/conversation/conversation-types'
import type { ChatDisplayMessage } from '../../chat/messages/display-message'
import { readChatPointer } from '../../chat/records/chat-pointer'
import { createChatWindowScope, type ChatWindowTarget } from '../../chat/records/chat-window-scope'
import { createRequestRunner } from '../../chat/requests/request-runner'
import { createChatHistoryCache } from '../../chat/support/chat-history-cache'
import { createChatRestoreController, type RestoreSession } from '../../chat/support/chat-restore-controller'
import { useCreateChatConversation } from '../../chat/use-create-chat-conversation'
import { pageChatApi, scenarioOwnerOf, testScenarioState } from '../../test-scenarios/test-scenario-state'
import type { Visit } from '../visit/visit'
import { chatPhaseOf, type TalkStanding } from './chat-phase'
import { createChatPerson } from './chat-person'
import { createConversationSnapshotCache, type SnapshotScope } from './conversation-snapshots'
import { useDisplayedRows, type EarlyHistory, type RowSource } from './displayed-rows'

const UNREADABLE = '暂时无法读取对话'

/** What the conversation tells other rooms. */
export type ConversationListeners = Pick<
  CreateChatConversationOptions,
  | 'autoRead'
  | 'isSpeaking'
  | 'mapHistoryItem'
  | 'onAssessment'
  | 'onCreationMessageIdentity'
  | 'onCreationTask'
  | 'onLoopAnswerIdentity'
  | 'onRecoverySettled'
  | 'onTurnEnd'
>

export interface ConversationRoomOptions {
  listeners?: ConversationListeners
  rowSources?: readonly RowSource[]
  /** Keeps the room in an early history that the sources will need. */
  prepareEarly?: (rows: readonly ChatDisplayMessage[], history: EarlyHistory) => readonly ChatDisplayMessage[]
  /** What the end of the talk tells of its story, for the phone's copy. */
  readEnding?: () => unknown
  /** A chat has been read and is about to be shown. */
  onRestored?: (isLive: () => boolean) => Promise<void>
}

export type ConversationRoom = ReturnType<typeof createConversationRoom>

/** Which chat the page shows, how far it is read, and what of it the phone keeps for the next visit. */
export function createConversationRoom(visit: Visit, options: ConversationRoomOptions = {}) {
  const standing = shallowRef<TalkStanding>('unknown')
  const isSwitching = shallowRef(false)
  const error = shallowRef<string | null>(null)
  /** How the story of the open chat stood at the last visit; null once that is read anew. */
  const keptEnding = shallowRef<unknown>(null)
  const isReady = computed(() => standing.value === 'read')
  const windowScope = createChatWindowScope()
  const snapshots = createConversationSnapshotCache()
  const { person, resolveOwner } = createChatPerson(visit)

  const requests = createRequestRunner()

  const conversation = useCreateChatConversation({
    ...options.listeners,
    delivery: pageChatApi,
    requests,
    windowScope,
    historySessionScope: visit.sessionKey,
    // A copy holds more of the talk than its newest page does.
    presentRecentBeforePrefix: () => standing.value === 'unknown' || standing.value === 'new',
    principalKeyResolver: resolveOwner,
    onUnavailable: () => void (error.value = UNREADABLE),
  })
  const restoring = createChatRestoreController({
    conversation,
    windowScope,
    page: visit.activity,
    session: readRestoreSession,
    cache: createChatHistoryCache,
    onLoading: beginAnew,
    onReady: present,
    onError: () => fail(),
  })
  const rows = useDisplayedRows(conversation, options.rowSources, options.prepareEarly)
  const phase = computed(() =>
    chatPhaseOf({
      rows: rows.value,
      standing: standing.value,
      error: error.value,
      hasLocalInput: conversation.hasLocalInput.value,
    }),
  )

  const readOwnerId = (): string => scenarioOwnerOf(getAccountState().getAccountId() ?? '')

  function shownTarget(): ChatWindowTarget | null {
    const ownerId = readOwnerId()
    return ownerId ? windowScope.read(ownerId) : null
  }

  function readRestoreSession(): RestoreSession | undefined {
    const key = visit.sessionKey()
    const ownerId = readOwnerId()
    return key && ownerId ? { key, ownerId, cacheHistory: !testScenarioState.active } : undefined
  }

  /** The chat of the window is about to be read. What is known of it stays meanwhile, and can be answered as before. */
  function beginAnew(): void {
    if (phase.value === 'error') error.value = null
    const isNew = shownTarget()?.kind === 'new'
    const isOther = standing.value === 'read' && !conversation.isInTalk(expectedChat().chatId)
    if (isNew) standing.value = 'new'
    else if (isOther || standing.value === 'new') standing.value = 'unknown'
  }

  function fail(text = UNREADABLE): void {
    error.value = text
    // A new chat needs no reading, so a failed read doesn't matter. All other errors are shown.
    if (standing.value === 'new' && text !== UNREADABLE) standing.value = 'unknown'
  }

  async function present(isLive: () => boolean): Promise<void> {
    await nextTick()
    if (isLive()) await options.onRestored?.(isLive)
    if (!isLive()) return
    error.value = null
    standing.value = 'read'
    // Its questions weren't read on while the page was left.
    if (conversation.creationDeliveryRestore.value?.status === 'unknown') void conversation.refreshDeliveries()
    keepSnapshot()
  }

  function keepSnapshot(): void {
    const scope = { ownerId: conversation.principalUserId.value, chatId: conversation.publicChatId.value ?? '' }
    // Somebody can go on talking behind a history that couldn't be read again.
    const hasWords = isReady.value || conversation.hasLocalInput.value
    if (!hasWords) return
    const reserved = new Set(rows.value.filter((row) => row.materialCountReserved).map(({ id }) => id))
    // The talk may just have gone on in another chat, which holds hardly a word yet.
    const talk = [...conversation.historyPrefixMessages.value, ...conversation.messages.value]
    const shown = talk.map((row) => (reserved.has(row.id) ? { ...row, materialCountReserved: true } : row))
    void snapshots.write(scope, shown, options.readEnding?.())
  }

  function leaveTalk(): void {
    restoring.reset()
    standing.value = 'unknown'
    error.value = null
    keptEnding.value = null
  }

  /** The chat that is going to be opened, as far as the phone can tell. */
  function expectedChat(): SnapshotScope {
    const ownerId = readOwnerId()
    const target = shownTarget()
    if (target) return { ownerId, chatId: target.kind === 'chat' ? target.chatId : '' }
    const pointer = ownerId ? readChatPointer(ownerId) : null
    return { ownerId, chatId: pointer?.rootChatId ?? pointer?.chatId ?? '' }
  }

  /** Shows the last words of the chat while the server is being asked. */
  async function seedSnapshot(): Promise<void> {
    const isSameVisit = visit.captureVisit()
    const { revision } = restoring
    const scope = expectedChat()
    const { items, ending } = await snapshots.read(scope)
    const isStillMeant = expectedChat().chatId === scope.chatId && restoring.revision === revision
    const openChat = conversation.publicChatId.value
    if (!isSameVisit() || !isStillMeant || (openChat && openChat !== scope.chatId)) return
    if (!conversation.seed(items, scope.ownerId, scope.chatId)) return
    // The first message of a chat has no copy while it waits for its reply. It comes from its record.
    if (!scope.chatId || conversation.messages.value.length === 0) return
    standing.value = 'kept'
    keptEnding.value = ending ?? null
  }

  /** Leaves the chat for another one, or for a new one when none is named. */
  async function switchChat(chatId?: string): Promise<void> {
    isSwitching.value = true
    leaveTalk()
    const { revision } = restoring
    const isLive = (): boolean => restoring.revision === revision && visit.activity.active
    try {
      const opened = chatId === undefined ? conversation.createIndependentChat() : conversation.resumeChat(chatId)
      beginAnew()
      void seedSnapshot()
      if ((await opened) === 'applied' && isLive()) await present(isLive)
    } catch {
      if (isLive()) fail()
    } finally {
      isSwitching.value = false
    }
  }

  return {
    conversation,
    /** All reads of the page keep to the same few slots. */
    requests,
    windowScope,
    person,
    rows,
    phase,
    error,
    /** The chat has been read, or couldn't be. */
    isSettled: computed(() => isReady.value || error.value !== null),
    isReady,
    isSwitching,
    isRestoring: restoring.pending,
    /** Drops a restore that belongs to another session or window. */
    sync: restoring.sync,
    positioned: restoring.positioned,
    /** Reads the chat; a restore that is under way for this visit is joined. */
    restore: restoring.start,
    seedSnapshot,
    keepSnapshot,
    keptEnding,
    /** The story has been read, so its copy has nothing more to say. */
    dropEnding: (): void => void (keptEnding.value = null),
    switchChat,
    beginAnew,
    fail,
    /** The page is covered: what can go on without it does. */
    rest: (): void => conversation.interruptStream('page-hide'),
    /** Nobody who comes next may see anything of this. */
    forget(): void {
      conversation.leaveOwner()
      leaveTalk()
      beginAnew()
    },
    dispose(): void {
      restoring.reset()
      conversation.dispose()
    },
  }
}
