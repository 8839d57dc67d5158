import { hashAccountKey } from '@/lib/account-key'
import { storage } from '@/platform/storage'

interface Launch {
  creationTaskId: string
  startRequestId?: string
}

const seen = new Set<string>()

/** True the first time that the start of a task is told of on this phone, so that it is celebrated once. */
export function isFirstLaunch(accountId: string, { creationTaskId, startRequestId }: Launch): boolean {
  if (!accountId.trim() || !creationTaskId || !startRequestId) return false
  const key = `lumo.create.launch.v1:${hashAccountKey(accountId)}:${creationTaskId}:${startRequestId}`
  const isKnown = seen.has(key) || isStored(key)
  seen.add(key)
  try {
    if (!isKnown) storage.set(key, true)
  } catch {
    // At worst it is celebrated once more after a restart.
  }
  return !isKnown
}

function isStored(key: string): boolean {
  try {
    return storage.get(key) === true
  } catch {
    return false
  }
}
