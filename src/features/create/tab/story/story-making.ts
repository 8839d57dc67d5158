/*
 * Joins the parts of the story room and hands the page one object to work with. The core holds the
 * shared state; guard, actions, steps, recovery and reading are built on it and reach each other
 * through callbacks. A step runs from steps to actions to the core's commands, while messages come
 * in through the listeners and end in the discussion queue. Several callbacks name parts that are
 * declared further down, so they must not be called while this is still being built.
 */
import { computed } from 'vue'
import type { AssetStage, CreationProject } from '../../project/creation-project'
import type { ConversationRoom } from '../conversation/conversation-room'
import type { Visit } from '../visit/visit'
import { discussionContextKey, isDiscussedObject } from './discussion-focus'
import { acceptanceKey } from './discussion-queue'
import { createDiscussionRecovery } from './discussion-recovery'
import { createInputGuard, type GuardedInput, type GuardedStep } from './input-guard'
import { createLoopAnswers } from './loop-answers'
import { createLoopSteps } from './loop-steps'
import { createSpokenReviews } from './spoken-reviews'
import { isDone } from './step-result'
import { createStoryActions, type StoryWriting } from './story-actions'
import { createStoryCore } from './story-core'
import { createStoryReading } from './story-reading'
import { createStorySteps } from './story-steps'
import { createTurnSubjects } from './turn-subjects'

export interface StoryMakingOptions {
  input: GuardedInput
  /** Closes what lies over the chat, and lets its teller speak. */
  returnToTalk(): void
  writing?: StoryWriting
  /** The active story of those that the server lists, or the newest one in the chat. */
  listedStoryId?(): string | null
  /**
   * Reaches the core with the spread options. It is called after queued discussions of a story led
   * by the talk have been dropped.
   */
  onShown?(project: CreationProject): void
  /**
   * Called when a turn has ended and the story led by the talk was read again, with the same owner
   * and session as before.
   */
  onNativeChange?(project: CreationProject): void
}

export type StoryMaking = ReturnType<typeof createStoryMaking>

/** Leads the story of a chat from its direction to the outline, with every yes on the way. */
export function createStoryMaking(visit: Visit, room: ConversationRoom, options: StoryMakingOptions) {
  const { conversation } = room
  const { writing } = options
  const core = createStoryCore(visit, room, { ...options, onAccepted: (step) => void goOnAfter(step) })
  const { api, talk, work, gate, focus, directedStoryId, paths, mayRun, state, direction, commands, queue } = core

  // Made afresh at each call from owner, story and project, so a key kept from earlier can be
  // compared with how things stand.
  const contextKey = (): string => discussionContextKey(talk.ownerId(), focus.focusedStoryId.value, state.project.value)
  const discussedContext = (action: string, stage: AssetStage, chapterId?: string): string | undefined =>
    isDiscussedObject(state.project.value, { action, stage, chapterId }) ? contextKey() : undefined

  const guard = createInputGuard({
    input: options.input,
    contextKey,
    accepted: gate.wait,
    onReleased: gate.release,
  })
  const actions = createStoryActions(talk, {
    state,
    commands,
    focus,
    work,
    writing,
    mayRun,
    discussedContext,
    returnToTalk: options.returnToTalk,
    // An arrow, because steps needs actions and is therefore made after it.
    onConfirmed: (record): void => steps.noteConfirmed(record),
  })
  const steps = createStorySteps(talk, {
    actions,
    guard,
    work,
    contextKey,
    discussedContext,
    project: () => state.project.value,
    showError: state.showError,
    // Mirrors the order in perform: a generated novel may be opened even where mayRun says no.
    // Change both together, or the button and its action will disagree.
    mayAct(action) {
      const storyId = focus.focusedStoryId.value
      return (
        mayRun(storyId) || (action === 'generate_novel' && storyId !== null && Boolean(writing?.isGenerated(storyId)))
      )
    },
  })
  const loopSteps = createLoopSteps(talk, api, {
    direction,
    state,
    focus,
    steps,
    mayRun,
    mayCommit: core.mayCommit,
    directedStoryId: () => directedStoryId.value,
  })
  const loopAnswers = createLoopAnswers(talk, api, core)
  const recovery = createDiscussionRecovery(talk, conversation, {
    queue,
    state,
    work,
    mayRun,
    // A discussion that is sent anew has another key. The gate must follow, or a step that waits
    // for the old one would not hear that the new one was accepted.
    onReissued: (before, after) =>
      gate.rename(acceptanceKey(talk.ownerId(), before), acceptanceKey(talk.ownerId(), after)),
  })
  const subjects = createTurnSubjects(talk, conversation, {
    paths,
    state,
    focus,
    gate,
    loop: () => direction.loop.value,
    directedStoryId: () => directedStoryId.value,
    waitingStep: () => guard.waitingStep.value,
    releaseStale,
  })

  function releaseStale(): void {
    work.releaseStale()
    direction.releaseStale()
  }

  const reading = createStoryReading(core, conversation, {
    loopAnswers,
    onNativeChange: options.onNativeChange,
    // Returns the promise so that the reading waits for the discussion to end before it drains the
    // queue.
    onFoundDone(record) {
      steps.noteConfirmed(record)
      return steps.endDiscussion()
    },
  })

  // Spoken words take the same listener as typed ones. Where commands may run, it drops an intent
  // with a snapshot that lacks its ticket or a current lease.
  const spokenReviews = createSpokenReviews(talk, conversation, {
    project: () => state.project.value,
    focusedStoryId: () => focus.focusedStoryId.value,
    hear: reading.listeners.onCreationMessageIdentity,
  })

  /** A step has waited too long for a message, which has been taken now. */
  async function goOnAfter(step: GuardedStep): Promise<void> {
    // The wait may have been long: the step must still be the one that waits, no other work may be
    // running, and nothing new may stand in the input, which sending would take along.
    const isFree = guard.waitingStep.value === step && !work.isBusy.value && !guard.hasInput()
    if (talk.isActive() && isFree) await answerGuard(guard.sendAndContinue)
  }

  // The discussion is ended after the answer has settled, so that a confirmation made by it is
  // already noted.
  async function answerGuard(answer: () => Promise<void>): Promise<void> {
    await answer()
    await steps.endDiscussion()
  }

  /** Tries again what is stuck, in the way that `retryLabel` says. */
  async function retry(): Promise<void> {
    if (!mayRun(focus.focusedStoryId.value)) return
    // Taken before the recovery, so that what is tried again is the command that was open when
    // somebody asked.
    const record = commands.pending.value
    if (await recovery.recover()) return
    // What is still being made must not be ordered twice, so the story is read again and the queue
    // moves on. Any other open record is run as it is, not built anew.
    if (record && commands.isMakingPending()) {
      await state.refresh(record.storyId)
      await queue.drain()
    } else if (record && isDone(await commands.run(record))) steps.noteConfirmed(record)
    await steps.endDiscussion()
  }

  const isLoopBusy = computed(() => direction.isBusy.value || loopSteps.isBeginning.value)
  // Follows the order of retry: a stuck discussion comes before an open command. A "rebase" offers
  // to go on from the latest version, any other standing to read again. Discussions and commands
  // of other stories give no label, and neither does a story that retry would turn away.
  const retryLabel = computed(() => {
    const storyId = focus.focusedStoryId.value
    if (!mayRun(storyId)) return null
    const standing = queue.head()?.storyId === storyId ? queue.standing() : null
    if (standing) return standing === 'rebase' ? '按最新版本继续这次修改' : '重读状态'
    if (!storyId || commands.pending.value?.storyId !== storyId) return null
    return commands.isMakingPending() ? '重读状态' : '重试本次操作'
  })

  return {
    talk,
    guard,
    retryLabel,
    retry,
    subjects,
    spokenReviews,
    focusedStoryId: focus.focusedStoryId,
    directedStoryId,
    turnTo: focus.turnTo,
    isNativeStory: paths.isNativeStory,
    project: state.project,
    notices: state.notices,
    error: state.error,
    readFailure: state.readFailure,
    readStoryId: state.readStoryId,
    isBusy: work.isBusy,
    /** A command is under way, or nobody has heard how it ended. */
    hasOpenCommand: computed(() => commands.pending.value !== null),
    loop: direction.loop,
    loopStoryId: direction.storyId,
    isLoopBusy,
    refresh: state.refresh,
    mayRun,
    listeners: reading.listeners,
    restore: reading.restore,
    readAgain: reading.readAgain,
    act: steps.act,
    advance: steps.advance,
    confirmItem: actions.confirmItem,
    prepareReview: actions.prepareReview,
    confirmDirection: loopSteps.confirm,
    makeFromDirection: loopSteps.make,
    // Without a loop the id is undefined, and the read names none.
    recoverLoop: (): Promise<void> => direction.read(direction.loop.value?.id),
    answerGuard,
    /** Every new turn begins with it. */
    releaseStale,
    /** The page is covered. */
    rest(): void {
      // Covering the page ends what waits for an answer, but leaves project, direction and queue
      // as they are, unlike forget.
      steps.forgetConfirmed()
      guard.invalidate()
    },
    /** Another chat, or another person. */
    forget(): void {
      steps.forgetConfirmed()
      guard.invalidate()
      ;[paths, state, direction, queue].forEach((part) => part.forget())
      // The open command is let go as well, so that it does not block the first step in the next
      // chat.
      commands.letGo()
      focus.turnTo(null)
    },
  }
}
