/*
 * Tests the sending of one text to several friends, the store of unconfirmed shares and the cache
 * of friend pages, without a server or a component. prepare builds a batch on faked operations
 * that look up their answer at each call, so a test can change an answer between two submits and
 * see what a retry does.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { createDirectShareBatch, type DirectShareResult, type DirectShareOperations } from './direct-share-batch'
import { createFriendPages, type FriendPage } from './friend-pages'
import { createUnconfirmedShares } from './unconfirmed-shares'

afterEach(() => void vi.useRealTimers())

const refused = { ok: false, message: '对方拒绝了私信', definitive: true } as const
const lost = { ok: false, message: '', definitive: false } as const

/**
 * Answers have two kinds of keys: "open b" refuses to open the conversation with b, and "with-c"
 * replaces the answer to what is sent to c. Without an entry the step succeeds.
 */
function prepare(names: string[], answers: Record<string, DirectShareResult<{ messageId: string }>> = {}) {
  const sent: string[] = []
  const session = { isCurrent: true }
  const operations: DirectShareOperations = {
    isCurrent: () => session.isCurrent,
    openConversation: async (userId) =>
      answers[`open ${userId}`] ? refused : { ok: true, conversationId: `with-${userId}` },
    // Random, so a second id made for the same friend would show up in `sent`.
    createMessageId: (conversationId) => `${conversationId}-${Math.random()}`,
    async send({ conversationId, clientMessageId }) {
      // Noted before the answer is known, so lost messages count too.
      sent.push(clientMessageId)
      return answers[conversationId] ?? { ok: true, messageId: `got-${conversationId}` }
    },
  }
  const recipients = names.map((userId) => ({ userId, name: userId }))
  const batch = createDirectShareBatch(recipients, '看看', 'action', operations)
  return { batch, sent, session, answers, phases: () => batch.entries.map(({ phase }) => phase) }
}

it('never sends twice to whom it has reached, and keeps the id of what may have arrived', async () => {
  // The second "a" is dropped by its id, which leaves three entries.
  const { batch, sent, answers, phases } = prepare(['a', 'b', 'c', 'a'], { 'open b': refused, 'with-c': lost })
  const reports: string[] = []
  const report = (actionId: string, messageId: string) => void reports.push(`${actionId} ${messageId}`)
  // Not awaited, so the next call finds this run going on and joins it. A run of its own would
  // send to c once more.
  void batch.submit(report)
  await batch.submit(report)
  expect(phases()).toEqual(['sent', 'rejected', 'unknown'])

  await batch.submit(report)
  delete answers['with-c']
  await batch.submit(report)
  expect(phases()).toEqual(['sent', 'rejected', 'sent'])
  // b never gets as far as sending. The rest is one message to a and three to c, one for each run,
  // and all three carry the same id.
  const [first, ...toC] = sent
  expect([first?.startsWith('with-a'), toC.length, new Set(toC).size]).toEqual([true, 3, 1])
  expect(reports).toEqual(['action got-with-a'])
})

it('is through with a friend whom the server refuses, also when the message may have arrived before', async () => {
  const { batch, answers, sent, phases } = prepare(['a', 'b'], { 'with-a': lost })
  await batch.submit()
  answers['with-a'] = refused
  await batch.submit()
  await batch.submit()
  // The first run sends to a and b, the second only to a, the third to nobody: 3 in all. The
  // refusal can't undo that the first message to a may have arrived, hence "unclear".
  expect([phases(), sent.length]).toEqual([['unclear', 'sent'], 3])
})

it('stops when the session ends', async () => {
  const { batch, sent, session } = prepare(['a', 'b'])
  const run = batch.submit()
  // submit has already begun to open the conversation with a, so this is noticed between opening
  // and sending.
  session.isCurrent = false
  await run
  expect(sent).toEqual([])
})

it('keeps twenty unconfirmed shares of one session', () => {
  const shares = createUnconfirmedShares()
  const share = { batch: prepare(['a']).batch, recipients: [], caption: '' }
  const kept = Array.from({ length: 21 }, (_none, place) => shares.keep('ana', `link-${place}`, share))
  // Places 0 to 19 fit, and the 21st share is the first to be turned down.
  expect(kept.indexOf(false)).toBe(20)
  // A link that is already kept may be replaced even when the store is full.
  expect(shares.keep('ana', 'link-3', share)).toBe(true)
  expect(shares.find('bo', 'link-3')).toBeUndefined()
  // Asking for "bo" has emptied the store, so ana's shares are gone too.
  expect(shares.find('ana', 'link-3')).toBeUndefined()
})

it('asks for a page of friends once a minute, and drops what arrives for an earlier session', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const pages = createFriendPages()
  const page: FriendPage = { items: [], page: 1, hasMore: false }
  let requests = 0
  const fetch = async () => {
    requests += 1
    return page
  }
  const request = { query: ' 林 ', page: 1 }
  await Promise.all([pages.load('ana', request, fetch), pages.load('ana', { query: '林', page: 1 }, fetch)])
  await pages.load('ana', request, fetch)
  expect(requests).toBe(1)
  // At exactly a minute the page is stale but still given.
  vi.setSystemTime(Date.now() + 60_000)
  expect(pages.find('ana', request)?.isFresh).toBe(false)
  const late = pages.load('ana', request, fetch)
  // The fetch has begun under the earlier generation, so its answer is rejected and not stored.
  pages.invalidate()
  await expect(late).rejects.toThrow('share_context_changed')
  expect(pages.find('ana', request)).toBeUndefined()
  await expect(pages.load('', request, fetch)).rejects.toThrow('share_login_required')
})
