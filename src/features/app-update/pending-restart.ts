import * as v from 'valibot'
import { decodeOrNull, positiveInteger } from '@/lib/decode'
import { storage } from '@/platform/storage'

const KEY = 'lumo.app-update.pending-restart.v1'
const code = positiveInteger
const recordSchema = v.pipe(
  v.object({ nativeVersionCode: code, resourceVersionCode: code }),
  v.check(({ nativeVersionCode, resourceVersionCode }) => resourceVersionCode > nativeVersionCode),
)
type PendingRestart = v.InferOutput<typeof recordSchema>

/** Lasts for the process, should the phone have refused it. */
let remembered: PendingRestart | undefined

function keep(record: PendingRestart | undefined): void {
  remembered = record
  try {
    storage.set(KEY, record ? JSON.stringify(record) : '')
  } catch {
    // What is in memory counts until the restart.
  }
}

function readStored(): PendingRestart | null {
  try {
    return decodeOrNull(recordSchema, JSON.parse(String(storage.get(KEY))))
  } catch {
    return null
  }
}

export const notePendingRestart = (record: PendingRestart): void => keep(record)

/** A newer version was installed and runs after the next start. */
export function isRestartPending(nativeCode: number, resourceCode: number): boolean {
  const record = remembered ?? readStored()
  if (!record) return false
  if (record.nativeVersionCode === nativeCode && resourceCode < record.resourceVersionCode) {
    remembered = record
    return true
  }
  keep(undefined)
  return false
}
