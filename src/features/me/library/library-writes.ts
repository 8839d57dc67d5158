import { isRefusal } from '@/api/api-client-error'
import { lookUp, newKey, sendOnce, type Outcome } from '@/api/send-once'
import { cloneJsonValue } from '@/lib/clone-json-value'
import { createLibraryJournal, isLibraryCommand, type LibraryCommand } from './library-command'
import type { LibraryConnection } from './library-connection'
import { libraryDataError, PersonalLibraryError, toPersonalLibraryError } from './library-error'
import { decodeLibraryOperation, libraryRequestStateSchema, type LibraryOperation } from './library-records'

const ACCEPTED = 202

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

  /** Only a write whose end is known makes room for another one. */
  function end(outcome: Outcome<LibraryOperation>): LibraryOperation {
    // Whoever has left hears nothing, and finds it open when they are back.
    connection.check()
    if (outcome.kind === 'open') {
      throw outcome.error === undefined ? unconfirmedError() : toPersonalLibraryError(outcome.error, false)
    }
    settle()
    if (outcome.kind === 'refused') throw outcome.error
    return outcome.data
  }

  function operationIn(reply: unknown): LibraryOperation {
    const operation = decodeLibraryOperation(reply)
    if (!operation) throw unconfirmedError()
    return operation
  }

  async function send({ key, path, method, body, etag }: LibraryCommand): Promise<LibraryOperation> {
    const headers = {
      'Content-Type': 'application/json',
      'Idempotency-Key': key,
      ...(etag !== undefined && { 'If-Match': etag }),
    }
    const reply = await connection.send(path, { method, headers, body: JSON.stringify(body) })
    if (reply.status === ACCEPTED) throw unconfirmedError()
    return operationIn(reply.data)
  }

  /** What the server has of a write. */
  async function ask(key: string): Promise<Outcome<LibraryOperation>> {
    const request = await connection.read(libraryRequestStateSchema, `/requests/${encodeURIComponent(key)}`)
    if (request.state !== 'completed') return { kind: 'open' }
    const { status, body } = request.result
    if (isRefusal({ status })) return { kind: 'refused', error: toPersonalLibraryError({ status }, false) }
    if (status < 200 || status >= 300 || status === ACCEPTED) throw libraryDataError()
    return { kind: 'done', data: operationIn(body) }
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
        const command = cloneJsonValue<unknown>({ key: newKey(), path, method, body, ...etag })
        if (!isLibraryCommand(command)) throw libraryDataError()
        note(command)
        // Its owner checks by themselves what became of a lost one.
        return end(await sendOnce({ key: command.key, send: () => send(command) }))
      }),

    /** Finds out what became of the open write, and sends the very same again where the server has no end of it. */
    recover: (): Promise<LibraryOperation | null> =>
      alone(async () => {
        checkRecovery()
        if (!pending) return null
        const command = pending
        const look = () => ask(command.key)
        const known = await lookUp(look)
        const hasAnEnd = known !== null && (known.kind !== 'open' || known.error !== undefined)
        if (hasAnEnd) return end(known)
        if (!canWrite()) throw new PersonalLibraryError('资产库暂不支持修改，请稍后核对原操作')
        return end(await sendOnce({ key: command.key, send: () => send(command), ask: look }))
      }),

    pending: (): LibraryCommand | null => cloneJsonValue(pending),
    /** What was noted can't be read, so nobody knows whether a write is open. */
    recoveryBlocked: (): boolean => isRecoveryBlocked,
  }
}
