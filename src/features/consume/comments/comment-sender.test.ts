/*
 * Runs sendComment against a scripted server to show when a comment is posted, when it is looked
 * for in the viewer's own comments, and when a try is given up. The answers in `replies` are keyed
 * by HTTP method, and a method without an entry is answered by 'lost'. Many tests first let a POST
 * get lost, so that a try stays noted with the shared draft, then change `replies` and send again.
 * The order of methods that `asked` returns tells whether a second POST went out.
 */
import * as v from 'valibot'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createKeptWords } from '@/features/account/kept-words'
import { openCommentServer, signIn, signOut, type CommentReply } from '../../../../tests/support/comments'
import { commentDraft } from './comment-draft'
import { sendComment } from './comment-sender'
import type { NewComment } from './comment-service'

/**
 * The server's clock stands 400 ms past the second while `createdAt` is cut to 08:00:00. The
 * comment so looks 400 ms older than it is, which the sender's allowance of 1000 ms covers.
 */
const NOW = '2026-12-22T08:00:00.400Z'
/** Each test has a comment of its own. */
let id = ''
/**
 * The sender remembers confirmed ids for as long as its module lives, and `afterEach` can't reset
 * that. An id used in two tests would be passed over in the second.
 */
let count = 0
const own = (changes: object = {}) => ({
  commentId: id,
  releaseId: 'r1',
  state: 'visible',
  body: '好看',
  parentId: null,
  createdAt: '2026-12-22T08:00:00Z',
  ...changes,
})
const mine = (...items: object[]): CommentReply => ({ data: { asOf: NOW, items } })
const comment = { releaseId: 'r1', body: '好看', kind: 'basic' } as const
const draft = commentDraft(
  () => 'r1',
  () => '',
)
/** Somebody writes it, unless it stands there already, and sends it. */
function send(said: NewComment = comment) {
  // Writing the same words again leaves the noted try in place, which the tests that send twice
  // rely on.
  draft.value = said.body
  return sendComment(draft, said)
}

/** For what the server never has: it is looked for some seconds. */
async function sendAndWait() {
  // The waits between two readings pass at once under fake timers. The send must have settled
  // within these 3 seconds, since what is left of a fake wait doesn't go on with real timers.
  vi.useFakeTimers()
  const sent = send()
  await vi.advanceTimersByTimeAsync(3000)
  vi.useRealTimers()
  return sent
}

/**
 * Looked up anew at each request, so a test may change an entry or replace the whole record, even
 * while a send is under way.
 */
let replies: Record<string, CommentReply>
let asked: () => string[]
beforeEach(() => {
  id = `sent-${(count += 1)}`
  signIn()
  replies = {}
  const { calls } = openCommentServer(({ method }) => replies[method] ?? 'lost')
  // Empties the log as it reads it, so each call tells only what was requested since the one
  // before. A bare `asked()` in a test throws away the requests of the step above it.
  asked = () => calls.splice(0).map(({ method }) => method)
})
afterEach(() => {
  signOut()
  window.localStorage.clear()
})

it('finds a comment whose answer was lost', async () => {
  replies.GET = mine(own({ releaseId: 'r2' }), own())
  expect(await send()).toMatchObject({ ok: true, commentId: id })
  expect(asked()).toEqual(['POST', 'GET'])
})

it('finds it also when the server was still at work', async () => {
  replies.GET = mine()
  // The first reading gets an empty list, and a later one within the same send finds the comment.
  setTimeout(() => (replies.GET = mine(own())), 300)
  expect(await send()).toMatchObject({ ok: true, commentId: id })
})

it.each([
  ['an older one', { createdAt: '2026-12-22T07:59:00Z' }],
  ['one to somebody else', { parentId: 'c1' }],
  ['another text', { body: '不好看' }],
])('does not take %s for it', async (_name, changes) => {
  // With a try a few seconds old at most, the earliest time accepted lies only seconds before
  // 08:00:00, so 07:59:00 is too old. The text must be equal: '不好看' contains '好看' and still
  // doesn't count.
  replies.GET = mine(own(changes))
  expect(await sendAndWait()).toMatchObject({
    ok: false,
    error: { message: '评论发布未成功，请重试' },
  })
})

it('looks for the first one before the same text is sent again', async () => {
  vi.useFakeTimers({ now: new Date('2030-01-01') })
  await send()
  vi.setSystemTime(Date.now() + 60_000)
  asked()
  // The text equals the noted try, so the look-up comes first. As that gets lost too, the send
  // ends there without a POST.
  expect(await send()).toMatchObject({ ok: false, error: { kind: 'unknown', retryable: true } })
  expect(asked()).toEqual(['GET'])
  // The phone's clock is years ahead, and a minute has passed on both.
  replies.GET = mine(own({ createdAt: '2026-12-22T07:59:01Z' }))
  // The try is 60 s old by the phone, so the earliest time accepted is 08:00:00.400 less 60 s and
  // less 1 s, or 07:58:59.400. 07:59:01 lies after it, though the phone says 2030.
  expect(await send()).toMatchObject({ ok: true, commentId: id })
  expect(asked()).toEqual(['GET'])
  vi.useRealTimers()
})

it('looks for it also after the app was closed while it was on its way', async () => {
  await send()
  asked()
  replies.GET = mine(own())
  expect(await send()).toMatchObject({ ok: true, commentId: id })
  expect(asked()).toEqual(['GET'])
  // Finding the comment has settled the try, so the same words now count as a new comment and are
  // posted without a look-up.
  replies.POST = { data: { commentId: 'c10', state: 'visible' } }
  expect(await send()).toMatchObject({ commentId: 'c10' })
})

it('looks for one that an earlier version of the app has sent, once', async () => {
  const old = { releaseId: 'r1', body: '好看', sentAtMs: Date.now() }
  // The key is kind, release and parent joined by spaces. It ends in a space because there is no
  // parent, and must match the sender's key exactly.
  createKeptWords('comment-attempt', v.unknown()).keep(old, 'basic r1 ')
  replies.GET = mine(own())
  expect(await send()).toMatchObject({ ok: true, commentId: id })
  replies.POST = { data: { commentId: 'next', state: 'visible' } }
  expect(await send()).toMatchObject({ commentId: 'next' })
  expect(asked()).toEqual(['GET', 'POST'])
})

it.each<CommentReply>([
  'lost',
  { error: 'busy', status: 503 },
  { error: 'rate_limited', status: 429 },
  { error: 'unauthorized', status: 401 },
])('sends nothing again while the server can not say what has arrived: %o', async (reply) => {
  // Each of these failures has to count as an error with a code that is no refusal. If one were
  // taken for a refusal, the second send would go on to POST and the comment might arrive twice.
  replies.GET = reply
  await send()
  asked()
  expect(await send()).toMatchObject({ error: { message: '还不知道评论有没有发出，请重试' } })
  expect(asked()).toEqual(['GET'])
})

it('takes the same words for new ones once the field was empty', async () => {
  await send()
  draft.value = ''
  asked()
  // The list does hold the earlier comment. A look-up would return its id instead of 'next', so
  // the result proves that emptying the field dropped the try.
  replies = { GET: mine(own()), POST: { data: { commentId: 'next', state: 'visible' } } }
  expect(await send()).toMatchObject({ commentId: 'next' })
  expect(asked()).toEqual(['POST'])
})

it('still looks for the first words after others were refused in their place', async () => {
  await send()
  replies = { GET: mine(own()), POST: { error: 'invalid_body' } }
  // The refused words took the place of the first try when they were sent. The sender puts the
  // first one back after the refusal, or the next send would post '好看' again without looking.
  await send({ ...comment, body: '真好看' })
  asked()
  expect(await send()).toMatchObject({ ok: true, commentId: id })
  expect(asked()).toEqual(['GET'])
})

it('sends it again when the server will never say what has arrived', async () => {
  await send()
  // This list has no `asOf` and its item is empty, so it fails to parse rather than to arrive.
  // Asking again wouldn't help, and the sender goes on to POST.
  replies = { GET: { data: { items: [{}] } }, POST: { error: 'unauthorized' } }
  asked()
  expect(await send()).toMatchObject({ error: { message: '请先登录再发表评论' } })
  expect(asked()).toEqual(['GET', 'POST'])
})

it('takes a refusal for what it is, and looks for nothing', async () => {
  replies.POST = { error: 'rate_limited' }
  expect(await send()).toMatchObject({ error: { message: '评论发布未成功，请重试' } })
  // A refusal means that nothing was stored, so no GET follows.
  expect(asked()).toEqual(['POST'])
})

it('sends the same text twice when somebody means it', async () => {
  replies = { POST: { data: { commentId: id, state: 'visible' } }, GET: mine(own()) }
  await send()
  replies.POST = 'lost'
  // The list still holds the comment from the first send, but its id is already confirmed. It
  // can't stand for the second one, which therefore counts as not sent.
  expect(await sendAndWait()).toMatchObject({ ok: false })
  replies.POST = { error: 'invalid_body' }
  expect(await send({ ...comment, body: '真好看' })).toMatchObject({ error: { message: '评论内容不合法' } })
  // Only POSTs are counted, because the number of GETs depends on how often the look-up repeats
  // while it waits.
  expect(asked().filter((method) => method === 'POST')).toHaveLength(3)
})
