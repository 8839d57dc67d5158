/*
 * Joins the creation flow of a story, its assets drawer, the review hint and the panels' view into
 * one object for the chat. Panel operations come in here and go either to the drawer, which only
 * changes what is shown, or to the making, which acts on the story. The view is then derived from
 * the state of both. The drawer and the making refer to each other, so the order in which they are
 * built matters.
 */
import { computed, proxyRefs, shallowRef, watch } from 'vue'
import { showActionSheet } from '@/platform/messages'
import type { CreationLoop } from '../../chat/loop/creation-loop'
import type { AssetNotice } from '../../chat/messages/display-message'
import { decodeAssetReadTarget } from '../../chat/writing/contract-card'
import { isNativeDirectionProject, isReviewMode } from '../../project/asset-reading'
import type { AssetStage, CreationProject } from '../../project/creation-project'
import { activeReviewItem } from '../../project/review-items'
import { nextStepOf } from '../../project/stage-advance'
import type { ConversationRoom } from '../conversation/conversation-room'
import type { Visit } from '../visit/visit'
import { createAssetsDrawer } from './assets-drawer'
import { focusLabelOf, focusSwitchOptions } from './discussion-focus'
import type { GuardedInput } from './input-guard'
import { useReviewHint } from './review-hint'
import { isVisibleAction, type StoryWriting } from './story-actions'
import { createStoryMaking } from './story-making'
import { useStoryNotices } from './story-notices'
import { useStoryView, type StoryOutlook } from './story-view'
import type { StoryOperations } from './story-view-types'

export interface StoryRoomOptions {
  input: GuardedInput
  /** Lets its teller speak. */
  beginTalk(): void
  writing?: StoryWriting
  outlook?: StoryOutlook
  /** The contract for the whole story is on the screen. */
  hasContract?(): boolean
  /** The active story of those that the server lists, or the newest one in the chat. */
  listedStoryId?(): string | null
  /** A story that is led by the talk has been changed by it. */
  onNativeChange?(project: CreationProject): void
}

export type StoryRoom = ReturnType<typeof createStoryRoom>

/** The story that is being told in the chat: its direction, its assets, and every yes on the way. */
export function createStoryRoom(visit: Visit, room: ConversationRoom, options: StoryRoomOptions) {
  const { conversation } = room
  // The drawer is built before the making, because the making takes its close and noticeDrafts at
  // once. The getters name a constant that is declared further down, so they may run only after
  // that; calling them while the drawer is being built would throw.
  const drawer = createAssetsDrawer({
    focusedStoryId: (): string | null => making.focusedStoryId.value,
    project: (): CreationProject | null => making.project.value,
    isRestoring: () => !room.isSettled.value,
    hasContract: options.hasContract,
  })
  const making = createStoryMaking(visit, room, {
    ...options,
    returnToTalk: drawer.close,
    onShown: drawer.noticeDrafts,
  })
  const { project, guard, act } = making
  const hint = useReviewHint(making.talk, () => project.value, drawer)
  /** Its teller has gone on talking. What is read of it later is shown again. */
  const leftLoop = shallowRef<CreationLoop | null>(null)
  const stepsTaken = shallowRef(0)
  const focusLabel = computed(() => focusLabelOf(conversation, project.value))
  const switchOptions = computed(() => focusSwitchOptions(project.value))

  // The summary that shall be confirmed is said in the chat, without anybody having asked for it there.
  watch(
    () => (isReviewMode(project.value) ? activeReviewItem(project.value)?.scriptHash : ''),
    (scriptHash) => {
      // Outside review mode the watched value is an empty string, and without an active item it is
      // undefined, so neither asks for a refresh. A failed refresh is dropped, as nobody is
      // waiting for it.
      if (scriptHash && room.isReady.value) void conversation.refreshLatest().catch(() => undefined)
    },
  )

  function selectReviewed(stage: AssetStage): void {
    hint.dismiss()
    // A story led by the talk only has its stage opened for reading. For others the choice is a
    // command that moves the discussion to that stage.
    if (isNativeDirectionProject(project.value)) drawer.openAt(stage)
    else void act('resume_creation', stage)
  }

  // Counts the step before its outcome is known, so one that is refused or does nothing counts as
  // well. Reading again, recovering and opening assets bypass this.
  function take(step: Promise<void>): void {
    stepsTaken.value += 1
    void step
  }

  function viewStage(): void {
    const step = nextStepOf(project.value)
    if (step) drawer.openAt(step.stage)
  }

  const operations: StoryOperations = {
    loop: {
      confirm: () => take(making.confirmDirection()),
      generateBackground: () => take(making.makeFromDirection('background')),
      generateCharacters: () => take(making.makeFromDirection('characters')),
      recover: () => void making.recoverLoop(),
      backToInterview() {
        // The view hides the direction's panel while this is the very same object as the current
        // loop, so a newly read loop brings the panel back. It is noted before the talk begins, so
        // that it is the loop that was on the screen.
        leftLoop.value = making.loop.value
        options.beginTalk()
      },
    },
    review: {
      confirm: (snapshot) => take(making.confirmItem(snapshot)),
      prepare: (stage, assetRevisionId) => take(making.prepareReview(stage, assetRevisionId)),
      select: selectReviewed,
      expand: drawer.openAt,
      viewAll() {
        hint.dismiss()
        hint.noteAllOpened()
        void drawer.open()
      },
      dismissHint: hint.dismiss,
      retry: () => void making.retry(),
      refresh: () => void making.readAgain(),
    },
    assets: {
      close: drawer.close,
      back: drawer.back,
      viewChange: drawer.show,
      action(kind, stage, details) {
        if (!isVisibleAction(kind)) return
        // For example, confirm_chapter and generate_characters count as steps taken, while
        // resume_creation is run without being counted.
        if (/^(confirm|generate)_/.test(kind)) take(act(kind, stage, details))
        else void act(kind, stage, details)
      },
      retry: () => void making.retry(),
      refresh: () => void making.readAgain(),
    },
    advanceStage() {
      // Without a next step, does is undefined and the call still goes to the making, not to the
      // drawer.
      const { does } = nextStepOf(project.value) ?? {}
      if (does === 'choose' || does === 'look') viewStage()
      else take(making.advance())
    },
    viewStage,
  }

  return {
    ...making,
    view: useStoryView(making, {
      ...options.outlook,
      drawer,
      hint,
      focusLabel,
      leftLoop,
      stepsTaken,
      hasContract: options.hasContract,
    }),
    operations,
    focusView: proxyRefs({ focusLabel, focusSwitchOptions: switchOptions }),
    guardView: proxyRefs({
      inputGuardMessage: guard.message,
      inputGuardBusy: guard.isBusy,
      inputGuardCleared: guard.isCleared,
    }),
    /** Offers what else the talk could be about. */
    async switchFocus(): Promise<void> {
      // The list is held while the sheet is open, so the chosen index still fits the labels shown
      // even if the project changes meanwhile. Index 0 is a valid choice, hence the comparison
      // with undefined.
      const choices = switchOptions.value
      if (choices.length === 0 || making.isBusy.value) return
      const chosen = await showActionSheet(
        choices.map(({ label }) => `切到「${label}」讨论`),
        '换个话题',
      )
      const choice = chosen === undefined ? undefined : choices[chosen]
      if (choice) await act('resume_creation', choice.stage)
    },
    sendUnsent: (): void => void making.answerGuard(guard.sendAndContinue),
    clearUnsent: (): void => void making.answerGuard(guard.clearAndContinue),
    keepUnsent: guard.cancel,
    /** Follows a notice in the chat. */
    showNoticed(notice: Pick<AssetNotice, 'storyId' | 'stage' | 'chapterId'>): void {
      const target = decodeAssetReadTarget(notice)
      if (target) drawer.showNoticed(target)
    },
    addNotices: useStoryNotices(making),
    // This and forget take the place of the making's own, which the spread above brought in, so
    // the drawer is dealt with first and doesn't outlast the story's state.
    rest(): void {
      drawer.close()
      making.rest()
    },
    forget(): void {
      drawer.forget()
      making.forget()
    },
  }
}
