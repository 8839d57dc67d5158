import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openCommentServer, signIn, signOut, type CommentReply } from '../../../../tests/support/comments'
import { createCommentSender } from './comment-sender'

const NOW = '2026-12-22T08:00:00.400Z'
const own = (changes: object = {}) => ({
  commentId: 'c9',
  releaseId: 'r1',
  state: 'visible',
  body: '好看',
  parentId: null,
  createdAt: '2026-12-22T08:00:00Z',
  ...changes,
})
const mine = (...items: object[]): CommentReply => ({ data: { asOf: NOW, items } })
const comment = { releaseId: 'r1', body: '好看', kind: 'basic' } as const

let replies: Record<string, CommentReply>
let asked: () => string[]
beforeEach(() => {
  signIn()
  replies = {}
  const { calls } = openCommentServer(({ method }) => replies[method] ?? 'lost')
  asked = () => calls.splice(0).map(({ method }) => method)
})
afterEach(() => {
  signOut()
  window.localStorage.clear()
})

it('finds a comment whose answer was lost', async () => {
  replies.GET = mine(own({ releaseId: 'r2' }), own())
  expect(await createCommentSender()(comment)).toMatchObject({ ok: true, commentId: 'c9' })
  expect(asked()).toEqual(['POST', 'GET'])
})

it.each([
  ['an older one', { createdAt: '2026-12-22T07:59:00Z' }],
  ['one to somebody else', { parentId: 'c1' }],
  ['another text', { body: '不好看' }],
])('does not take %s for it', async (_name, changes) => {
  replies.GET = mine(own(changes))
  expect(await createCommentSender()(comment)).toMatchObject({
    ok: false,
    error: { message: '评论发布未成功，请重试' },
  })
})

it('looks for the first one before the same text is sent again', async () => {
  vi.useFakeTimers({ now: new Date('2030-01-01') })
  const send = createCommentSender()
  await send(comment)
  vi.setSystemTime(Date.now() + 60_000)
  asked()
  expect(await send(comment)).toMatchObject({ ok: false, error: { kind: 'unknown', retryable: true } })
  expect(asked()).toEqual(['GET'])
  // The phone's clock is years ahead, and a minute has passed on both.
  replies.GET = mine(own({ createdAt: '2026-12-22T07:59:01Z' }))
  expect(await send(comment)).toMatchObject({ ok: true, commentId: 'c9' })
  expect(asked()).toEqual(['GET'])
  vi.useRealTimers()
})

it('looks for it also after the app was closed while it was on its way', async () => {
  await createCommentSender()(comment)
  asked()
  replies.GET = mine(own())
  expect(await createCommentSender()(comment)).toMatchObject({ ok: true, commentId: 'c9' })
  expect(asked()).toEqual(['GET'])
  replies.POST = { data: { commentId: 'c10', state: 'visible' } }
  expect(await createCommentSender()(comment)).toMatchObject({ commentId: 'c10' })
})

it('sends it again when the server can not say what has arrived', async () => {
  const send = createCommentSender()
  await send(comment)
  replies = { GET: { data: { items: [{}] } }, POST: { error: 'unauthorized' } }
  asked()
  expect(await send(comment)).toMatchObject({ error: { message: '请先登录再发表评论' } })
  expect(asked()).toEqual(['GET', 'POST'])
})

it('takes a refusal for what it is, and looks for nothing', async () => {
  replies.POST = { error: 'rate_limited' }
  expect(await createCommentSender()(comment)).toMatchObject({ error: { message: '评论发布未成功，请重试' } })
  expect(asked()).toEqual(['POST'])
})

it('sends the same text twice when somebody means it', async () => {
  const send = createCommentSender()
  replies = { POST: { data: { commentId: 'c9', state: 'visible' } }, GET: mine(own()) }
  await send(comment)
  replies.POST = 'lost'
  expect(await send(comment)).toMatchObject({ ok: false })
  replies.POST = { error: 'invalid_body' }
  expect(await send({ ...comment, body: '真好看' })).toMatchObject({ error: { message: '评论内容不合法' } })
  expect(asked()).toEqual(['POST', 'POST', 'GET', 'POST'])
})
