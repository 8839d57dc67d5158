import type { LoadOlderMode } from '../../chat/conversation/conversation-types'
import type { AssetNotice, ChatDisplayMessage, ReadAloudTarget } from '../../chat/messages/display-message'
import type { VoicePlaybackState } from '../../chat/speech/voice-playback'
import type { FocusSwitchOption } from '../story/discussion-focus'
import type { StoryOperations, StoryView } from '../story/story-view-types'
import type { InterviewEndAction, InterviewEndView } from '../interview/interview-end-view'
import type { AssessmentPanelAction, AssessmentView } from '../materials/story-assessment'
import type { ChatHistoryItem } from '../chats/chat-history-page'
import type { WritingOperations, WritingView } from '../writing/writing-view-types'
import type { ChatFontScale } from './chat-font-scale'

/** What is shown of a conversation. Rows that say the same as before are the same records, so only others are drawn. */
export interface ConversationView {
  readonly messages: readonly ChatDisplayMessage[]
  readonly chatId: string | null
  readonly accountId: string
  /** Grows with every visit of the page. */
  readonly pageEpoch: number
  /** Grows with every send. */
  readonly sendRevision: number
  readonly pageVisible: boolean
  readonly phase: 'loading' | 'error' | 'empty' | 'ready'
  readonly error: string | null
  /** The session is being looked for, or can't be reached. */
  readonly awaitingSession: boolean
  /** The rows are of an earlier visit, and are being confirmed. */
  readonly historyRestoring: boolean
  readonly historyPagingReady: boolean
  readonly hasOlder: boolean
  readonly loadingOlder: boolean
  readonly olderError: string | null
  readonly deferredHistoryPrefix: boolean
  /** What a reply that isn't there yet is called. */
  readonly thinkingLabel?: string
  readonly assistantRole?: string
  readonly mayBeInterview: boolean
}

type AssetPresentation = NonNullable<ChatDisplayMessage['assetPresentation']>

export type LoadHistoryPage = (
  mode?: LoadOlderMode,
  mayPresent?: () => boolean,
  isStillWanted?: () => boolean,
) => Promise<boolean>

export interface PersonView {
  readonly voiceSenderName: string
  readonly voiceAvatarUrl: string
}

export interface HeaderView {
  readonly historyOpen: boolean
  readonly sessionNavigationBusy: boolean
  readonly folderState?: 'idle' | 'generating' | 'complete'
  readonly folderGenerating?: boolean
  readonly folderUnread?: boolean
}

export interface ComposerView {
  readonly draft: string
  readonly draftRevision: number
  readonly inputLocked: boolean
  readonly sendLocked: boolean
  /** Grows when somebody is asked to write. */
  readonly calls?: number
}

/** The microphone. */
export interface RecordingView {
  readonly inputMode: 'voice' | 'text'
  readonly isRecording: boolean
  readonly elapsedSeconds: number
  /** How loud it was lately, each from 0 to 1. */
  readonly waveform: readonly number[]
  /** The longest take there is. It goes out by itself. */
  readonly limitReached: boolean
  readonly countdownSeconds: number
  readonly countdownVisible: boolean
}

/** Without them, people can only write. */
export interface RecordingOperations {
  toggleInputMode(): void
  voiceStart(): void
  voiceEnd(): void
  voiceCancel(): void
}

/** Which voice message is heard, and whose words are shown. It changes while one plays, and only that one is drawn. */
export interface VoicesView {
  readonly playback: Pick<VoicePlaybackState, 'voiceMessageId' | 'state' | 'progress'>
  readonly expandedTranscripts: ReadonlySet<string>
}

export interface VoiceRowOperations {
  toggleVoicePlay(voiceMessageId: string): void
  toggleVoiceTranscript(voiceMessageId: string): void
  retryVoice(voiceMessageId: string): void
  /** Asks what became of it. */
  recoverVoice(voiceMessageId: string): void
  discardVoice(voiceMessageId: string): void
}

/** What is read aloud just now. It changes often, and only the speaker beside that message is drawn. */
export interface MessageReadView {
  /** As `readAloudTargetKey` names it; null while nothing is read. */
  readonly activeKey: string | null
  readonly phase: 'idle' | 'waiting_audio' | 'playing'
  /** The rows are of an earlier visit, and are being confirmed. */
  readonly disabled: boolean
}

/** What the talk is about just now. */
export interface FocusView {
  readonly focusLabel: string
  /** Something else that it could be about. */
  readonly focusSwitchOptions: readonly FocusSwitchOption[]
}

export interface InputGuardView {
  readonly inputGuardMessage: string | null
  readonly inputGuardBusy: boolean
  /** Nothing unsent is left, and the step can only be tried again. */
  readonly inputGuardCleared?: boolean
}

/** What somebody does in the chat. The page gives one record of operations, since some are deep in the list. */
export interface ChatOperations {
  retry(): void
  /** Reads the story whose end is still shown from the phone's copy. */
  readEnding?(): void
  historyChats(): void
  openStories(): void
  close(): void
  send(text: string, draftRevision: number): void
  updateDraft(text: string): void
  checkOutgoing(clientRequestId: string): void
  retryRequest(clientRequestId: string): void
  resendRequest(clientRequestId: string): void
  loadHistoryPage: LoadHistoryPage
  /** The newest rows stand where they belong. */
  historyPositioned(): void

  // A control whose operation is missing isn't shown.
  focusSwitchTap?(): void
  inputGuardSend?(): void
  inputGuardClear?(): void
  inputGuardCancel?(): void
  story?: StoryOperations
  interviewEnd?(kind: InterviewEndAction['kind']): void
  assessment?(kind: AssessmentPanelAction): void
  recording?: RecordingOperations
  writing?: WritingOperations
  voices?: VoiceRowOperations
  /** Reads a message aloud, or stops when it is being read. */
  readMessage?(target: ReadAloudTarget): void
  exitTestScenario?(): void
  navigate?(route: string): void
  assetView?(asset: Pick<AssetNotice, 'storyId' | 'stage' | 'chapterId'>): void
  /** Somebody has been shown a question, or an asset. */
  deliveryRendered?(deliveryId: string): void
  assetPresentationRendered?(presentation: AssetPresentation): void
}

export interface ChatScreenView {
  readonly writing?: WritingView
  readonly conversation: ConversationView
  readonly person: PersonView
  readonly header: HeaderView
  readonly composer: ComposerView
  readonly recording?: RecordingView
  readonly voices?: VoicesView
  readonly messageRead?: MessageReadView
  readonly fontPreference: ChatFontScale
  readonly focus?: FocusView
  readonly inputGuard?: InputGuardView
  readonly story?: StoryView
  /** What is told of the story comes from the phone's copy, and waits for the server. */
  readonly isEndingKept?: boolean
  /** Null while there is nothing to say. */
  readonly interviewEnd?: InterviewEndView | null
  readonly assessment?: AssessmentView | null
  /** A batch of test material takes the place of the talk. */
  readonly isTestScenario?: boolean
}

/** The earlier chats, as their controller holds them. */
export interface ChatHistoryView {
  readonly visible: boolean
  readonly items: readonly ChatHistoryItem[]
  readonly loading: boolean
  readonly loaded: boolean
  readonly initialError: boolean
  readonly pageError: boolean
  readonly hasMore: boolean
  readonly editingChatId: string | null
  readonly renameTitle: string
  readonly renameError: string | null
  readonly renameSaving: boolean
}

export interface ChatHistoryOperations {
  selectChat(chatId: string): void
  newChat(): void
  close(): void
  retry(): void
  loadMore(): void
  beginRename(chatId: string): void
  updateRenameTitle(title: string): void
  saveRename(): void
  cancelRename(): void
  openSettings(): void
}
