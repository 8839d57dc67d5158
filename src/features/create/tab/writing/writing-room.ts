import { computed, watch } from 'vue'
import { storyTitleCandidates } from '../../chat/writing/story-title'
import { wantsStoryWritten } from '../../stories/story-order'
import { pageChatApi } from '../../test-scenarios/test-scenario-state'
import type { ConversationRoom } from '../conversation/conversation-room'
import { isStructuredInterview } from '../interview/structured-interview'
import { createOneAtATime } from '../story/one-at-a-time'
import type { ButtonWords } from '../turns/button-words'
import type { Visit } from '../visit/visit'
import { createWritingContract, type WritingContract } from './contract/writing-contract'
import { createApprovalMessages } from './generation/approval-messages'
import { hearOfBegunStories } from './generation/begun-elsewhere'
import { createInboxView } from './generation/inbox-view'
import { createOpenOrders } from './generation/open-orders'
import { createWritingStart } from './generation/start-writing'
import { createStoryGeneration, UNTITLED } from './generation/story-generation'
import { createWrittenStories } from './generation/written-stories'
import { createCompletedStory } from './outcome/completed-story'
import { createGenerationOutcome } from './outcome/generation-outcome'
import { createInboxPointer } from './outcome/inbox-pointer'
import { createWritingRetry } from './outcome/writing-retry'
import { createPointsResume, type PointsResumeParts } from './points/points-resume'
import { createPointsShortage, type RefusedVoice } from './points/points-shortage'
import { createWritingScope, type WritingStory } from './writing-scope'

export interface WritingRoomOptions {
  story: WritingStory
  /** Asks the interviewer in the name of its teller, who wants a failed story to be written again. */
  words: ButtonWords
  isSendingHeld(): boolean
  openChat(chatId: string): Promise<unknown>
  /** The stories that the server lists, with their titles. */
  storyMeta?(): unknown
  /** The novel of a story that was finished so long ago that the inbox no longer begins with it. */
  finishedNovelId?(storyId: string): string | undefined
  voices?: Pick<PointsResumeParts, 'retryVoice'> & { refused(): readonly RefusedVoice[] }
  confirmRendered?: PointsResumeParts['confirmRendered']
}

export type WritingRoom = ReturnType<typeof createWritingRoom>

/** From the yes to a contract to the finished story, which is written while its teller does something else. */
export function createWritingRoom(visit: Visit, room: ConversationRoom, options: WritingRoomOptions) {
  const { conversation } = room
  const { story } = options
  const scope = createWritingScope(visit, room, story)
  const work = createOneAtATime()
  const inbox = createInboxView(scope, options.finishedNovelId)
  const readInbox = () => inbox.store.refresh({ preserveHistory: true })
  const isOnlyReading = (): boolean => visit.activity.readOnlyReconnect

  const titleOf = (storyId: string, requestedTitle?: string): string => {
    const project = story.project.value?.storyId === storyId ? story.project.value : null
    return storyTitleCandidates({ storyId, requestedTitle, project, storyMeta: options.storyMeta?.() })
  }

  const shortage = createPointsShortage(scope, room, options.voices?.refused)
  const showShortfall = (requiredPoints?: number): void => shortage.show({ requiredPoints }, contract.refusedYes.note())
  const generation = createStoryGeneration(scope, room, { inbox, titleOf })
  const written = createWrittenStories(inbox, generation, () => completed.story.value)
  function showBegun(storyId: string, taskId: string): void {
    generation.follow({ storyId, taskId, chatId: scope.chatId(), title: titleOf(storyId) || UNTITLED })
    generation.float.show()
    void readInbox()
  }
  const orders = createOpenOrders(scope, { work, onBegun: showBegun })
  const write = createWritingStart(scope, {
    api: pageChatApi,
    work,
    orders,
    written,
    onBegun: showBegun,
    showShortfall,
    reassess: (): Promise<void> => contract.reassess(),
  })
  const contract: WritingContract = createWritingContract(scope, room, {
    ...written,
    story,
    work,
    isOnlyReading,
    isUnheard: orders.isUnheard,
    showShortfall,
    closeShortfall: shortage.close,
    isAllowed: () => !isLedByPreset(room),
    write,
    readInbox,
    follow: generation.followHandoff,
    standingOf: generation.standingOf,
    onOffered: generation.makeWay,
  })
  const end = createGenerationOutcome(scope, room, { inbox, generation })
  const retry = createWritingRetry(scope, {
    story,
    contract,
    generation,
    words: options.words,
  })
  const pointer = createInboxPointer(scope, {
    inbox,
    generation,
    story,
    write,
    openChat: options.openChat,
  })
  const completed = createCompletedStory(scope, {
    inbox,
    readPointer: pointer.read,
    isSettled: () => room.isReady.value && room.isSettled.value && room.error.value === null,
  })
  createPointsResume(scope, room, {
    shortage,
    openChat: options.openChat,
    confirmRendered: options.confirmRendered,
    isHeld: () => options.isSendingHeld() || isOnlyReading(),
    retryVoice: options.voices?.retryVoice,
    yes: contract.refusedYes,
  })

  hearOfBegunStories(conversation, inbox.tasks)

  /**
   * The writing of this chat's story was begun in an earlier visit or elsewhere, and not by its offer. As long as nobody has ordered
   * a new version, the former one can be read here.
   */
  function findBegunStory(): string | null {
    const { storyId = '', sessionId, rewriteOf } = story.project.value ?? {}
    const followedId = generation.followed.value?.storyId
    const isFree = followedId === undefined || followedId === rewriteOf?.storyId
    if (!isFree || conversation.creationTask.value || !scope.isInTalk(sessionId)) return null
    const isListed = inbox.tasks.value.some((task) => task.storyId === storyId) || written.isGenerated(storyId)
    if (story.isNativeStory(storyId) ? contract.isTaken.value : isListed) return storyId
    return rewriteOf && !isListed && written.isGenerated(rewriteOf.storyId) ? rewriteOf.storyId : null
  }
  watch(findBegunStory, (storyId) => {
    if (storyId) generation.follow({ storyId, chatId: scope.chatId(), title: titleOf(storyId) || UNTITLED })
  })

  const showApproval = createApprovalMessages(room)
  watch(generation.handoff, (handoff) => {
    if (handoff && handoff.storyId === scope.storyId()) void showApproval(handoff, JSON.stringify(scope.context()))
  })

  function forget(): void {
    generation.forget()
    contract.forget()
    shortage.forget()
    completed.drop()
  }
  watch(inbox.accountId, forget)

  return {
    contract,
    generation,
    outcome: end,
    retry,
    shortage,
    completed,
    isUnread: inbox.isUnread,
    written,
    /** Somebody wants the story who hasn't seen its contract. */
    async askToWrite(storyId: string): Promise<void> {
      const isCurrent = scope.capture(storyId)
      if ((await wantsStoryWritten(contract.costHint.value)) && isCurrent()) await write(storyId)
    },
    listeners: { onCreationTask: generation.hearTask },
    /** Somebody is here, and may hear how their stories get along. */
    begin(): void {
      inbox.begin()
      void contract.begin()
    },
    /** The chat has been read. Goes on with what somebody was sent here for. */
    async resume(): Promise<void> {
      const task = conversation.creationTask.value
      if (task) generation.hearTask(task, { chatId: scope.chatId(), live: false })
      if (isOnlyReading()) return
      await pointer.resume()
    },
    /** The page is covered. What is followed is followed again at the next visit. */
    rest(): void {
      inbox.rest()
      generation.rest()
      contract.rest()
      shortage.close()
      completed.drop()
    },
    leaveChat: completed.drop,
    forget,
    isRetryBusy: computed(() => retry.isRetrying.value || conversation.isAIThinking.value || story.isBusy.value),
  }
}

const WRITING_PRESETS = ['story-curator', 'novel-architect']

/** An interview with rules of its own leads to its story by itself. */
const isLedByPreset = ({ conversation }: ConversationRoom): boolean =>
  isStructuredInterview(conversation) ||
  conversation.assetCuratorAvailable.value ||
  WRITING_PRESETS.includes(conversation.activePreset.value)
