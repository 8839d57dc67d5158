import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { serverTimeOf } from '@/platform/clock'
import { readReaderBookmark, readerStorage } from '../reader-storage'

const keyOf = (releaseId: string): string => `lumo.reading.progress.unsent.${releaseId}`

/** Notes whose place has yet to reach the server, should the app end before it does. */
export function noteUnsentPlace(releaseId: string, isUnsent: boolean): void {
  const owner = isUnsent ? getConsumerLoginIdentity()?.userId : undefined
  readerStorage.set(keyOf(releaseId), owner ?? '')
}

/**
 * The result tells whether the same person has read on here since the server last heard of them, from any phone. Call it before the
 * story opens, which notes places of its own.
 */
export function recallUnsentPlace(releaseId: string): (heardAt: string) => boolean {
  const owner = readerStorage.get(keyOf(releaseId))
  const bookmark = readReaderBookmark(readerStorage, { kind: 'release', releaseId })
  if (!owner || !bookmark) return () => false
  return (heardAt) =>
    owner === getConsumerLoginIdentity()?.userId && serverTimeOf(bookmark.updatedAt) > Date.parse(heardAt)
}
