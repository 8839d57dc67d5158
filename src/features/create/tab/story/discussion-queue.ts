/*
 * Keeps spoken confirmations in order and sends them one after another. A drain takes the first
 * entry, reads its story, sends the confirm command and removes the entry, until the queue is
 * empty or something makes it stop. An entry is sent only under a current lease set for its
 * request id; without one its receipts are asked for. A standing holds the whole queue until it is
 * resumed, settled, dropped or forgotten. Stored records are kept apart from the queue, which
 * deletes one itself when the outcome is settled or refused.
 */
import { shallowRef } from 'vue'
import type { CreationChatApi, CreationCommandOutcome } from '../../chat/api/creation-chat-api'
import { isRefusal } from '@/api/api-client-error'
import { hashNormalizedText } from '../../chat/loop/submit-loop-answer'
import type { CreationCommand } from '../../chat/records/pending-creation-commands'
import {
  listPendingDiscussions,
  removePendingDiscussion,
  type PendingDiscussion,
} from '../../chat/records/pending-discussions'
import { isNativeDirectionProject } from '../../project/asset-reading'
import { buildConfirmItemCommand } from '../../project/creation-command-rules'
import type { CreationProject } from '../../project/creation-project'
import { generationFailureText } from '../../project/writing-availability'
import { isMaking, makingStandingOf, MAKING } from './creation-commands'
import { creationErrorText } from './creation-error-text'
import type { OneAtATime } from './one-at-a-time'
import type { ProjectState } from './project-state'
import type { Lease, StoryTalk } from './story-talk'

export const UNCERTAIN = '确认结果暂不确定，请重读状态后重试本次确认。'

/** Why the first of the queue waits for its teller: the story has changed, or nobody knows what became of it. */
export type QueueStanding = 'rebase' | 'reconcile'

/** Tells the steps that wait for a message whether it was taken. */
export interface AcceptanceKeys {
  accept(key: string): void
  block(key: string): void
}

interface QueueParts {
  state: ProjectState
  work: OneAtATime
  gate: AcceptanceKeys
  mayRun(storyId: string): boolean
  checkReceipts(discussion: PendingDiscussion): Promise<void>
  /**
   * Runs at the end of each pass through the queue, also when entries are left waiting.
   */
  onDrained(): void
}
type QueueApi = Pick<CreationChatApi, 'runCreationCommand'>

export type DiscussionQueue = ReturnType<typeof createDiscussionQueue>

/**
 * JSON keeps the two parts apart: "a:b" with "c" and "a" with "b:c" would give the same key if
 * they were joined by a colon.
 */
export const acceptanceKey = (ownerId: string, commandRequestId: string): string =>
  JSON.stringify([ownerId, commandRequestId])

/**
 * Summaries that were confirmed by saying so. Each is sent as long as the input that said it is the newest. After that, the queue
 * only asks what became of it, and never sends it again by itself.
 */
export function createDiscussionQueue(talk: StoryTalk, api: QueueApi, parts: QueueParts) {
  const { state, work, gate, mayRun, checkReceipts } = parts
  const queue = shallowRef<readonly PendingDiscussion[]>([])
  const standing = shallowRef<QueueStanding | null>(null)
  // By request id, and in memory only. An entry put back from storage has no lease until setLease
  // gives it one.
  const leases = new Map<string, Lease>()
  let draining: Promise<void> | undefined

  const keyOf = ({ commandRequestId }: PendingDiscussion): string => acceptanceKey(talk.ownerId(), commandRequestId)
  const isShown = (storyId: string): boolean => state.project.value?.storyId === storyId

  function leave(discussion: PendingDiscussion): void {
    queue.value = queue.value.filter((other) => other.commandRequestId !== discussion.commandRequestId)
    leases.delete(discussion.commandRequestId)
  }

  function drop(discussion: PendingDiscussion): void {
    // The standing and its error belong to the first entry, so dropping a later one leaves them.
    // This has to be asked before leave, after which another entry would be first.
    if (queue.value[0]?.commandRequestId === discussion.commandRequestId) {
      standing.value = null
      state.showError(null)
    }
    leave(discussion)
    void checkReceipts(discussion)
  }

  /** The rest waits for its teller. */
  function pause(next: QueueStanding, text: string): false {
    standing.value = next
    state.showError(text)
    return false
  }

  function enqueue(discussion: PendingDiscussion): void {
    // The confirm command is built from the review snapshot. Without one there is nothing to send,
    // and only the receipts can tell more.
    if (!discussion.reviewSnapshot) return void checkReceipts(discussion)
    if (!mayRun(discussion.storyId)) {
      if (isShown(discussion.storyId) && isNativeDirectionProject(state.project.value)) drop(discussion)
      return
    }
    if (!discussion.identity) return
    const isSame = (other: PendingDiscussion): boolean => other.commandRequestId === discussion.commandRequestId
    const isKnown = queue.value.some(isSame)
    // A known entry is replaced where it stands, so putting stored ones back twice changes neither
    // order nor number: [a, b] with a new b stays [a, b].
    queue.value = isKnown
      ? queue.value.map((other) => (isSame(other) ? discussion : other))
      : [...queue.value, discussion]
  }

  /** Sends something on behalf of an input, and refuses the answer when a newer one has begun. */
  async function sendUnder(
    lease: Lease,
    { storyId, inputTicket }: PendingDiscussion,
    command: CreationCommand,
  ): Promise<CreationCommandOutcome> {
    if (!lease.isCurrent()) throw new Error('creation_input_superseded')
    const outcome = await api.runCreationCommand({ storyId, command: { ...command, inputTicket } })
    // A late answer is refused even if it was a success. For a confirmation, the catch in confirm
    // then reads the story again to see what was done.
    if (!lease.isCurrent()) throw new Error('creation_input_superseded')
    return outcome
  }

  async function confirm(head: PendingDiscussion, lease: Lease): Promise<boolean> {
    const { storyId, commandRequestId, reviewSnapshot, identity, sessionId = '', text } = head
    if (!reviewSnapshot || !identity) return false
    const { userMessageEventId } = identity
    const message = { sessionId, userMessageEventId, quoteHash: hashNormalizedText(text) }
    const command = buildConfirmItemCommand(reviewSnapshot, commandRequestId, message)
    const end = work.begin(lease.isCurrent)
    try {
      // The work ends with the answer, whether it succeeds or fails, and so before the story is
      // shown or refreshed.
      const outcome = await sendUnder(lease, head, command).finally(end)
      if ('status' in outcome) return pause('reconcile', UNCERTAIN)
      state.show(outcome.project, outcome.notices)
      settle(head)
      return true
    } catch (failure) {
      if (!lease.isCurrent()) {
        leave(head)
        // It may have been taken all the same.
        await state.refresh(storyId, { keepsError: true })
        return true
      }
      // An error that is no refusal leaves open whether the command was taken. Entry and record
      // both stay, so the same request id can be looked up or sent again.
      if (!isRefusal(failure)) return pause('reconcile', UNCERTAIN)
      // After a refusal the record goes too, or requeueStored would bring the entry back. False
      // ends this pass, but no standing is set, so the next drain goes on with the rest.
      removePendingDiscussion(talk.ownerId(), commandRequestId)
      leave(head)
      gate.block(keyOf(head))
      state.showError(creationErrorText(failure))
      await state.refresh(storyId, { keepsError: true })
      return false
    }
  }

  /** The server has taken it. */
  function settle(discussion: PendingDiscussion): void {
    removePendingDiscussion(talk.ownerId(), discussion.commandRequestId)
    leave(discussion)
    gate.accept(keyOf(discussion))
    standing.value = null
    state.showError(null)
  }

  /** False when the rest has to wait. */
  async function takeHead(head: PendingDiscussion): Promise<boolean> {
    if (!head.identity || !head.sessionId) return false
    const lease = leases.get(head.commandRequestId)
    if (!lease?.isCurrent()) {
      void checkReceipts(head)
      leave(head)
      return true
    }
    try {
      // This read takes time, and a newer input may begin meanwhile. That is why sendUnder asks
      // the lease again before it sends.
      const project = await state.read(head.storyId, head.sessionId, lease.isCurrent)
      if (project && !isNativeDirectionProject(project)) return await confirm(head, lease)
      drop(head)
      return true
    } catch (failure) {
      if (!lease.isCurrent()) {
        leave(head)
        return true
      }
      // Without a standing the entry simply stays first, and the next drain tries it again.
      if (isShown(head.storyId)) state.showError(creationErrorText(failure))
      return false
    }
  }

  async function takeAll(): Promise<void> {
    const ownerId = talk.ownerId()
    // The first entry is looked up anew each round. When takeHead gives true it must have removed
    // its entry, or the loop would take the same one again.
    for (let head = queue.value[0]; head && talk.ownerId() === ownerId; head = queue.value[0]) {
      if (!(await takeHead(head))) break
    }
    const [left] = queue.value
    if (left && standing.value) gate.block(keyOf(left))
  }

  return {
    head: (): PendingDiscussion | undefined => queue.value[0],
    standing: (): QueueStanding | null => standing.value,
    enqueue,
    drop,
    pause,
    sendUnder,
    setLease: (commandRequestId: string, lease: Lease): void => void leases.set(commandRequestId, lease),
    /** What was said is sent anew under another id. */
    replaceHead(next: PendingDiscussion, lease: Lease): void {
      const [head] = queue.value
      if (head) leases.delete(head.commandRequestId)
      // The lease moves to the new id, as takeHead looks it up by that; without it the entry would
      // be let go unsent.
      leases.set(next.commandRequestId, lease)
      queue.value = [next, ...queue.value.slice(1)]
    },
    resume(): void {
      standing.value = null
      state.showError(null)
    },
    requeueStored: (): void => listPendingDiscussions(talk.ownerId()).forEach(enqueue),
    /** Works through the queue. Everybody who asks while that goes on waits for the same. */
    drain(): Promise<void> {
      if (standing.value) return Promise.resolve()
      // Cleared before onDrained runs, so a drain asked for from there starts a new pass instead
      // of getting the finished one.
      draining ??= takeAll().finally(() => {
        draining = undefined
        parts.onDrained()
      })
      return draining
    },
    /** What a read of the story tells of the first of the queue. */
    settleBy(project: CreationProject): string | undefined {
      const [head] = queue.value
      if (head?.storyId !== project.storyId || !project.generation) return undefined
      const making = makingStandingOf(project, head.commandRequestId)
      if (!making) return undefined
      // While it is being made the server has it, so waiting steps may go on, yet the entry stays
      // first until a later read shows the end. A failed one waits for a rebase; any other
      // standing settles it.
      if (isMaking(making)) {
        gate.accept(keyOf(head))
        pause('reconcile', MAKING)
      } else if (making === 'failed') pause('rebase', generationFailureText(project.generation))
      else settle(head)
      return making
    },
    /** What belongs to a story that is led by the talk itself. */
    dropStory(storyId: string): void {
      // Taken from storage, not from the queue, so entries that were never queued are dropped as
      // well.
      const stored = listPendingDiscussions(talk.ownerId()).filter((discussion) => discussion.storyId === storyId)
      stored.forEach(drop)
    },
    // Stored records stay, and requeueStored can bring them back.
    forget(): void {
      queue.value = []
      standing.value = null
      leases.clear()
    },
  }
}
