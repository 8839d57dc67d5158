/*
 * Runs the whole reviews page against a scripted server. Each test sets `answers`, opens the page,
 * acts on it and compares the ids, messages and drafts that result. The answers are looked up at
 * each request, so a test can change what the server says while a page is open. The tests cover
 * the order of the rows, failing pages, and drafts that outlive their page or a sign-in.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { messages } from '@/platform/messages/message-state'
import {
  commentsPage,
  openCommentServer,
  sampleComment,
  signIn,
  signOut,
  type CommentCall,
  type CommentReply,
} from '../../../../tests/support/comments'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { listReviewRows } from './review-rows'
import { useReviewsPage } from './use-reviews-page'

const review = (id: string, changes: object = {}) => sampleComment(id, { kind: 'drama_review', rating: 4, ...changes })
const mineOf = (...items: object[]): CommentReply => ({ data: { asOf: '2026-12-22T08:00:00Z', items } })

let answers: Record<string, CommentReply | (() => CommentReply)>
let server: ReturnType<typeof openCommentServer>

/**
 * Names a request by what it asks for: the first page is "page", since the empty cursor is trimmed
 * away, and the one after cursor 2 is "page 2".
 */
const keyOf = ({ method, path, query }: CommentCall): string => {
  if (path.endsWith('/mine')) return 'mine'
  if (method === 'POST') return 'post'
  return query.focus_comment_id ? 'focus' : `page ${query.cursor ?? ''}`.trim()
}

beforeEach(() => {
  // The pages overlap: b comes on both, the second time with another text, so each test that loads
  // more also checks that no id is listed twice. By default the viewer is a guest to `mine`.
  answers = {
    page: commentsPage([review('a'), review('b')], { nextCursor: '2' }),
    'page 2': commentsPage([review('b', { body: '改过' }), review('c')]),
    mine: { error: 'unauthorized' },
  }
  server = openCommentServer((call) => {
    // A request that no test has scripted gets an error, not a silent success.
    const answer = answers[keyOf(call)] ?? { error: 'not_scripted' }
    return typeof answer === 'function' ? answer() : answer
  })
})
afterEach(() => {
  closePageSetups()
  signOut()
  messages.hideToast()
  vi.unstubAllGlobals()
  window.localStorage.clear()
})

const settle = () => new Promise((resolve) => setTimeout(resolve, 20))

async function open(query: Record<string, string> = {}) {
  const page = openPageSetup(useReviewsPage, { releaseId: 'r1', ...query })
  await settle()
  const { own, shownReviews, list } = page.result
  return {
    ...page.result,
    // Uses the same function that makes the rows, so the ids include the viewer's own review and
    // stand in its order.
    ids: () => listReviewRows(own.review.value, shownReviews.value).map(({ id }) => id),
    message: () => list.value.message,
    closeThis: page.close,
    async loadMore() {
      page.result.loadNext()
      await settle()
    },
  }
}

it("lists the viewer's own review first, and every review once", async () => {
  answers.mine = mineOf({ ...review('b'), state: 'visible' })
  const page = await open()
  expect(page.ids()).toEqual(['b', 'a'])
  await page.loadMore()
  expect(page.ids()).toEqual(['b', 'a', 'c'])
})

it('says nothing to guests of a review that they can not have', async () => {
  const page = await open()
  expect([page.own.message.value, page.own.review.value]).toEqual(['', null])
  // Unlike the refusal of a guest, this is a real failure and must be told, while the list stays.
  answers.mine = 'lost'
  await page.loadOwn()
  expect([page.own.message.value, page.ids()]).toEqual(['我的剧评暂时无法加载', ['a', 'b']])
})

it('keeps the review of a notice first when a later page holds it too', async () => {
  // c is not on the first page, so it can only come from the request for the notice's comment.
  answers.focus = commentsPage([review('c')])
  const page = await open({ commentId: 'c' })
  expect(page.ids()).toEqual(['c', 'a', 'b'])
  await page.loadMore()
  expect(page.ids()).toEqual(['c', 'a', 'b'])
})

it('still lists the review of a notice when new ones have pushed it off the first page', async () => {
  answers.focus = commentsPage([review('b')])
  answers.post = { data: { commentId: 'new', state: 'visible' } }
  signIn()
  const page = await open({ commentId: 'b' })
  // While the first page holds b, it keeps its place there and isn't moved to the top.
  expect(page.ids()).toEqual(['a', 'b'])
  // Reloading after the submission now finds a first page without b.
  answers.page = commentsPage([review('new'), review('a')])
  await page.submit({ rating: 5, body: '好看' })
  await settle()
  expect(page.ids()).toEqual(['b', 'new', 'a'])
})

it('knows no review when the notice was about a plain comment', async () => {
  // This sample isn't given the kind of a review, so it must not become a row. Asking again would
  // change nothing, hence no retry.
  answers.focus = commentsPage([sampleComment('x')])
  const page = await open({ commentId: 'x' })
  expect([page.focus.message.value, page.focus.retryable.value, page.ids()]).toEqual([
    '这条剧评已不可见',
    false,
    ['a', 'b'],
  ])
})

it('keeps the list before a page that does not come, and asks for the same page again', async () => {
  const second = answers['page 2']
  answers['page 2'] = 'lost'
  const page = await open()
  await page.loadMore()
  expect([page.message(), page.ids()]).toEqual(['这页剧评暂时加载失败，请重试', ['a', 'b']])
  // The same cursor now succeeds: the retry must ask for page 2 again and add only c.
  if (second) answers['page 2'] = second
  page.retry()
  await settle()
  expect([page.message(), page.ids()]).toEqual(['', ['a', 'b', 'c']])
})

it('empties when the drama is gone, and offers no retry', async () => {
  answers.focus = commentsPage([review('c')])
  const page = await open({ commentId: 'c' })
  // This error concerns the drama, not just one page, so even the rows already loaded and the
  // review of the notice must go.
  answers['page 2'] = { error: 'release_not_found' }
  await page.loadMore()
  expect(page.list.value).toMatchObject({ isInitialized: false, message: '作品已不可用', isRetryable: false })
  expect(page.ids()).toEqual([])
})

it('offers a guest who publishes the sign-in, and has their words until they are published', async () => {
  const written = { rating: 5, body: '好看' }
  const page = await open()
  page.isWriting.value = true
  page.draft.value = written
  messages.setDrawn(true)
  // Not awaited, because the dialog it opens is only answered below.
  void page.submit(written)
  expect(messages.state.modals[0]).toMatchObject({ title: '登录后可以发表剧评', confirmText: '去登录' })
  messages.state.modals[0]?.answer('cancelled')
  messages.setDrawn(false)
  page.closeReviewPanel()
  await settle()
  // Cancelling the sign-in and closing the panel sends nothing and loses no words.
  expect([page.draft.value, server.calls.some(({ method }) => method === 'POST')]).toEqual([written, false])

  signIn()
  page.closeThis()
  const next = await open()
  // The guest's draft passes to the signed-in viewer, but the panel stays closed, as the guest had
  // closed it.
  expect([next.draft.value, next.isWriting.value]).toEqual([written, false])
  answers.post = { data: { commentId: 'new', state: 'visible' } }
  await next.submit(written)
  expect(next.draft.value.body).toBe('')
})

it('shows a review again to the guest who has just signed in to publish it, until they close it', async () => {
  signIn()
  const before = await open()
  before.draft.value = { rating: 3, body: '昨天写的' }
  before.closeThis()
  signOut()
  const page = await open()
  page.draft.value = { rating: 5, body: '好看' }
  void page.submit(page.draft.value)
  // Nobody has signed in yet, so another page must not open the panel.
  expect((await open()).isWriting.value).toBe(false)
  signIn()
  closePageSetups()
  // A new agreement may take the page's place until it is confirmed.
  ;(await open()).closeThis()
  const next = await open()
  // The viewer's older draft and the guest's words are joined, older first, and the guest's rating
  // of 5 replaces the 3.
  expect([next.isWriting.value, next.draft.value]).toMatchObject([true, { rating: 5, body: '昨天写的\n好看' }])
  expect(server.calls.some(({ method }) => method === 'POST')).toBe(false)
  // The phone may have closed the app with the panel.
  const tomorrow = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 86_400_000)
  // With the clock 86,400,000 ms, one day, ahead, the panel no longer opens by itself, but the
  // words are still there.
  const later = await open()
  expect([later.isWriting.value, later.draft.value.body]).toEqual([false, '昨天写的\n好看'])
  tomorrow.mockRestore()
  next.closeReviewPanel()
  expect([next.isWriting.value, (await open()).isWriting.value]).toEqual([false, false])
})

it('lists a new review, and sends it once however often it is tapped', async () => {
  signIn()
  answers.mine = mineOf()
  answers.post = { data: { commentId: 'new', state: 'visible' } }
  const page = await open()
  // Changed only after the page has opened: the new review can come first only if it is fetched
  // after publishing.
  answers.mine = mineOf({ ...review('new'), state: 'visible' })
  // Both start before either is answered, yet just one may reach the server.
  await Promise.all([page.submit({ rating: 5, body: '好看' }), page.submit({ rating: 5, body: '好看' })])
  await settle()
  expect([messages.state.toast?.text, page.isWriting.value, page.ids()[0]]).toEqual(['剧评已发布', false, 'new'])
  const sent = server.calls.filter(({ method }) => method === 'POST').map(({ body }) => body)
  expect(sent).toEqual([{ release_id: 'r1', body: '好看', kind: 'drama_review', rating: 5 }])
})

it('lets a guest who becomes known write on, and keeps nothing of somebody who leaves', async () => {
  const page = await open()
  page.isWriting.value = true
  answers.mine = mineOf({ ...review('mine'), state: 'visible' })
  answers.post = { data: { commentId: 'new', state: 'visible' } }
  signIn()
  // Checked before anything has loaded: signing in must neither empty the list nor close the
  // panel.
  expect([page.ids(), page.isWriting.value]).toEqual([['a', 'b'], true])
  await settle()
  expect(page.ids()).toEqual(['mine', 'a', 'b'])
  const submission = page.submit({ rating: 5, body: '好看' })
  signOut()
  // Signing out clears the page at once, without waiting for the submission under way.
  expect([page.ids(), page.isWriting.value, page.isSubmitting.value]).toEqual([[], false, false])
  await submission
  // The late answer belongs to somebody who has left, so it must not be announced.
  expect(messages.state.toast).toBeFalsy()
})

it('lets a review wait until it has arrived, also when its page is left before that', async () => {
  signIn()
  const written = { rating: 5, body: '好看' }
  const left = await open()
  left.draft.value = written
  // Drafts are kept per drama: r2 starts empty, while a second page of r1 has the same words.
  const other = openPageSetup(useReviewsPage, { releaseId: 'r2' })
  const again = await open()
  expect([other.result.draft.value.body, again.draft.value]).toEqual(['', written])
  // No answer to a post is scripted yet, so this one fails and the draft must survive.
  await again.submit(written)
  expect(again.draft.value).toEqual(written)
  answers.post = { data: { commentId: 'new', state: 'visible' } }
  const submission = again.submit(written)
  again.closeThis()
  await submission
  // The answer arrives after its page has closed, and still empties the draft, both in the page
  // left open and in a new one.
  expect([left.draft.value.body, (await open()).draft.value.body]).toEqual(['', ''])
})
