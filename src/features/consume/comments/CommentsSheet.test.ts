/*
 * Drives CommentsSheet against a fake comment server and checks what is shown, sent and kept.
 * Before each test somebody signs in and the server answers with usual; the test opens the sheet
 * itself, so it can change server.answer or sign out first. sheet.shown() gives the visible texts
 * in order, such as 说a for comment a, server.calls the requests, and sheet.heard the events.
 * flushPromises lets pending answers arrive before a check.
 */
import { flushPromises } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { tellPersonBlocked } from '@/features/support/blocked-people'
import { messages } from '@/platform/messages/message-state'
import {
  commentsPage,
  openCommentServer,
  openCommentsSheet,
  sampleComment,
  signIn,
  signOut,
  type CommentCall,
  type CommentReply,
} from '../../../../tests/support/comments'
import CommentsSheet from './CommentsSheet.vue'

/**
 * The reply count gives a its button 展开1条回复, and u1 is the person whom a test below blocks.
 */
const a = sampleComment('a', { replyCount: 1, authorUserId: 'u1' })
const b = sampleComment('b')
const answerToA = sampleComment('a1', { parentId: 'a' })
const sent: CommentReply = { data: { commentId: 'new', state: 'visible' } }

let server: ReturnType<typeof openCommentServer>
let sheet: Awaited<ReturnType<typeof openCommentsSheet>>

/**
 * The total of 3 fits a, b and the one reply to a, though only two texts show while the thread is
 * closed.
 */
const usual = ({ method, query }: CommentCall): CommentReply => {
  if (method === 'POST') return sent
  return query.thread_root_id ? commentsPage([answerToA]) : commentsPage([a, b], { total: 3 })
}

async function open(props: Record<string, unknown> = {}): Promise<void> {
  sheet = await openCommentsSheet(CommentsSheet, props)
  await flushPromises()
}

beforeEach(() => {
  signIn()
  server = openCommentServer(usual)
})
// Drafts outlive a closed sheet, so the storage has to be emptied or one test's text would turn up
// in the next.
afterEach(() => {
  sheet.close()
  signOut()
  window.localStorage.clear()
})

it('reads the comments anew each time it opens, and drops what comes too late', async () => {
  let answer: (reply: CommentReply) => void = () => undefined
  await open()
  expect([sheet.shown(), sheet.has('评论 · 3条')]).toEqual([['说a', '说b'], true])
  // Holds the answer back: answer() releases it later, after the sheet has been closed.
  server.answer = () => new Promise((resolve) => (answer = resolve))
  await sheet.set({ visible: false })
  await sheet.set({ visible: true })
  await flushPromises()
  // One read for each opening; the second is still waiting.
  expect(server.calls).toHaveLength(2)
  await sheet.set({ visible: false })
  // Were this late empty page taken, 说a and 说b would be gone. The next read fails, so the list
  // checked below can only be the first one.
  answer(commentsPage([]))
  server.answer = () => ({ error: 'overloaded' })
  await sheet.set({ visible: true, landscape: true })
  await flushPromises()
  expect([sheet.shown(), sheet.has('3 条评论')]).toEqual([['说a', '说b'], true])
})

it('shows a comment that comes again with the next page once, with what was said of it last', async () => {
  server.answer = ({ query }) =>
    query.cursor
      ? commentsPage([{ ...b, body: '改了' }, sampleComment('c')])
      : commentsPage([a, b], { nextCursor: 'next' })
  await open()
  server.answer = () => 'lost'
  await sheet.tap('加载更多评论')
  await flushPromises()
  expect(sheet.has('这页评论暂时加载失败，请重试')).toBe(true)
  // The next page overlaps the first: [a, b] and [b, c] become a, b, c. The b keeps its place but
  // has the new body.
  server.answer = () => commentsPage([{ ...b, body: '改了' }, sampleComment('c')])
  await sheet.tap('重试')
  await flushPromises()
  expect(sheet.shown()).toEqual(['说a', '改了', '说c'])
})

it('drops everything that a blocked person wrote, at once', async () => {
  const theirs = { authorUserId: 'u1' }
  // The blocked u1 wrote a, later and the reply r inside the thread of somebody else, so the block
  // has to reach open threads as well as the list.
  const [mine, reply] = [sampleComment('mine', { replyCount: 2 }), sampleComment('r', { parentId: 'mine', ...theirs })]
  server.answer = ({ query }) =>
    query.thread_root_id
      ? commentsPage([reply, sampleComment('s', { parentId: 'mine' })])
      : commentsPage([a, mine, sampleComment('later', theirs)])
  await open()
  await sheet.tap('展开2条回复')
  await flushPromises()
  expect(sheet.shown()).toEqual(['说a', '说mine', '说r', '说s', '说later'])
  tellPersonBlocked({ userId: 'u1', commentId: 'a' })
  await flushPromises()
  expect(sheet.shown()).toEqual(['说mine', '说s'])
  expect(sheet.has('评论 · 1条')).toBe(true)
})

// Runs once with the list held back and once with the thread. The block comes while that answer is
// under way, and the answer still holds u2's text, so filtering only what is already shown would
// not be enough.
it.each(['comments', 'replies'])('leaves out of late %s whoever was blocked meanwhile', async (late) => {
  const theirs = { authorUserId: 'u2' }
  const page = [sampleComment('mine', { replyCount: 2 }), sampleComment('later', theirs)]
  const thread = [sampleComment('r', { parentId: 'mine', ...theirs }), sampleComment('s', { parentId: 'mine' })]
  let answerLate: () => void = () => undefined
  server.answer = async ({ query }) => {
    const kind = query.thread_root_id ? 'replies' : 'comments'
    // Only the kind under test waits. In the run for replies the list arrives at once, otherwise
    // there would be no thread button to tap.
    if (kind === late) await new Promise<void>((resolve) => (answerLate = resolve))
    return commentsPage(kind === 'replies' ? thread : page)
  }
  await open()
  if (late === 'replies') await sheet.tap('展开2条回复')
  await flushPromises()
  tellPersonBlocked({ userId: 'u2' })
  answerLate()
  await flushPromises()
  expect(sheet.shown()).toEqual(late === 'replies' ? ['说mine', '说s'] : ['说mine'])
  expect(sheet.has('评论 · 1条')).toBe(true)
})

it('keeps a draft for each person who is answered', async () => {
  await open()
  await sheet.tap('写评论')
  await sheet.write('给大家')
  await sheet.tap('关闭输入')
  await sheet.tap('回复人a')
  await sheet.write('给 A')
  await sheet.tap('关闭输入')
  await sheet.tap('回复人b')
  // Nothing was written to b yet, and the text meant for a must not appear here.
  expect(sheet.page.get('textarea').element.value).toBe('')
  await sheet.tap('关闭输入')
  await sheet.tap('回复人a')
  expect(sheet.page.get('textarea').element.value).toBe('给 A')
  await sheet.page.get('form').trigger('submit')
  await flushPromises()
  expect(server.calls.find(({ method }) => method === 'POST')?.body).toMatchObject({ body: '给 A', parent_id: 'a' })
  // Sending the answer brings back the draft for everybody, raises the heading from 3 to 4 and
  // opens the thread of a, where the server's a1 shows.
  expect([sheet.composer(), sheet.has('评论 · 4条'), sheet.shown()]).toEqual(['给大家', true, ['说a', '说a1', '说b']])
  await sheet.tap('回复人a')
  expect(sheet.page.get('textarea').element.value).toBe('')
})

it('keeps the text when it can not be sent, and asks guests to sign in first', async () => {
  await open({ homeGuestLogin: true })
  await sheet.tap('写评论')
  await sheet.write('好看')
  // The code contains "invalid", which for posting means 评论内容不合法. The text stays so that its
  // writer can change it.
  server.answer = () => ({ error: 'invalid_words' })
  await sheet.page.get('form').trigger('submit')
  await flushPromises()
  expect([messages.state.toast?.text, sheet.composer()]).toEqual(['评论内容不合法', '好看'])
  signOut()
  await flushPromises()
  server.answer = usual
  await sheet.tap('写评论')
  await sheet.write('好看')
  // Counted just before the submit, to show that a guest's attempt asks for a login and sends no
  // request.
  const before = server.calls.length
  await sheet.page.get('form').trigger('submit')
  expect([sheet.heard, server.calls.length, sheet.composer()]).toEqual([['login'], before, '好看'])
})

it('brings a reply into view that is on no page yet', async () => {
  const [root, reply] = [sampleComment('x', { replyCount: 9 }), sampleComment('x9', { parentId: 'x' })]
  server.answer = (call) => {
    // The focus request brings the reply with its first comment. The thread read then adds x1, and
    // the usual list follows below: x, x9, x1, a, b.
    if (call.query.focus_comment_id) return commentsPage([root, reply])
    return call.query.thread_root_id ? commentsPage([sampleComment('x1', { parentId: 'x' })]) : usual(call)
  }
  await open({ focusCommentId: 'x9' })
  expect(sheet.shown()).toEqual(['说x', '说x9', '说x1', '说a', '说b'])
  expect(document.activeElement?.textContent).toContain('说x9')
  // The replies have to be asked for without a kind.
  expect(server.calls.find(({ query }) => query.thread_root_id)?.query.kind).toBeUndefined()
})

// Each row is a message, the answer to the focus request and whether a retry is offered. An empty
// page means that the comment is gone, so there is no retry. [a, b] brings a comment that does not
// belong to the thread of a, and [b] lacks a; both count as a failed search. The ordinary list
// shows in every case.
it.each([
  ['这条评论已不可见', commentsPage([]), false],
  ['暂时无法定位评论，请重试', commentsPage([a, b]), true],
  ['暂时无法定位评论，请重试', commentsPage([b]), true],
  ['评论请求未成功，请重试', 'lost', true],
] as const)('says "%s" of a comment that it can not find', async (message, reply, canRetry) => {
  server.answer = (call) => (call.query.focus_comment_id ? reply : usual(call))
  await open({ focusCommentId: 'a' })
  expect([sheet.has(message), sheet.has('重试定位评论'), sheet.shown()]).toEqual([true, canRetry, ['说a', '说b']])
})

it('empties itself when the work is gone, and a thread when its first comment is', async () => {
  await open()
  // This code ends one thread: a goes and b stays. The release_not_found below ends the whole list
  // and offers no retry.
  server.answer = () => ({ error: 'invalid_comment_thread' })
  await sheet.tap('展开1条回复')
  await flushPromises()
  expect(sheet.shown()).toEqual(['说b'])
  server.answer = () => ({ error: 'release_not_found' })
  await sheet.set({ visible: false })
  await sheet.set({ visible: true })
  await flushPromises()
  expect([sheet.shown(), sheet.has('作品已不可用'), sheet.has('重试加载评论')]).toEqual([[], true, false])
})

it('says nothing of a next page once the list is gone', async () => {
  server.answer = () => commentsPage([a], { nextCursor: 'next' })
  await open()
  server.answer = () => 'lost'
  await sheet.tap('加载更多评论')
  await flushPromises()
  // The refusal answers a thread read but concerns the whole work. It has to take the list away
  // together with the older message about the next page.
  server.answer = () => ({ error: 'forbidden' })
  await sheet.tap('展开1条回复')
  await flushPromises()
  expect([sheet.has('你还没有权限查看或发表评论'), sheet.has('这页评论暂时加载失败，请重试')]).toEqual([true, false])
})

it('lets a guest who becomes known write on, and keeps nothing of somebody who leaves', async () => {
  signOut()
  await open()
  const [first, second] = [sampleComment('c', { isOwn: true }), sampleComment('d')]
  await sheet.tap('写评论')
  await sheet.write('好看')
  // Five milliseconds of real time leave a gap in which the old state can be checked; expect.poll
  // then waits for the new list.
  server.answer = () => new Promise((resolve) => setTimeout(resolve, 5, commentsPage([first, second])))
  signIn()
  await flushPromises()
  // Signing in keeps the old list and the half-written text until the new list is there.
  expect([sheet.shown(), sheet.page.get('textarea').element.value]).toEqual([['说a', '说b'], '好看'])
  await expect.poll(sheet.shown).toEqual(['说c', '说d'])
  expect(sheet.page.get('textarea').element.value).toBe('好看')
  signOut()
  await flushPromises()
  // Signing out is stricter: list and text are gone at once, before the new answer arrives.
  expect([sheet.shown(), sheet.composer()]).toEqual([[], '有趣的评论千万条，不如你也来一条'])
  await expect.poll(sheet.shown).toEqual(['说c', '说d'])
})

it('shows a guest what they wrote to each person until their page ends', async () => {
  signOut()
  await open()
  await sheet.tap('写评论')
  await sheet.write('给大家')
  await sheet.tap('回复人a')
  await sheet.write('给 A')
  await sheet.tap('取消回复')
  expect(sheet.composer()).toBe('给大家')
  // Hiding the sheet keeps a guest's texts, the one for everybody and the one for a. Closing it
  // further down ends the page, and the texts with it.
  await sheet.set({ visible: false })
  await flushPromises()
  await sheet.set({ visible: true })
  await flushPromises()
  expect(sheet.composer()).toBe('给大家')
  await sheet.tap('回复人a')
  expect(sheet.composer()).toContain('给 A')
  sheet.close()
  await open()
  expect(sheet.composer()).toBe('有趣的评论千万条，不如你也来一条')
  await sheet.tap('回复人a')
  expect(sheet.composer()).not.toContain('给 A')
})

it('shows what waits for somebody as soon as it is known who they are', async () => {
  await open()
  await sheet.tap('写评论')
  await sheet.write('写到一半')
  sheet.close()
  signOut()
  await open()
  // The text belongs to the person who signed out, so a guest sees the placeholder. Signing in
  // brings it back without opening the sheet again.
  expect(sheet.composer()).toBe('有趣的评论千万条，不如你也来一条')
  signIn()
  await flushPromises()
  expect(sheet.composer()).toBe('写到一半')
})

it('lets somebody who is answered beside a film go again', async () => {
  await open({ landscape: true })
  await sheet.tap('回复人a')
  await sheet.tap('取消回复')
  await sheet.page.get('input').setValue('好看')
  await sheet.page.get('form').trigger('submit')
  await flushPromises()
  // The whole body is compared, so a parent_id left over from the cancelled answer would fail
  // here.
  expect(server.calls.find(({ method }) => method === 'POST')?.body).toEqual({
    release_id: 'r1',
    body: '好看',
    kind: 'basic',
  })
})

it('goes back one thing at a time, and stays while a comment is on its way', async () => {
  await open()
  await sheet.tap('展开评论')
  await sheet.tap('写评论')
  await sheet.write('好看')
  // The request never settles, which keeps the comment on its way for as long as the test needs.
  server.answer = () => new Promise(() => undefined)
  await sheet.page.get('form').trigger('submit')
  await sheet.back()
  expect(sheet.page.find('textarea').exists()).toBe(true)
  // Somebody else signs in, and the pending comment no longer holds the sheet. One more step back
  // leaves neither the text box nor the enlarged sheet, and still no event was sent.
  signIn('bo')
  await flushPromises()
  await sheet.back()
  expect([sheet.page.find('textarea').exists(), sheet.has('缩小评论')]).toEqual([false, false])
  expect(sheet.heard).toEqual([])
})
