// @vitest-environment node
import { expect, it } from 'vitest'
import { decodeConversationPage, decodeMessagePage, decodeNotificationPage } from '@/features/social/inbox/inbox-pages'
import { openBackEnd } from '../../../tests/support/back-end'
import { findSamplePerson } from '../../people'

/**
 * An unknown name gives an empty id, so the mistake shows up in the request that uses it.
 */
const idOf = (name: string): string => findSamplePerson(name)?.userId ?? ''

/** Two people at their phones. */
async function open(...names: string[]) {
  // One back end is shared by all the names, so what one phone sends can be read on another; each
  // phone has its own access token.
  const { ask, signInAs } = openBackEnd()
  const phones = []
  for (const name of names) {
    const { accessToken } = await signInAs(name)
    const headers = { Authorization: `Bearer ${accessToken}` }
    phones.push({
      read: (path: string) => ask('GET', `/api/v1/${path}`, undefined, headers),
      write: async (path: string, body: object = {}) =>
        (await ask('POST', `/api/v1/${path}`, body, headers)) as Record<string, string>,
    })
  }
  return phones
}

/**
 * Throwing the decoder's reason makes a page that the app couldn't read fail the test with a
 * useful message.
 */
function decoded<T>(page: { ok: true; data: T } | { ok: false; reason: string }): T {
  if (!page.ok) throw new Error(page.reason)
  return page.data
}

// Goes through sending, repeating, listing and reading in order; the later expectations rest on
// exactly one message having been stored.
it('keeps one message for each id, and tells the other how many are unread', async () => {
  const [linwan, chenmo] = await open('linwan', 'chenmo')
  if (!linwan || !chenmo) throw new Error('nobody')
  const { conversationId = '' } = await linwan.write('conversations', { participantIds: [idOf('chenmo')] })
  const message = { conversationId, clientMessageId: 'a', kind: 'text', text: '下雨了' }
  const receipt = await linwan.write('messages', message)
  expect(await linwan.write('messages', message)).toEqual(receipt)
  // The same id with another text is refused, and a refusal comes back from ask as the bare error
  // code.
  expect(await linwan.write('messages', { ...message, text: '天晴了' })).toBe('message_idempotency_conflict')

  // A function, so that the list is fetched when it is called and shows the state after the sends.
  const row = async () => {
    const { items } = decoded(decodeConversationPage(await chenmo.read('conversations')))
    return items.find((item) => item.conversationId === conversationId)
  }
  expect(await row()).toMatchObject({
    unreadCount: 1,
    peer: { displayName: '林晚' },
    latestMessage: { text: '下雨了' },
  })
  expect(await chenmo.write('messages/read', { conversationId, throughSequence: 1 })).toMatchObject({ unreadCount: 0 })
  // Reading through 0 after 1 must not move the mark back, as a late call from a phone could
  // otherwise make messages unread again.
  expect(await chenmo.write('messages/read', { conversationId, throughSequence: 0 })).toMatchObject({
    throughSequence: 1,
  })
  const messages = await chenmo.read(`conversations/${conversationId}/messages?afterCursor=0`)
  expect(decoded(decodeMessagePage(messages, conversationId, 0)).items).toMatchObject([{ text: '下雨了' }])
})

// Relies on the sample threads that the first look at the conversations writes for linwan.
it('begins with a long thread, a folder of strangers, and somebody who takes no messages', async () => {
  const [linwan] = await open('linwan')
  const { items, strangerItems } = decoded(decodeConversationPage(await linwan?.read('conversations')))
  expect(strangerItems).toHaveLength(1)
  const longest = items.find(({ lastSequence }) => lastSequence >= 600)?.conversationId ?? ''
  // The thread has 600 messages or more, and a null cursor shows that the 100 after 550 reach its
  // end.
  const page = await linwan?.read(`conversations/${longest}/messages?afterCursor=550&limit=100`)
  expect(decoded(decodeMessagePage(page, longest, 550)).nextCursor).toBeNull()
  const silent = '6f1d2c3e-8a41-4b7c-9d20-5e1f0a7b3e09'
  expect(await linwan?.write('conversations', { participantIds: [silent] })).toBe('dm_forbidden')
})

it('tells an author once what others did with their work', async () => {
  const [linwan, chenmo] = await open('linwan', 'chenmo')
  const read = async () => decoded(decodeNotificationPage(await linwan?.read('notifications?limit=100'), 0)).items
  const before = await read()
  // Taken from a notification linwan already has, so the like goes to a release the author is told
  // about.
  const releaseId = before.find(({ deepLinkKind }) => deepLinkKind === 'release')?.resourceRef
  // Liking twice must lead to one notification, which the single entry expected below checks.
  for (const enabled of [true, true]) await chenmo?.write('likes', { releaseId, enabled })
  // New notifications are expected at the end of the list, so cutting off the earlier number
  // leaves the news.
  const news = (await read()).slice(before.length)
  expect(news).toMatchObject([{ payload: { title: '收到点赞' }, resourceRef: releaseId, readAt: null }])
  const { readAt } = (await linwan?.write(`notifications/${news[0]?.notificationId}/read`)) ?? {}
  // The time given when marking it read must be the one stored, not a new one for each reading.
  expect((await read()).at(-1)?.readAt).toBe(readAt)
})
