import { computed, shallowRef } from 'vue'
import { chineseTextOr } from '@/lib/chinese-text'
import { readUntil } from '@/lib/read-until'
import { showToast } from '@/platform/messages'
import type { CreationChatApi, LoopCommandOutcome } from '../../chat/api/creation-chat-api'
import { decodeCreationLoop, loopStoryId, type CreationLoop } from '../../chat/loop/creation-loop'
import { readLoopById, type LoopRead } from '../../chat/loop/submit-loop-answer'
import { snapshotFailureCopy } from '../../chat/materials/story-card-flow'
import type { CreationProject } from '../../project/creation-project'
import { createOneAtATime } from './one-at-a-time'
import type { StoryTalk } from './story-talk'
import { usePolling } from './use-polling'

const POLL_PAUSE_MS = 2000
const NOT_DONE = '这次操作没成功，请重试。'

const REFUSALS: Readonly<Record<string, string>> = {
  idempotency_key_conflict: '这次操作和之前那次参数不一致，请重新操作。',
  answered_by_other_device: '这个问题已经在其它设备上回答过了，请看最新状态。',
  version_stale: '你看的版本已经更新了，请重新查看后再确认。',
  // The loop is read again, and shows what became of it.
  accepted: '',
  commit_unknown: '',
}

/** Whose direction a command is about. */
export interface LoopSubject {
  storyId: string | null
  chatId: string | null
  project: CreationProject | null
}

interface LoopParts {
  /** Finds the one that this talk has brought, be it by what was said a moment ago. */
  findOwn(isAfterTurn: boolean, isSameVisit: () => boolean): Promise<LoopRead>
  mayCommit(subject: LoopSubject): boolean
}

export type DirectionLoop = ReturnType<typeof createDirectionLoop>

/** The talk about a story's direction, as the server leads it. */
export function createDirectionLoop(
  talk: StoryTalk,
  api: Pick<CreationChatApi, 'fetchLoopById'>,
  { findOwn, mayCommit }: LoopParts,
) {
  const loop = shallowRef<CreationLoop | null>(null)
  const committing = createOneAtATime()
  let latestRead = 0
  let hasFailed = false
  /** The server has seen a story in what was told, and somebody may still be told that there is none. */
  let isAwaited = false
  /** It has seen it in what was said here, in this very visit. */
  let isAfterTurn = (): boolean => false

  /** Without an id, the one of this talk. A read that fails changes nothing. */
  async function read(loopId?: string): Promise<void> {
    const own = ++latestRead
    const isSameVisit = talk.captureVisit()
    const isCurrent = (): boolean => own === latestRead && isSameVisit()
    const isOlder = (next: CreationLoop): boolean =>
      next.id === loop.value?.id && (next.stateVersion ?? 0) < (loop.value.stateVersion ?? 0)
    const isNews = (next: CreationLoop): boolean =>
      !isOlder(next) && (next.id !== loop.value?.id || next.stateVersion !== loop.value.stateVersion)
    const comesOfTurn = isAfterTurn()
    const found = await readUntil(
      () => (loopId ? readLoopById(api, loopId) : findOwn(comesOfTurn, isSameVisit)),
      (reading) => !isAwaited || !isCurrent() || (reading.status === 'found' && isNews(reading.loop)),
    )
    if (!isCurrent()) return
    hasFailed = found.status === 'unknown'
    isAwaited = false
    isAfterTurn = () => false
    // Not every server knows at once of an answer that it was given.
    if (found.status === 'unknown' || (found.status === 'found' && isOlder(found.loop))) return
    loop.value = found.status === 'found' ? found.loop : null
  }

  usePolling({
    pauseMs: POLL_PAUSE_MS,
    isNeeded: () => talk.isActive() && ['processing', 'confirming'].includes(loop.value?.phase ?? ''),
    read: () => read(loop.value?.id),
    hasFailed: () => hasFailed,
  })

  function tellRefusal({ status, message }: LoopCommandOutcome): void {
    const known = typeof status === 'string' ? REFUSALS[status] : undefined
    const told = typeof message === 'string' ? snapshotFailureCopy({ message }).copy : ''
    const text = known ?? chineseTextOr(told, NOT_DONE)
    if (text) showToast({ text, isFailure: true })
  }

  /** One at a time. Null when it was refused or dropped, or has failed. */
  async function commit(
    subject: LoopSubject,
    command: () => Promise<LoopCommandOutcome>,
    isWanted: () => boolean = () => true,
  ): Promise<LoopCommandOutcome | null> {
    const isSameVisit = talk.captureVisit()
    const isCurrent = (): boolean => isSameVisit() && isWanted()
    committing.releaseStale()
    if (!isCurrent() || committing.isBusy.value || !mayCommit(subject)) return null
    const end = committing.begin(isCurrent)
    const loopId = loop.value?.id
    try {
      const outcome = await command()
      if (!isCurrent()) return null
      const snapshot =
        outcome.status === 'accepted' && 'snapshot' in outcome ? decodeCreationLoop(outcome.snapshot) : null
      if (snapshot) {
        latestRead += 1
        loop.value = snapshot
      } else {
        tellRefusal(outcome)
        await read(loopId)
      }
      return outcome
    } catch {
      if (!isCurrent()) return null
      showToast({ text: '网络不太好，正在重新读取最新状态…' })
      await read(loopId)
      return null
    } finally {
      end()
    }
  }

  return {
    loop: computed(() => loop.value),
    storyId: computed(() => loopStoryId(loop.value)),
    isBusy: committing.isBusy,
    releaseStale: committing.releaseStale,
    read,
    /** Something new is there to be read: by what was said here, or else perhaps in another talk. */
    readNews({ wasSaidHere = true } = {}): Promise<void> {
      isAwaited = true
      if (wasSaidHere) isAfterTurn = talk.captureVisit()
      return read()
    },
    commit,
    forget(): void {
      latestRead += 1
      isAwaited = false
      isAfterTurn = () => false
      loop.value = null
    },
  }
}
