import { onScopeDispose, ref, watch, type Ref } from 'vue'
import * as v from 'valibot'
import { getAccountState } from './account-state'
import { createKeptWords } from './kept-words'

/**
 * A text that waits for its writer until it is sent: empty it then. A place tells apart what one field is used for, such as the
 * works that somebody reviews. What a guest has typed is theirs as soon as it is known who they are; nobody else gets to see it.
 */
export function useKeptText(field: string, place: () => string = () => ''): Ref<string> {
  const words = createKeptWords(field, v.string())
  const account = getAccountState()
  const text = ref(words.read(place()) ?? '')
  let writer = account.getAccountId()

  function keep(): void {
    if (text.value) words.keep(text.value, place())
    else words.forget(place())
  }
  // At once: the app may be closed after any letter.
  watch(text, keep, { flush: 'sync' })
  watch(place, () => void (text.value = words.read(place()) ?? ''), { flush: 'sync' })

  function meet(): void {
    const earlier = writer
    writer = account.getAccountId()
    if (earlier === writer) return
    if (earlier === null && text.value) keep()
    else text.value = words.read(place()) ?? ''
  }
  onScopeDispose(account.subscribe(meet))
  return text
}
