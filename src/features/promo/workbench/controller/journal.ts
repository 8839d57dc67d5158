import { cloneJsonValue } from '@/lib/clone-json-value'
import { createListeners } from '@/lib/listeners'
import { ageMs } from '@/platform/clock'
import type { PromoWorkbenchIntent } from '../commands/intent'
import { id, workbenchDecoder } from '../records/fields'
import { PromoWorkbenchError, SYNCING } from '../workbench-error'
import {
  readWorkbenchRecovery,
  type PromoAssetUseEntry,
  type PromoConfirmationSnapshot,
  type PromoWorkbenchRecoveryRecord,
} from './recovery-record'

export interface JournalDependencies {
  /** A new key with every call. */
  key(): string
  /** Throws when somebody else is signed in by now, or the service has changed. */
  check(): void
  restore(): unknown
  remember(record: PromoWorkbenchRecoveryRecord): void
}

export interface PromoRecoveryState {
  pending: boolean
  /** The server waits for something before it goes on. */
  paused: boolean
  assetUses: PromoAssetUseEntry[]
}

/** "required": what can't be written down doesn't happen. "best-effort": it has happened already, and is written down later. */
export type WriteMode = 'required' | 'best-effort'

const CONFIRMATION_LASTS_MS = 86_400_000

export const stillPending = (message: string = SYNCING.message): PromoWorkbenchError =>
  new PromoWorkbenchError(message, 'pending')

export type WorkbenchJournal = ReturnType<typeof createWorkbenchJournal>

/** Writes down what is wanted before it is sent. One operation is under way at a time. */
export function createWorkbenchJournal(productionId: string, { key, check, restore, remember }: JournalDependencies) {
  const newKey = workbenchDecoder(id)
  let record: PromoWorkbenchRecoveryRecord = { version: 1, productionId: newKey(productionId), pending: null }
  let isClosed = false
  let holder: { isWanted(): boolean; end: Promise<void> } | undefined
  let isUnsaved = false
  let hasFailedToRestore = false
  /** Grows whenever the uses of assets may have changed. */
  let useRevision = 0
  const recoveryListeners = createListeners<[state: PromoRecoveryState]>()

  function assertCurrent(): void {
    if (isClosed) throw new PromoWorkbenchError('当前制作已关闭', 'forbidden')
    check()
  }

  try {
    assertCurrent()
    readWorkbenchRecovery(restore(), productionId, (part) => (record = { ...record, ...part }))
  } catch {
    hasFailedToRestore = true
  }

  const assetUses = (): readonly PromoAssetUseEntry[] => record.assetUses ?? []

  function write(changes: Partial<PromoWorkbenchRecoveryRecord>, mode: WriteMode = 'required'): void {
    const { assetUses: uses = [], ...next } = { ...record, ...changes }
    const written = cloneJsonValue({ ...next, ...(uses.length > 0 && { assetUses: uses }) })
    try {
      remember(written)
      isUnsaved = false
    } catch {
      if (mode === 'required') throw new PromoWorkbenchError('无法保存恢复信息，请检查本机存储后重试')
      isUnsaved = true
    }
    record = written
    recoveryListeners.tell(recoveryState())
  }

  /** Says nothing of another operation than the one under way, and nothing any more after a day. */
  function lastConfirmation(): PromoConfirmationSnapshot | null {
    const { confirmation, pending } = record
    if (!confirmation || ageMs(confirmation.observedAt) > CONFIRMATION_LASTS_MS) return null
    return !pending || isAbout(confirmation, pending) ? confirmation : null
  }

  function recoveryState(): PromoRecoveryState {
    const isPending = record.pending !== null
    return {
      pending: isPending,
      paused: isPending && lastConfirmation()?.state === 'blocked',
      assetUses: cloneJsonValue([...assetUses()]),
    }
  }

  async function section<T>(
    isMutating: boolean,
    run: () => Promise<T>,
    isWanted: () => boolean = () => true,
  ): Promise<T> {
    assertCurrent()
    if (hasFailedToRestore) throw new PromoWorkbenchError('操作恢复信息不可用，请保留当前页面并稍后重试')
    if (holder?.isWanted()) throw new PromoWorkbenchError('请等待当前操作完成')
    if (holder) {
      // What was given up sends nobody away: its last answer is waited for.
      await holder.end
      return section(isMutating, run, isWanted)
    }
    let end = (): void => {}
    holder = { isWanted, end: new Promise((resolve) => (end = resolve)) }
    if (isMutating) useRevision += 1
    try {
      return await run()
    } finally {
      holder = undefined
      end()
      if (isMutating) useRevision += 1
    }
  }

  return {
    productionId,
    assertCurrent,
    /** Runs alone: a second one fails at once, as long as somebody wants the first. */
    section,
    key(): string {
      assertCurrent()
      return newKey(key())
    },
    hasFailedToRestore: () => hasFailedToRestore,
    pending: (): PromoWorkbenchIntent | null => record.pending,
    assetUses,
    useRevision: () => useRevision,
    write,
    setAssetUses(uses: PromoAssetUseEntry[], mode: WriteMode = 'best-effort', pending = record.pending): void {
      write({ assetUses: uses, pending }, mode)
      useRevision += 1
    },
    /** Tries again what could not be written down. */
    flush(): void {
      if (!isUnsaved) return
      try {
        remember(cloneJsonValue(record))
        isUnsaved = false
      } catch {
        // Next time, perhaps.
      }
    },
    confirmationSnapshot(): PromoConfirmationSnapshot | null {
      assertCurrent()
      return cloneJsonValue(lastConfirmation())
    },
    subscribeRecovery(listener: (state: PromoRecoveryState) => void): () => void {
      assertCurrent()
      listener(recoveryState())
      return recoveryListeners.add(listener)
    },
    close(): void {
      isClosed = true
      recoveryListeners.clear()
    },
  }
}

function isAbout(confirmation: PromoConfirmationSnapshot, pending: PromoWorkbenchIntent): boolean {
  if (confirmation.action !== pending.action) return false
  const canonicalKey = 'canonicalKey' in pending ? pending.canonicalKey : undefined
  const isSameKey = [pending.command.operation_key, canonicalKey].includes(confirmation.operationKey)
  return (
    isSameKey &&
    (pending.action !== 'use' || ('viewRef' in confirmation && confirmation.viewRef === pending.command.view_ref))
  )
}
