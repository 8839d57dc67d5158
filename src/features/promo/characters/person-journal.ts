import { shallowRef } from 'vue'
import { PromoWorkbenchError } from '../workbench/workbench-error'
import type { PersonWorkbenchClient } from './person-client'
import {
  isSent,
  operationKeyOf,
  readStoredOperation,
  operationRoleOf,
  type PendingOf,
  type PendingPersonOperation,
} from './person-operations'

type Storage = Pick<PersonWorkbenchClient, 'restore' | 'remember' | 'restoreArchives' | 'archive'>
type ArchivedOperation = PendingOf<'generate'> | PendingOf<'confirm'>

export type PersonJournal = ReturnType<typeof createPersonJournal>

/**
 * The one thing that is under way, written down before it is sent, and what the creator has left behind while the server still
 * worked on it.
 */
export function createPersonJournal(storage: () => Storage | null, roleOnScreen: () => string | undefined) {
  const pending = shallowRef<PendingPersonOperation | null>(null)
  const archives = shallowRef<readonly PendingPersonOperation[]>([])
  /** Left behind, and never begun by the server. */
  const lost = new Set<string>()

  /** Throws when the phone can't keep it. Then it must not be sent. */
  function write(operation: PendingPersonOperation | null): void {
    keep(() => storage()?.remember(operation))
    pending.value = operation
  }

  function isArchived(operation: PendingPersonOperation): operation is ArchivedOperation {
    return isSent(operation) && !lost.has(operationKeyOf(operation))
  }

  function archive(operation: PendingPersonOperation): void {
    keep(() => storage()?.archive(operation))
    const isOther = (one: PendingPersonOperation): boolean =>
      one.kind !== operation.kind || operationKeyOf(one) !== operationKeyOf(operation)
    archives.value = [...archives.value.filter(isOther), operation]
  }
  /** What was never begun isn't wanted any more once its creator does something else for the same character. */
  const archiveAsOver = ({ next: _next, ...order }: PendingOf<'prepare'>): void => archive(order)

  return {
    pending,
    archives,
    write,
    /** Only while it is still this one. */
    settle(operation: PendingPersonOperation | null): void {
      if (operation && pending.value === operation) write(null)
    },
    restore(): void {
      pending.value = readStoredOperation(storage()?.restore())
      archives.value = (storage()?.restoreArchives() ?? []).flatMap((stored) => readStoredOperation(stored) ?? [])
    },
    /** Makes room for something else. The server goes on with it, and what it never heard of waits for its character. */
    archivePending(): void {
      const operation = pending.value
      if (!operation) return
      if (operation.kind === 'prepare' && operationRoleOf(operation) === roleOnScreen()) archiveAsOver(operation)
      else archive(operation)
      write(null)
    },
    /** What was ordered for the character on the screen, and never begun. */
    takeUp(): boolean {
      const order = pending.value
        ? undefined
        : archives.value.filter((one) => operationRoleOf(one) === roleOnScreen()).at(-1)
      if (order?.kind !== 'prepare' || !order.next) return false
      write(order)
      archiveAsOver(order)
      return true
    },
    /** What was left behind and may still be under way, unless one knows better. */
    openArchives: (isSettled: (operationKey: string) => boolean): ArchivedOperation[] =>
      archives.value.filter(isArchived).filter((operation) => !isSettled(operationKeyOf(operation))),
    markLost: (operationKey: string): void => void lost.add(operationKey),
    /** Of somebody who is drawn, or was left to the server. */
    findDrawing(operationKey: string): PendingOf<'generate'> | undefined {
      return [pending.value, ...archives.value].find(
        (one): one is PendingOf<'generate'> => one?.kind === 'generate' && one.body.operation_key === operationKey,
      )
    },
    /** Nothing else was begun for its role since. */
    isNewest(order: PendingOf<'generate'>): boolean {
      const begun = [...archives.value.filter(isArchived), pending.value]
      return begun.filter((one) => one && operationRoleOf(one) === order.role).at(-1) === order
    },
    findConfirmation(operationKey: string): PendingOf<'confirm'> | undefined {
      const known = [pending.value, ...archives.value]
      return known.find(
        (one): one is PendingOf<'confirm'> => one?.kind === 'confirm' && one.body.operation_key === operationKey,
      )
    },
    reset(): void {
      pending.value = null
      archives.value = []
      lost.clear()
    },
  }
}

function keep(write: () => void): void {
  try {
    write()
  } catch (failure) {
    if (failure instanceof PromoWorkbenchError) throw failure
    throw new PromoWorkbenchError('无法保存恢复信息，请检查本机存储后重试')
  }
}
