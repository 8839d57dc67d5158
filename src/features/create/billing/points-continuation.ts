import * as v from 'valibot'
import { decodeOrNull, lenient, nonEmpty, textIfGiven } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { steadyStorage, steadyWindowStorage } from '@/platform/steady-storage'
import type { KeyValueStorage } from '@/platform/storage'

const step = {
  ownerId: nonEmpty,
  /** The chat that the step belongs to; for a task that has none, its story or the task itself. */
  chatId: v.pipe(nonEmpty, v.maxLength(512)),
  startIntentId: textIfGiven,
  /** By `Date.now()`: when its owner last went to buy points for it. The yes to a contract counts from when it was said. */
  givenAt: lenient(v.number()),
}

/** Later its owner may have given it up, so it waits for another tap. */
const LIFE_MS = 24 * 3_600_000

const recordSchema = v.variant('kind', [
  v.object({ ...step, kind: v.literal('turn'), requestId: nonEmpty, taskId: textIfGiven, voiceMessageId: textIfGiven }),
  v.object({ ...step, kind: v.literal('voice'), requestId: nonEmpty, taskId: textIfGiven, voiceMessageId: nonEmpty }),
  v.object({
    ...step,
    kind: v.literal('background-start'),
    requestId: textIfGiven,
    taskId: textIfGiven,
    voiceMessageId: textIfGiven,
  }),
  v.object({
    ...step,
    kind: v.literal('background-resume'),
    requestId: nonEmpty,
    taskId: nonEmpty,
    voiceMessageId: textIfGiven,
    /** Of the task, when it was refused. If it halts again later, that is another step. */
    revision: lenient(v.number()),
  }),
  /** The yes to a contract, which names what was said yes to. */
  v.object({
    ...step,
    kind: v.literal('writing'),
    contractKey: nonEmpty,
    requestId: textIfGiven,
    taskId: textIfGiven,
    voiceMessageId: textIfGiven,
  }),
])

/** A step that was refused for lack of points, and goes on with the same ids once there are enough. */
export type PointsContinuationRecord = v.InferOutput<typeof recordSchema>

/** A storage that can't list its keys keeps one record for all. */
export type ContinuationStore = Pick<KeyValueStorage, 'get' | 'set' | 'remove'> & Partial<Pick<KeyValueStorage, 'keys'>>

export interface ContinuationFilter {
  chatId?: string
  taskId?: string
  requestId?: string
  kind?: PointsContinuationRecord['kind']
  excludeKind?: PointsContinuationRecord['kind'] | readonly PointsContinuationRecord['kind'][]
}

const SINGLE_KEY = 'lumo.creation-points-continuation.v1'
const RETURN_KEY = `${SINGLE_KEY}.return`

const isContinuationKey = (key: string): boolean => key === SINGLE_KEY || key.startsWith(`${SINGLE_KEY}:`)

function keyOf(record: PointsContinuationRecord): string {
  const { ownerId, chatId, kind, requestId = '', taskId = '', startIntentId = '' } = record
  const identity = JSON.stringify([ownerId, chatId, kind, requestId, taskId, startIntentId])
  return `${SINGLE_KEY}:${encodeURIComponent(identity)}`
}

/** Its owner goes to buy points for it. Gives the key under which it can be read again. */
export function savePointsContinuation(store: ContinuationStore, record: PointsContinuationRecord): string {
  const key = store.keys ? keyOf(record) : SINGLE_KEY
  store.set(key, record.kind === 'writing' ? record : { ...record, givenAt: Date.now() })
  return key
}

/** Nobody reads what waits for somebody else, what is too old, or what nobody knows the age of. */
export function readPointsContinuation(
  store: ContinuationStore,
  ownerId: string,
  key: string,
): PointsContinuationRecord | null {
  const record = isContinuationKey(key) ? decodeOrNull(recordSchema, store.get(key)) : null
  // A clock that was ahead by months has stamped nothing of use: `ageMs` would take it for new at each start of the app.
  return record?.ownerId === ownerId && Math.abs(Date.now() - (record.givenAt ?? 0)) <= LIFE_MS ? record : null
}

export interface StoredContinuation {
  key: string
  record: PointsContinuationRecord
}

/** What was left by a storage without keys comes first. */
export function listPointsContinuations(store: ContinuationStore, ownerId: string): StoredContinuation[] {
  const keys = [SINGLE_KEY, ...(store.keys?.() ?? []).filter((key) => key.startsWith(`${SINGLE_KEY}:`))]
  return keys.flatMap((key) => {
    const record = readPointsContinuation(store, ownerId, key)
    return record ? { key, record } : []
  })
}

export function findPointsContinuation(
  store: ContinuationStore,
  ownerId: string,
  { chatId, taskId, requestId, kind, excludeKind }: ContinuationFilter = {},
): PointsContinuationRecord | null {
  const found = listPointsContinuations(store, ownerId).find(
    ({ record }) =>
      (!chatId || record.chatId === chatId) &&
      (!taskId || record.taskId === taskId) &&
      (!requestId || record.requestId === requestId) &&
      (!kind || record.kind === kind) &&
      ![excludeKind].flat().includes(record.kind),
  )
  return found?.record ?? null
}

const FIELDS = ['ownerId', 'kind', 'chatId', 'requestId', 'taskId', 'voiceMessageId', 'startIntentId'] as const

/** Without a match, only the first one goes. */
export function removePointsContinuation(
  store: ContinuationStore,
  ownerId: string,
  match?: PointsContinuationRecord,
): void {
  const own = listPointsContinuations(store, ownerId)
  const removed = match
    ? own.filter(({ record }) => FIELDS.every((field) => record[field] === match[field]))
    : own.slice(0, 1)
  for (const { key } of removed) store.remove(key)
}

interface SaidNow {
  isInTalk(chatId: string): boolean
  /** The texts that are being sent again just now. */
  isResent(requestId: string): boolean
}

/**
 * Somebody has said something newer: a text that waits for points in the same talk doesn't leave by itself any more, and
 * nobody is led away to one in another chat.
 */
export function dropWaitingTurns(ownerId: string, { isInTalk, isResent }: SaidNow): void {
  for (const { key, record } of listPointsContinuations(steadyStorage, ownerId)) {
    if (record.kind !== 'turn' || isResent(record.requestId)) continue
    clearContinuationReturn(ownerId, key)
    if (isInTalk(record.chatId)) steadyStorage.remove(key)
  }
}

/** On the web each window comes back from its own purchase. */
const returnStorage = (): KeyValueStorage => (__PHONE__ ? steadyStorage : steadyWindowStorage)

/** Says what the create tab goes on with when the user comes back from buying points. */
export const setContinuationReturn = (owner: string, key: string): void =>
  returnStorage().set(RETURN_KEY, { owner, id: key })

export function readContinuationReturn(owner: string): string {
  const stored = owner ? returnStorage().get(RETURN_KEY) : null
  return isObjectRecord(stored) && typeof stored.id === 'string' ? stored.id : ''
}

export function clearContinuationReturn(owner: string, key: string): void {
  if (key && readContinuationReturn(owner) === key) returnStorage().remove(RETURN_KEY)
}
