import { captureConsumerScope } from '@/api/service-runtime'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { storage } from '@/platform/storage'

const decided = new Set<string>()

/** One welcome for each person and service on this phone. '' when nobody is signed in. */
export function readWelcomeKey(): string {
  const userId = getConsumerLoginIdentity()?.userId
  return userId ? `lumo.points-tasks-welcome.v1.${JSON.stringify([userId, captureConsumerScope().origin])}` : ''
}

/** True for the first who asks. A phone that remembers nothing welcomes once in each run of the app. */
export function claimTasksWelcome(key: string): boolean {
  if (!key || decided.has(key)) return false
  decided.add(key)
  try {
    if (storage.get(key) === true) return false
    storage.set(key, true)
  } catch {
    // Told by the set above.
  }
  return true
}
