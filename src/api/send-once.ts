import { createUuid } from '@/platform/random'
import { failureFacts, isOutcomeUnknown, isStillAtIt } from './api-client-error'

/** What has become of a wish, however often it was sent. */
export type Outcome<T> =
  | { kind: 'done'; data: T }
  /**
   * Nothing has happened, and nothing will: note and key can go. `isUnheardOf`: the server has never heard of it, but may be at work
   * on an earlier try, or on the first half of a call that the phone has repeated. The next try for the same should keep the key.
   */
  | { kind: 'refused'; error: unknown; isUnheardOf?: boolean }
  /** It may have happened. Keep both; ask later, or send the very same again. */
  | { kind: 'open'; error?: unknown }

/** Looks up what the server has. It gives null, or fails with 404, when the server has never heard of it. */
type Ask<T> = () => Promise<Outcome<T> | null>

/** Keys under which nothing was sent yet. Any other one, as after a restart, may have been sent. */
const unsent = new Set<string>()

/** A key for something new. Hand over one that was noted earlier just before its first try. */
export function newKey(key = createUuid()): string {
  unsent.add(key)
  return key
}

/** Only looks. Null: the server has never heard of it, or not yet. */
export async function lookUp<T>(ask: Ask<T>): Promise<Outcome<T> | null> {
  try {
    return await ask()
  } catch (error) {
    return failureFacts(error).status === 404 ? null : { kind: 'open', error }
  }
}

/** One try. `send` fails as the request client does, and also when the answer can't be read. Never fails itself. */
export async function sendOnce<T>(order: { key: string; send: () => Promise<T>; ask?: Ask<T> }): Promise<Outcome<T>> {
  const { key, send, ask } = order
  const isFirst = unsent.delete(key)
  try {
    return { kind: 'done', data: await send() }
  } catch (error) {
    const isRefused = !isOutcomeUnknown(error) && !isStillAtIt(error)
    const { status = 0 } = failureFacts(error)
    // Phones repeat a call by themselves when its connection breaks. Its second half may then be refused because of the first.
    if (isRefused && isFirst && status !== 409 && status !== 429) return { kind: 'refused', error }
    const found = ask && (await lookUp(ask))
    if (found) return found
    // Who may not send it now may have done so before, and may again soon. Without a status, the server has said nothing.
    const isDoubtful = !isFirst && ([0, 401, 429].includes(status) || (!ask && status === 403))
    if (!isRefused || isDoubtful) return { kind: 'open', error }
    return { kind: 'refused', error, isUnheardOf: ask !== undefined }
  }
}
