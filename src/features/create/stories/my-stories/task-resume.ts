import { shallowRef } from 'vue'
import { showToast } from '@/platform/messages'
import { openPage } from '@/platform/page-host'
import { createUuid } from '@/platform/random'
import { steadyStorage } from '@/platform/steady-storage'
import {
  findPointsContinuation,
  readPointsContinuation,
  removePointsContinuation,
  savePointsContinuation,
} from '../../billing/points-continuation'
import type { PointsShortfall } from '../../billing/points-shortfall'
import { completedTaskIds, isGeneration, visibleInboxItems } from '../inbox/inbox-items'
import { GOES_ON } from '../inbox/inbox-tasks'
import type { CreationTask, InboxGeneration } from '../inbox/story-inbox-records'
import type { StoryInboxStore } from '../inbox/story-inbox-store'

interface MissingPoints {
  task: CreationTask
  requestId: string
  shortfall: PointsShortfall
}

interface ResumeParts {
  store: Pick<StoryInboxStore, 'getState' | 'resumeCreationTask'>
  /** Gives a check that says later whether the page is still shown, and to the same person. */
  captureVisit(): () => boolean
  /** Names what its teller has just bought points for. */
  paidId?: string
}

const KIND = 'background-resume'

/** Lets halted work on a story go on, if need be after points were bought for it. */
export function createTaskResume({ store, captureVisit, paidId = '' }: ResumeParts) {
  const resumingId = shallowRef<string>()
  const missing = shallowRef<MissingPoints>()
  /** By task and revision, so that a second try takes effect only if the first has not. */
  const requestIds = new Map<string, string>()
  let continuationId = paidId

  const dismiss = (): void => void (missing.value = undefined)
  const accountId = (): string => store.getState().accountId ?? ''
  const findPaid = (taskId?: string) => findPointsContinuation(steadyStorage, accountId(), { kind: KIND, taskId })

  /** The refused step goes on with its own request, a later one with another. */
  function requestIdOf({ creationTaskId, revision }: CreationTask): string {
    const paid = findPaid(creationTaskId)
    if (paid?.kind === KIND && (paid.revision ?? revision) === revision) return paid.requestId
    const key = JSON.stringify([creationTaskId, revision])
    const requestId = requestIds.get(key) ?? `resume-${createUuid()}`
    requestIds.set(key, requestId)
    return requestId
  }

  async function resume(task: InboxGeneration): Promise<void> {
    if (resumingId.value || !task.creationTaskId || !task.canResume || !accountId()) return
    const { creationTaskId } = task
    const isCurrent = captureVisit()
    const paid = findPaid(creationTaskId)
    const requestId = requestIdOf(task)
    resumingId.value = creationTaskId
    const result = await store.resumeCreationTask(task, requestId)
    resumingId.value = undefined
    // Also when its teller was away for a moment: else it would be asked for again.
    if (result.ok && paid) removePointsContinuation(steadyStorage, paid.ownerId, paid)
    if (!isCurrent()) return
    if (result.ok) {
      showToast({ text: '已受理继续创作，请查看最新进度' })
    } else if (result.billingRequired) missing.value = { task, requestId, shortfall: result.billingRequired }
    else showToast({ text: result.message, isFailure: !result.outcomeUnknown })
  }

  /** Forgets what was paid for and goes on already. */
  function forgetSettled(tasks: readonly CreationTask[], completedIds: readonly string[]): void {
    const running = tasks.filter(({ status }) => GOES_ON.includes(status)).map(({ creationTaskId }) => creationTaskId)
    for (const taskId of [...running, ...completedIds]) {
      const paid = findPaid(taskId)
      if (paid) removePointsContinuation(steadyStorage, accountId(), paid)
    }
  }

  return {
    resumingId,
    missing,
    resume,
    dismiss,

    /** Goes on by itself with what its teller has left to buy points for: with one task after that purchase, else with all. */
    async resumePaid(): Promise<void> {
      const { snapshot } = store.getState()
      if (!snapshot || !findPaid()) return
      dismiss()
      const isCurrent = captureVisit()
      const tasks = visibleInboxItems(snapshot)
        .filter(isGeneration)
        .filter((task) => task.creationTaskId !== undefined)
      forgetSettled(tasks, completedTaskIds(snapshot))
      const chosen = readPointsContinuation(steadyStorage, accountId(), continuationId)
      const paid = tasks.filter(({ creationTaskId }) => findPaid(creationTaskId))
      for (const task of chosen ? paid.filter(({ creationTaskId }) => creationTaskId === chosen.taskId) : paid) {
        await resume(task)
        // One question about points is enough.
        if (!isCurrent() || missing.value) return
      }
    },

    /** Notes what was refused, and leads to where points are sold. */
    buyPoints(): void {
      if (!missing.value) return
      const { task, requestId } = missing.value
      const { publicChatId, storyId, creationTaskId: taskId, revision } = task
      const step = { ownerId: accountId(), chatId: publicChatId ?? storyId, taskId, requestId, revision }
      continuationId = savePointsContinuation(steadyStorage, { ...step, kind: KIND })
      dismiss()
      void openPage('/pages/me/points-buy', { continuationId })
    },

    /** Somebody else is signed in. */
    forget(): void {
      dismiss()
      requestIds.clear()
    },
  }
}
