/*
 * Checks when a chat is written to the phone's copy, using a test server, a page and the real
 * snapshot cache. openPage starts createTalkEnding, whose watcher does the keeping, and readCopy
 * reads back what was stored. The first test lets a reply run through, while the second holds it
 * halfway, lets the reader leave, and then releases it.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { effectScope } from 'vue'
import { pause } from '@/lib/pause'
import { openCreationPhone } from '../../../../../tests/support/creation-phone'
import { readReplyStreams } from '../../../../../tests/support/reply-streams'
import { createTellingPage } from '../../../../../tests/support/telling-page'
import { createConversationSnapshotCache } from '../conversation/conversation-snapshots'
import { useWritingView } from '../writing/writing-view'
import { createTalkEnding } from './talk-ending'

const FIRST_EVENTS = 4

/** The page of somebody who has told nothing yet. After its first words, each reply waits for `mayGoOn`. */
async function openPage(mayGoOn?: Promise<void>) {
  const teller = await openCreationPhone('buttons', 'chujian')
  const stopReading = readReplyStreams((_event, index) => (index === FIRST_EVENTS ? mayGoOn : undefined))
  const page = createTellingPage('chujian')
  const { room, story, writing } = page
  // The watchers of createTalkEnding belong to this scope, so stopping it ends them with the test.
  const scope = effectScope()
  onTestFinished(() => {
    scope.stop()
    page.close()
    stopReading()
    teller.close()
  })
  scope.run(() =>
    createTalkEnding(room, {
      focus: story.focusView,
      story: story.view,
      writing: useWritingView(writing, room),
      // No lines are added, so the ending itself brings none to the copy.
      addLines: (rows) => rows,
    }),
  )
  // Comes after createTalkEnding, so its watcher already runs when the chat loads.
  await page.arrive()
  /** What the next start shows at once. */
  async function readCopy(): Promise<string[]> {
    // A new cache object is made for each read, as a fresh start would do.
    const { principalUserId, publicChatId } = room.conversation
    const place = { ownerId: principalUserId.value, chatId: publicChatId.value ?? '' }
    const { items } = await createConversationSnapshotCache().read(place)
    return items.map(({ content }) => content)
  }
  return { ...page, teller, readCopy }
}

const TOLD = '我想讲讲我外婆，她在灯笼巷修伞。'

it('keeps each reply for the next start as soon as it is whole, also the first one of a new talk', async () => {
  const { room, turns, readCopy } = await openPage()
  await turns.send(TOLD)
  const { messages } = room.conversation
  await vi.waitFor(() => expect(messages.value.at(-1)).toMatchObject({ role: 'assistant', showThinking: false }))
  // Polled, since the copy may be written a little after the reply is whole.
  await vi.waitFor(async () => expect((await readCopy()).at(-1)).toBe(messages.value.at(-1)?.content))
})

it('keeps no half of a reply when its reader leaves, and then both the message and the whole of it', async () => {
  let goOn = (): void => undefined
  // The promise runs its callback at once, so goOn is already the real resolve when openPage gets
  // the promise.
  const { room, turns, teller, readCopy } = await openPage(new Promise((resolve) => (goOn = resolve)))
  await teller.call('/dev/interviewer', { pace: 0.02 })
  await turns.send(TOLD)
  const { messages } = room.conversation
  await vi.waitFor(() =>
    expect(messages.value.at(-1)).toMatchObject({
      role: 'assistant',
      content: expect.stringMatching(/./),
      showThinking: true,
    }),
  )
  room.rest()
  // After rest, showThinking is false although the reply has only half its text, so that flag
  // alone doesn't prove a reply whole.
  await vi.waitFor(() => expect(messages.value.at(-1)?.showThinking).toBe(false))
  const half = messages.value.at(-1)?.content
  // Gives a wrongly kept half time to reach the copy. Without the pause the empty result could
  // merely be too early.
  await pause(50)
  expect(await readCopy()).toEqual([])
  goOn()
  // The message and its reply have to appear together, in this order and with nothing else.
  await vi.waitFor(async () => expect(await readCopy()).toEqual([TOLD, messages.value.at(-1)?.content]))
  // Shows that the text has grown since. Otherwise the comparison above could also pass with the
  // half reply.
  expect(messages.value.at(-1)?.content).not.toBe(half)
})
