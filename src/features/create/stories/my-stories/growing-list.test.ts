/*
 * Runs the growing list on a real store whose requests are answered here. The list is first paged
 * to three stories, then the server starts to repeat one story, and the list must keep its length
 * while the requests come to an end.
 */
import { expect, it, vi } from 'vitest'
import { shallowRef } from 'vue'
import { inboxOf, storyOf } from '../../../../../tests/support/story-inbox'
import { createStoryInboxApi } from '../inbox/story-inbox-api'
import { createStoryInboxStore } from '../inbox/story-inbox-store'
import { useGrowingList } from './growing-list'

it('grows back by itself, but asks no more of a server that only repeats its stories', async () => {
  let [count, asked] = [3, 0]
  const all = ['a', 'b', 'c'].map((id) => storyOf(id))
  async function request(path: string) {
    asked += 1
    // Whoever asks without end gets no answer any more.
    if (asked > 40) await new Promise(() => {})
    // The first request has no cursor, which Number turns from null into 0, so paging starts at
    // story a.
    const from = Number(new URLSearchParams(path.split('?')[1]).get('cursor'))
    // There is a next cursor in every answer, so the end of the list can never be what stops the
    // asking.
    const data = inboxOf({ items: [all[from % count] ?? storyOf('a')], nextCursor: `${from + 1}` })
    return { data, status: 200, requestId: 'r', headers: new Headers() }
  }
  const session = () => ({ accountId: 'lin', generation: 1 })
  const store = createStoryInboxStore({ api: createStoryInboxApi({ request }), session })
  const inbox = shallowRef(store.getState())
  store.subscribe((state) => (inbox.value = state))
  const list = useGrowingList(store, () => inbox.value.snapshot)
  await store.refresh()
  await list.loadMore()
  await list.loadMore()
  expect([list.items.value.length, asked]).toEqual([3, 3])

  // From now on every cursor leads to story a. The known stories cannot grow back to three, and
  // only a failed standing keeps the watcher from loading again.
  count = 1
  await store.refresh()
  await vi.waitFor(() => expect(list.more.value).toBe('failed'))
  expect([list.items.value.length, asked < 30]).toEqual([3, true])
})
