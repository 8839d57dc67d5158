import { steadyStorage } from '@/platform/steady-storage'
import {
  findPointsContinuation,
  removePointsContinuation,
  savePointsContinuation,
  type PointsContinuationRecord,
} from '../../../billing/points-continuation'
import type { ContractCard } from '../../../chat/writing/contract-card'
import type { WaitingYes } from '../points/points-resume'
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

/** Keeps a yes that was refused for lack of points, and gives it again only to the very same contract. */
export function createRefusedYes(scope: WritingScope, parts: RefusedYesParts) {
  const { card, mayAnswer, requestId } = parts
  /** When the yes was given that is just being repeated. */
  let repeatedFrom: number | undefined

  const find = (): PointsContinuationRecord | null =>
    findPointsContinuation(steadyStorage, scope.ownerId(), { chatId: scope.chatId(), kind: 'writing' })

  /** Somebody has answered the contract anew. */
  function withdraw(): void {
    for (let record = find(); record; record = find()) removePointsContinuation(steadyStorage, scope.ownerId(), record)
  }

  const waiting: WaitingYes = {
    mayRepeat: () => parts.isWritten() || (card() !== null && mayAnswer()),
    async repeat(record) {
      await parts.readInbox()
      if (parts.isWritten() || record.contractKey !== card()?.fingerprint) return 'done'
      if (!mayAnswer()) return 'unheard'
      // Nobody can tell afterwards how far a yes has come that is cut off. So it is never sent twice.
      withdraw()
      repeatedFrom = record.givenAt
      await parts.sayYes(record.requestId).finally(() => (repeatedFrom = undefined))
      return find() ? 'refused' : 'done'
    },
  }

  return {
    ...waiting,
    withdraw,
    /** What goes on by itself after a purchase; null when the contract isn't on the screen. */
    note(): PointsContinuationRecord | null {
      const [ownerId, chatId, contractKey] = [scope.ownerId(), scope.chatId(), card()?.fingerprint]
      if (!ownerId || !chatId || !contractKey) return null
      const record: PointsContinuationRecord = {
        kind: 'writing',
        ownerId,
        chatId,
        contractKey,
        requestId: requestId(),
        givenAt: repeatedFrom ?? Date.now(),
      }
      if (repeatedFrom !== undefined) savePointsContinuation(steadyStorage, record)
      return record
    },
  }
}
