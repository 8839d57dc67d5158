import { failureFacts, isAccessRefused, isRefusal } from '@/api/api-client-error'
import { cloneJsonValue } from '@/lib/clone-json-value'
import { createUuid } from '@/platform/random'
import { createLibraryJournal, isLibraryCommand, type LibraryCommand } from './library-command'
import type { LibraryConnection } from './library-connection'
import { libraryDataError, PersonalLibraryError, toPersonalLibraryError } from './library-error'
import {
  decodeLibraryOperation,
  libraryRequestStateSchema,
  type LibraryOperation,
  type LibraryRequestState,
} from './library-records'

const ACCEPTED = 202
/** A write whose owner has left before its answer fails with 401, too. */
const isRefused = (error: unknown): boolean => isRefusal(error) && failureFacts(error).status !== 401

const unconfirmedError = () => new PersonalLibraryError('操作结果待确认，请核对原操作')
const journalError = () => new PersonalLibraryError('无法保存操作恢复信息，请检查存储后重试')

/**
 * One write at a time. It is noted before it is sent, and stays noted until it is known what became of it. Until then there
 * is no other one.
 */
export function createLibraryWrites(connection: LibraryConnection, storageKey: string, canWrite: () => boolean) {
  const journal = createLibraryJournal(storageKey)
  let pending: LibraryCommand | null = null
  let isBusy = false
  let isRecoveryBlocked = false

  function readJournal(): void {
    try {
      pending = journal.read() ?? pending
    } catch {
      isRecoveryBlocked = true
    }
  }

  function note(command: LibraryCommand): void {
    try {
      journal.write(command)
    } catch {
      throw journalError()
    }
    pending = command
  }

  function settle(): void {
    try {
      journal.remove()
    } catch {
      throw journalError()
    }
    pending = null
  }

  /** A write that was refused is over; any other failure leaves it open. */
  function endIfRefused(error: unknown): never {
    if (isRefused(error)) settle()
    throw error
  }

  function end(reply: unknown): LibraryOperation {
    const operation = decodeLibraryOperation(reply)
    if (!operation) throw unconfirmedError()
    settle()
    return operation
  }

  /** `isKnown`: the server is at it already, whoever may write now. */
  async function dispatch(command: LibraryCommand, isKnown = false): Promise<LibraryOperation> {
    const { key, path, method, body, etag } = command
    if (!canWrite()) throw new PersonalLibraryError('资产库暂不支持修改，请稍后核对原操作')
    const headers = {
      'Content-Type': 'application/json',
      'Idempotency-Key': key,
      ...(etag !== undefined && { 'If-Match': etag }),
    }
    const reply = await connection.send(path, { method, headers, body: JSON.stringify(body) }).catch((error) => {
      if (isKnown && isAccessRefused(error)) throw error
      return endIfRefused(error)
    })
    if (reply.status === ACCEPTED) throw unconfirmedError()
    return end(reply.data)
  }

  /** Null when the server has never heard of the write. */
  async function readRequestState(key: string): Promise<LibraryRequestState | null> {
    try {
      return await connection.read(libraryRequestStateSchema, `/requests/${encodeURIComponent(key)}`)
    } catch (error) {
      if (error instanceof PersonalLibraryError && error.status === 404) return null
      throw error
    }
  }

  async function alone<T>(work: () => Promise<T>): Promise<T> {
    connection.check()
    if (isBusy) throw new PersonalLibraryError('操作正在核对，请稍候')
    isBusy = true
    try {
      return await work()
    } finally {
      isBusy = false
    }
  }

  function checkRecovery(): void {
    if (isRecoveryBlocked) throw new PersonalLibraryError('操作恢复信息暂不可读，请重新进入后重试')
  }

  readJournal()

  return {
    /** Without a revision it makes something new. */
    mutate: (path: string, method: string, body: object, revision?: string): Promise<LibraryOperation> =>
      alone(async () => {
        if (!canWrite()) throw new PersonalLibraryError('资产库暂不支持修改', 403)
        // Another window may have noted a write meanwhile.
        readJournal()
        checkRecovery()
        if (pending) throw new PersonalLibraryError('请先核对上一项操作结果')
        const etag = revision === undefined ? {} : { etag: `"${revision}"` }
        const command = cloneJsonValue<unknown>({ key: createUuid(), path, method, body, ...etag })
        if (!isLibraryCommand(command)) throw libraryDataError()
        note(command)
        return dispatch(command)
      }),

    /** Finds out what became of the open write, and sends the very same again where the server has no end of it. */
    recover: (): Promise<LibraryOperation | null> =>
      alone(async () => {
        checkRecovery()
        if (!pending) return null
        const command = pending
        const state = await readRequestState(command.key)
        if (state?.state !== 'completed') return dispatch(command, state !== null)
        const { status, body } = state.result
        if (isRefused({ status })) endIfRefused(toPersonalLibraryError({ status }, false))
        if (status < 200 || status >= 300 || status === ACCEPTED) throw libraryDataError()
        return end(body)
      }),

    pending: (): LibraryCommand | null => cloneJsonValue(pending),
    /** What was noted can't be read, so nobody knows whether a write is open. */
    recoveryBlocked: (): boolean => isRecoveryBlocked,
  }
}
