/*
 * Checks that rows without content are left out of both the room's own list and an early history,
 * which takes the place of that list.
 */
import { computed, shallowRef } from 'vue'
import { expect, it } from 'vitest'
import type { ChatDisplayMessage } from '../../chat/messages/display-message'
import { useDisplayedRows } from './displayed-rows'

const said = (id: string, content = id): ChatDisplayMessage => ({ id, role: 'assistant', content, timestamp: 0 })

it('shows no empty bubble, in whichever way the rows have come', () => {
  const own = [said('own'), said('none', ' ')]
  const earlier = [said('earlier'), { ...said('card', ''), storyCards: [{ storyId: 's', title: '雪' }] }]
  const early = shallowRef<ChatDisplayMessage[]>()
  const conversation = {
    messages: shallowRef(own),
    historyPrefixMessages: shallowRef(earlier),
    readableHistory: computed(() => ({ chatId: 'c', rows: early.value })),
  }
  // Renames each early row to its chat, so the id 'c' proves that prepareEarly ran. Of the two
  // early rows the blank one is dropped.
  const rows = useDisplayedRows(conversation, [], (list, { chatId }) => list.map((row) => ({ ...row, id: chatId })))
  expect(rows.value.map(({ id }) => id)).toEqual(['earlier', 'own'])
  early.value = own
  expect(rows.value.map(({ id }) => id)).toEqual(['c'])
})
