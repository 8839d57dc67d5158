/*
 * Mounts the search of earlier chats and gives it a longer list while its field holds an
 * unfinished word.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import type { ChatHistoryView } from '../screen-types'
import HistorySearch from './HistorySearch.vue'

const item = (chatId: string, title: string) => ({
  chatId,
  title,
  createdAt: '2026-03-05T04:58:41.143',
  stage: '',
  storyId: null,
})
const page = { loading: false, loaded: true, hasMore: true, pageError: false, initialError: false }

it('leaves a word alone that is being composed while pages arrive', async () => {
  const history = { ...page, items: [item('a', '外婆')] } as unknown as ChatHistoryView
  const search = mount(HistorySearch, { props: { history, isFree: true } })
  const field = search.get('input')
  // Set without an event, so the component hasn't heard of `wai`. A redraw that wrote its own
  // value into the field would wipe it.
  field.element.value = 'wai'
  await search.setProps({ history: { ...history, items: [...history.items, item('b', '红伞')] } })
  expect(field.element.value).toBe('wai')
  // Neither title contains `wai`, yet both rows stay: an unfinished word doesn't filter.
  expect(search.findAll('li button').map((row) => row.attributes('aria-label'))).toEqual([
    '外婆，2026年03月05日 04:58',
    '红伞，2026年03月05日 04:58',
  ])
})
