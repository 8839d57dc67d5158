import { onScopeDispose, shallowRef, watch, type ShallowRef } from 'vue'
import * as v from 'valibot'
import { whileSame } from '@/lib/while-same'
import { getAccountState } from './account-state'
import { createKeptWords } from './kept-words'

export interface WaitingWords<Words> extends ShallowRef<Words> {
  /** Call it before you send them. What is given empties the field once they have arrived, and leaves alone what is new there. */
  beginSending(): () => void
}

/**
 * What somebody writes in one field or form waits for them until it is sent. A place tells apart what the field is used for, such
 * as the works that somebody reviews. What a guest has typed is theirs as soon as it is known who they are; nobody else gets to see
 * it. `join` puts it behind what they had written here before. Replace a record instead of changing it in place.
 */
export function useKeptWords<Words>(
  field: string,
  schema: v.GenericSchema<unknown, Words>,
  empty: Words,
  place: () => string = () => '',
  join: (before: Words, typed: Words) => Words = (_before, typed) => typed,
): WaitingWords<Words> {
  const kept = createKeptWords(field, schema)
  const account = getAccountState()
  const read = (): Words => kept.read(place()) ?? empty
  const isEmpty = (): boolean => JSON.stringify(words.value) === JSON.stringify(empty)
  const words = shallowRef(read()) as ShallowRef<Words>
  let writer = account.getAccountId()

  function keep(): void {
    if (isEmpty()) kept.forget(place())
    else kept.keep(words.value, place())
  }
  // At once: the app may be closed after any letter.
  watch(words, keep, { flush: 'sync' })
  watch(place, () => void (words.value = read()), { flush: 'sync' })

  function meet(): void {
    const earlier = writer
    writer = account.getAccountId()
    if (earlier === writer) return
    if (earlier !== null || isEmpty()) return void (words.value = read())
    const before = kept.read(place())
    if (before !== undefined) words.value = join(before, words.value)
    keep()
  }
  onScopeDispose(account.subscribe(meet))

  function beginSending(): () => void {
    const forget = kept.beginSending(place())
    const isSame = whileSame(
      () => words.value,
      () => writer,
      place,
    )
    return () => {
      forget()
      if (isSame()) words.value = empty
    }
  }
  return Object.assign(words, { beginSending })
}

export const joinTexts = (before: string, typed: string): string =>
  before.trim() === typed.trim() ? typed : [before, typed].filter((text) => text.trim()).join('\n')

/** The same for a plain text. */
export const useKeptText = (field: string, place?: () => string): WaitingWords<string> =>
  useKeptWords(field, v.string(), '', place, joinTexts)
