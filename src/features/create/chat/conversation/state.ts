import { shallowReactive } from 'vue'
import { createUuid } from '@/platform/random'
import type { StoryCard } from '../api/chat-records'
import type { ChatCreationTask } from '../history/creation-task'
import type { InterviewExport } from '../history/interview-export'
import type { WelcomeMessage } from '../history/welcome-message'
import type { ChatDisplayMessage } from '../messages/display-message'
import { chatsOfTalk, type ChatPointer } from '../records/chat-pointer'
import { DEFAULT_DRAFT_PREFIX } from '../records/composer-draft'
import type { PendingTurn } from '../records/pending-turns'
import { runDetached } from '../requests/detached'
import { createRequestRunner, type RequestRunner } from '../requests/request-runner'
import type {
  CreateChatConversationOptions,
  DeliveryRestore,
  PointsRequirement,
  ReadableHistory,
  RestoreState,
} from './conversation-types'

export interface AwaitedChat extends Pick<ChatPointer, 'chatId' | 'rootChatId' | 'earlier'> {
  ownerId: string
  turns: readonly PendingTurn[]
}

/** What belongs to the open chat. It begins anew with every other one. */
const freshChat = () => ({
  /** The messages that the server has told, or whose end was told to this page. */
  history: [] as readonly ChatDisplayMessage[],

  /** An earlier visit's chat with the messages that only this phone knows, until the server has told how they stand. */
  awaited: null as AwaitedChat | null,

  // Written by the history.
  welcome: null as WelcomeMessage | null,
  isWelcomeHidden: false,
  /** The next older page ends before this message. */
  olderCursor: null as number | null,
  /** Up to here the list has no gap. Only pages move it: what was said on this phone may come after something unread. */
  readThrough: 0,
  olderError: null as string | null,

  // Written by the chats that this one continues.
  /** Names what they were read for. */
  prefixKey: null as string | null,
  prefixMessages: [] as readonly ChatDisplayMessage[],
  prefixHasOlder: false,
  /** Their newest page waits until the list asks for it. */
  isPrefixDeferred: false,

  // Written by the story cards.
  extraCards: [] as readonly StoryCard[],
  storyCreateQuota: undefined as unknown,

  // Written by the chat's state.
  activePreset: '',
  interviewPresetVersion: '',
  assetCuratorAvailable: false,
  m2Available: null as boolean | null,
  assetProgressComplete: false,
  planProgressComplete: false,
  m1Export: null as InterviewExport | null,
  pointsRequirement: null as PointsRequirement | null,
})

const freshConversation = () => ({
  ...freshChat(),

  // Written by the restore.
  owner: '',
  restoreState: 'idle' as RestoreState,
  /** Before the first restore there are at most rows of an earlier visit. */
  isRestoredOnce: false,
  /** Raised by everything that makes a running restore pointless. */
  restoreVersion: 0,
  readable: null as (ReadableHistory & { isCurrent(): boolean }) | null,
  creationDeliveryRestore: null as DeliveryRestore | null,

  // Written by the choice of the chat.
  /** Where the talk is: its open chat, the one that the user knows, and those on the way. */
  pointer: null as ChatPointer | null,
  defaultDraftResolution: null as { ownerId: string; key: string; chatId: string } | null,

  // Written by the input.
  inputToken: 0,
  /** The newest token that the user began an input with; the others come from leaving a chat or the page. */
  localInputToken: null as number | null,
  sendRevision: 0,

  // Written by the turns.
  isAIThinking: false,
  /** The newest text turn, until the server has answered it. */
  pendingRequestId: null as string | null,
  /** Raised when a turn has changed what the server would tell. */
  historyRevision: 0,
  /** Raised when the page turns to something else. */
  interruptEpoch: 0,

  // Written by the creation task.
  creationTask: null as ChatCreationTask | null,
  creationTaskChatId: null as string | null,
  /** The page is on its way to the chat in which the talk goes on. Until that has been read, the old one stays. */
  foregroundAdopting: false,

  /** Raised whenever other cards are shown, so that cards read before come too late. */
  storyCardToken: 0,
  isLoadingOlder: false,
  isDisposed: false,
})

export type ConversationRecord = ReturnType<typeof freshConversation>

/** What an operation can depend on. */
export type Dependency =
  | 'owner'
  | 'chat'
  | 'session'
  | 'inputToken'
  | 'localInputToken'
  | 'restoreVersion'
  | 'historyRevision'
  | 'interruptEpoch'

export interface ConversationCore {
  readonly options: CreateChatConversationOptions
  readonly requests: RequestRunner
  readonly state: ConversationRecord
  /** Where the composer's draft is kept while there is no chat. */
  readonly defaultDraftKey: string
  /** Notes how things stand. The function tells later whether they still do. */
  capture(...on: Dependency[]): () => boolean
  /** Forgets all that belongs to the open chat. */
  resetChat(): void
  /** Asks who is signed in. */
  resolveOwner(): Promise<string>
  /** Asks again only when the session has changed. */
  isOwnerUnchanged(): Promise<boolean>
  chatId(): string | null
  publicChatId(): string | null
  /** The open chat and those that the talk has come through, the newest first. */
  talk(): readonly string[]
  /** Whether a chat is one of them. */
  isInTalk(chatId: string | null | undefined): boolean
}

/** What the parts of a conversation share. Every value has one part that writes it; only the rows are changed by all. */
export function createConversationCore(options: CreateChatConversationOptions): ConversationCore {
  const state = shallowReactive(freshConversation())
  const chatId = (): string | null => state.pointer?.chatId ?? null

  const talk = (): string[] => chatsOfTalk(state.pointer ?? state.awaited)

  const readings: Record<Dependency, () => unknown> = {
    owner: () => state.owner,
    chat: chatId,
    session: () => options.historySessionScope?.(),
    inputToken: () => state.inputToken,
    localInputToken: () => state.localInputToken,
    restoreVersion: () => state.restoreVersion,
    historyRevision: () => state.historyRevision,
    interruptEpoch: () => state.interruptEpoch,
  }

  let identified: { session: unknown; owner: string } | undefined

  async function resolveOwner(): Promise<string> {
    const session = readings.session()
    const owner = await options.principalKeyResolver()
    identified = { session, owner }
    return owner
  }

  return {
    options,
    requests: options.requests ?? createRequestRunner(),
    state,
    defaultDraftKey: DEFAULT_DRAFT_PREFIX + createUuid(),
    capture(...on) {
      const before = on.map((name) => readings[name]())
      return () => !state.isDisposed && on.every((name, index) => readings[name]() === before[index])
    },
    resetChat() {
      Object.assign(state, freshChat())
      state.storyCardToken += 1
      runDetached(() => options.onAssessment?.(null))
    },
    resolveOwner,
    async isOwnerUnchanged() {
      const session = readings.session()
      const isKnown = session != null && session === identified?.session
      return (isKnown ? identified?.owner : await resolveOwner()) === state.owner
    },
    chatId,
    publicChatId: () => state.pointer?.rootChatId ?? chatId(),
    talk,
    isInTalk: (other) => talk().includes(other ?? ''),
  }
}

/**
 * The chat in which the story is written is being prepared: nothing may be written here any more. If the story comes to
 * nothing before that, the talk stays where it is.
 */
export function isPreparingForeground({ state, chatId }: ConversationCore): boolean {
  const { publicChatId, status = '', foregroundStatus } = state.creationTask ?? {}
  const isGivenUp = foregroundStatus === 'preparing' && ['failed', 'cancelled'].includes(status)
  return publicChatId !== undefined && publicChatId === chatId() && !isGivenUp
}
