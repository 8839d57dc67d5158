import { shallowRef, watch } from 'vue'
import { storage } from '@/platform/storage'
import {
  findPointsContinuation,
  removePointsContinuation,
  savePointsContinuation,
  type PointsContinuationRecord,
} from '../../../billing/points-continuation'
import type { ContractCard } from '../../../chat/writing/contract-card'
import type { WritingScope } from '../writing-scope'

interface RefusedYesParts {
  /** The contract that is on the screen. */
  card(): ContractCard | null
  /** Whether a yes would be taken now. */
  mayAnswer(): boolean
  /** Finds out whether the story is being written already. */
  readInbox(): Promise<unknown>
  isWritten(): boolean
  /** What the yes was sent under; a plain contract has none. */
  requestId(): string | undefined
  sayYes(requestId: string | undefined): Promise<unknown>
}

/**
 * Keeps a yes that was refused for lack of points, and gives it again by itself: once at each visit, and only to the very
 * same contract.
 */
export function createRefusedYes(scope: WritingScope, parts: RefusedYesParts) {
  const { card, mayAnswer, requestId } = parts
  /** The visit in which a yes waits for its contract. */
  const dueIn = shallowRef<number>()
  let isRepeating = false

  const find = (): PointsContinuationRecord | null =>
    findPointsContinuation(storage, scope.ownerId(), { chatId: scope.chatId(), kind: 'writing' })

  function withdraw(): void {
    for (let record = find(); record; record = find()) removePointsContinuation(storage, scope.ownerId(), record)
  }

  async function repeat(): Promise<void> {
    const record = find()
    dueIn.value = undefined
    if (record?.kind !== 'writing') return
    // Nobody can tell afterwards how far a yes has come that is cut off. So it is never sent twice.
    withdraw()
    if (record.contractKey !== card()?.fingerprint) return
    isRepeating = true
    await parts.sayYes(record.requestId).finally(() => (isRepeating = false))
  }
  watch(
    () => dueIn.value === scope.context().pageEpoch && card() !== null && mayAnswer(),
    (isNow) => void (isNow && repeat()),
  )

  return {
    /** The chat has been read. */
    async resume(): Promise<void> {
      const { pageEpoch } = scope.context()
      if (!find()) return
      await parts.readInbox()
      if (parts.isWritten()) withdraw()
      else dueIn.value = pageEpoch
    },
    /** Somebody has answered the contract anew. */
    withdraw,
    /** What goes on by itself after a purchase; null when the contract isn't on the screen. */
    note(): PointsContinuationRecord | null {
      const [ownerId, chatId, contractKey] = [scope.ownerId(), scope.chatId(), card()?.fingerprint]
      if (!ownerId || !chatId || !contractKey) return null
      const record: PointsContinuationRecord = { kind: 'writing', ownerId, chatId, contractKey, requestId: requestId() }
      if (isRepeating) savePointsContinuation(storage, record)
      return record
    },
  }
}
