import { isObjectRecord } from '@/lib/object-record'
import { storage } from '@/platform/storage'

// What the phone notes for an owner of stories. Losing one of these notes is a pity, and no failure.

const MOST_DISMISSED = 200

/** An owner's id as part of a key. */
export const encodeOwnerSegment = (id: string): string => (id.trim() ? encodeURIComponent(id.trim()) : 'unknown')

function ignoringFailure<T>(run: () => T, otherwise: T): T {
  try {
    return run()
  } catch {
    return otherwise
  }
}

const dismissedKey = (ownerId: string): string => `lumo.createChat.contractDismissed.v1:${ownerId}`

function readDismissed(ownerId: string): string[] {
  const stored = ignoringFailure(() => storage.get(dismissedKey(ownerId)), undefined)
  return Array.isArray(stored) ? stored.filter((entry) => typeof entry === 'string' && entry !== '') : []
}

function writeDismissed(ownerId: string, fingerprints: string[]): void {
  ignoringFailure(() => storage.set(dismissedKey(ownerId), fingerprints), undefined)
}

export const isContractDismissed = (ownerId: string, fingerprint: string): boolean =>
  Boolean(ownerId && fingerprint) && readDismissed(ownerId).includes(fingerprint)

export function rememberContractDismissed(ownerId: string, fingerprint: string): void {
  if (!ownerId || !fingerprint) return
  const others = readDismissed(ownerId).filter((known) => known !== fingerprint)
  writeDismissed(ownerId, [...others.slice(1 - MOST_DISMISSED), fingerprint])
}

export function forgetContractDismissed(ownerId: string, fingerprint: string): void {
  if (!ownerId || !fingerprint) return
  writeDismissed(
    ownerId,
    readDismissed(ownerId).filter((known) => known !== fingerprint),
  )
}

const ordersKey = (ownerId: string): string => `lumo.createChat.storyOrders.v1:${ownerId}`

/** The stories that an owner has ordered without hearing what became of it. */
export function readStoryOrders(ownerId: string): string[] {
  const stored = ownerId ? ignoringFailure(() => storage.get(ordersKey(ownerId)), undefined) : undefined
  return Array.isArray(stored) ? stored.filter((entry) => typeof entry === 'string' && entry !== '') : []
}

export function changeStoryOrders(ownerId: string, storyId: string, isOrdered: boolean): void {
  if (!ownerId || !storyId) return
  const others = readStoryOrders(ownerId).filter((known) => known !== storyId)
  ignoringFailure(() => storage.set(ordersKey(ownerId), isOrdered ? [...others, storyId] : others), undefined)
}

const loopsKey = (ownerId: string): string => `lumo.createChat.loopChats.v1:${ownerId}`
const MOST_LOOPS = 50

/** The chats that have brought a story's direction, by the ids of its loop: the server doesn't tell. */
export function readLoopChats(ownerId: string): ReadonlyMap<string, string> {
  const stored = ownerId ? ignoringFailure(() => storage.get(loopsKey(ownerId)), undefined) : undefined
  return new Map(isObjectRecord(stored) ? Object.entries(stored).filter(isTextEntry) : [])
}

const isTextEntry = (entry: [string, unknown]): entry is [string, string] => typeof entry[1] === 'string'

export function noteLoopChat(ownerId: string, loopId: string, chatId: string): void {
  const known = readLoopChats(ownerId)
  if (!ownerId || known.has(loopId)) return
  const kept = Object.fromEntries([...known, [loopId, chatId]].slice(-MOST_LOOPS))
  ignoringFailure(() => storage.set(loopsKey(ownerId), kept), undefined)
}

const storyKey = (ownerId: string): string => `lumo.createChat.creationStory.v1:${ownerId}`

/** The story that an owner is making just now. */
export function saveCreationStory(ownerId: string, storyId: string): void {
  if (ownerId) ignoringFailure(() => storage.set(storyKey(ownerId), storyId), undefined)
}

export function readCreationStory(ownerId: string): string | null {
  const stored = ownerId ? ignoringFailure(() => storage.get(storyKey(ownerId)), null) : null
  return (typeof stored === 'string' && stored.trim()) || null
}

/** With a story's id, only when it is the one that is noted. */
export function clearCreationStory(ownerId: string, storyId?: string): void {
  if (!ownerId || (storyId !== undefined && readCreationStory(ownerId) !== storyId)) return
  ignoringFailure(() => storage.remove(storyKey(ownerId)), undefined)
}
