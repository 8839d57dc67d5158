import { storage } from '@/platform/storage'

const MOST_SEEN = 200

/** True the first time that somebody meets something in a review. What can't be noted doesn't count as met. */
export function markReviewSeen(userId: string, key: string): boolean {
  if (!userId) return false
  const place = `lumo.createChat.reviewSeen.v1:${userId}`
  try {
    const stored = storage.get(place)
    const seen = Array.isArray(stored) ? stored.filter((entry) => typeof entry === 'string') : []
    if (seen.includes(key)) return false
    storage.set(place, [...seen.slice(1 - MOST_SEEN), key])
    return true
  } catch {
    return false
  }
}
