/*
 * Checks PlayerCommentsSheet against the same kind of fake server, above all what it remembers
 * between openings: list, threads, drafts and scroll position. Tests open the sheet themselves,
 * after somebody was signed in and usual set as the answer. reopen() hides and shows the sheet and
 * returns how many requests that took. send() needs a composer that is already open for writing.
 */
import { flushPromises } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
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
import PlayerCommentsSheet from './PlayerCommentsSheet.vue'

const a = sampleComment('a', { replyCount: 2 })
const answerToA = sampleComment('a1', { parentId: 'a' })

let server: ReturnType<typeof openCommentServer>
let sheet: Awaited<ReturnType<typeof openCommentsSheet>>

const usual = ({ method, query }: CommentCall): CommentReply => {
  if (method === 'POST') return { data: { commentId: 'new', state: 'reviewing' } }
  return query.thread_root_id ? commentsPage([answerToA]) : commentsPage([a], { total: 3, nextCursor: 'next' })
}

async function open(props: Record<string, unknown> = {}): Promise<void> {
  sheet = await openCommentsSheet(PlayerCommentsSheet, { guest: false, ...props })
  await flushPromises()
}

async function reopen(): Promise<number> {
  const before = server.calls.length
  await sheet.set({ visible: false })
  await sheet.set({ visible: true })
  await flushPromises()
  return server.calls.length - before
}

async function send(text: string): Promise<void> {
  await sheet.write(text)
  await sheet.page.get('form').trigger('submit')
  await flushPromises()
}

beforeEach(() => {
  // Only the date is faked, so a test can move the clock while real timers go on and flushPromises
  // still works.
  vi.useFakeTimers({ toFake: ['Date'] })
  signIn()
  server = openCommentServer(usual)
})
afterEach(() => {
  sheet.close()
  signOut()
  vi.useRealTimers()
  window.localStorage.clear()
})

it('shows the same list again for a minute, and a new one after that or after a comment', async () => {
  await open()
  // The limit is inclusive: a list that is exactly 60,000 ms old is shown again, and one
  // millisecond more costs a request.
  vi.setSystemTime(Date.now() + 60_000)
  expect(await reopen()).toBe(0)
  vi.setSystemTime(Date.now() + 1)
  expect(await reopen()).toBe(1)
  await sheet.tap('写评论')
  await send('好看')
  // After a comment on the work reopening costs nothing, whereas an answer to somebody makes the
  // next opening read again.
  expect(await reopen()).toBe(0)
  await sheet.tap('回复人a')
  await send('是啊')
  expect(await reopen()).toBeGreaterThan(0)
  // Nobody else can see the reply yet.
  expect(sheet.has('评论 · 3条')).toBe(true)
})

it('answers a reply in its thread, and opens a thread again from memory', async () => {
  await open()
  await sheet.tap('展开2条回复')
  await flushPromises()
  await sheet.tap('回复人a1')
  await send('说得对')
  const [post, thread] = server.calls.slice(-2)
  // The post names the reply that is answered, a1, but the thread is read again by its first
  // comment, a.
  expect([post?.body.parent_id, thread?.query.thread_root_id]).toEqual(['a1', 'a'])
  const before = server.calls.length
  await sheet.tap('收起回复')
  expect(sheet.shown()).toEqual(['说a'])
  // The button said 2 from the reply count of a. It says 1 since the thread was read and held a1
  // alone.
  await sheet.tap('展开1条回复')
  expect([sheet.shown(), server.calls.length]).toEqual([['说a', '说a1'], before])
})

it('shows its writer a new comment, and leaves who answers one where they are', async () => {
  await open()
  const list = sheet.page.get('.comment-scroller').element
  // Any place away from the top will do: answering must leave it at 500, a new comment must bring
  // it to 0.
  list.scrollTop = 500
  await sheet.tap('回复人a')
  await send('是啊')
  expect(list.scrollTop).toBe(500)
  await sheet.tap('写评论')
  await send('好看')
  expect(list.scrollTop).toBe(0)
})

it('keeps what was written while it is closed', async () => {
  await open()
  await sheet.tap('回复人a')
  await sheet.write('写到一半')
  await reopen()
  expect([sheet.composer(), sheet.has('回复 人a')]).toEqual(['写到一半', true])
  // Another work has drafts of its own, so both the text and the person answered are gone.
  await sheet.set({ releaseId: 'r2' })
  await flushPromises()
  expect(sheet.composer()).toBe('说点什么…')
})

it('has what was written to each person again after the app was closed, until it is sent', async () => {
  await open()
  await sheet.tap('写评论')
  await sheet.write('给大家')
  await sheet.tap('回复人a')
  await sheet.write('给 A')
  // Closing and opening anew stands for a restart, so the texts must come from storage and not
  // from the sheet.
  sheet.close()
  await open()
  await sheet.tap('写评论')
  expect(sheet.page.get('textarea').element.value).toBe('给大家')
  await sheet.tap('回复人a')
  expect(sheet.page.get('textarea').element.value).toBe('给 A')
  await send('给 A')
  sheet.close()
  await open()
  await sheet.tap('回复人a')
  expect(sheet.page.get('textarea').element.value).toBe('')
})

it('reads on at the end of the list until a page fails', async () => {
  await open()
  const list = sheet.page.get('.comment-scroller')
  server.answer = () => ({ error: 'overloaded', status: 503 })
  await list.trigger('scroll')
  await flushPromises()
  await list.trigger('scroll')
  // Two requests are the first page and the failed second one. The other scroll asked for nothing,
  // as only a tap on 重试 tries again, with the same cursor.
  expect([server.calls.length, sheet.has('这页评论暂时加载失败，请重试'), sheet.shown()]).toEqual([2, true, ['说a']])
  server.answer = () => commentsPage([sampleComment('b')])
  await sheet.tap('重试')
  await flushPromises()
  expect([server.calls.at(-1)?.query.cursor, sheet.shown()]).toEqual(['next', ['说a', '说b']])
})

it('reads on from the top, comments and replies, when the server has forgotten where they ended', async () => {
  await open()
  const replyPages: Record<string, CommentReply> = {
    '': commentsPage([answerToA], { nextCursor: 'old' }),
    old: { error: 'cursor_gone', status: 410 },
  }
  server.answer = ({ query: { thread_root_id: root, cursor = '' } }) => {
    if (root) return replyPages[cursor] ?? commentsPage([sampleComment('a2', { parentId: 'a' })])
    // The list's cursor is refused, so it is read again without one, which puts new above a.
    if (cursor === 'next') return { error: 'invalid_cursor' }
    return cursor ? commentsPage([sampleComment('b')]) : commentsPage([sampleComment('new'), a], { nextCursor: 'new' })
  }
  await sheet.page.get('.comment-scroller').trigger('scroll')
  await flushPromises()
  expect(sheet.shown()).toEqual(['说new', '说a'])
  await sheet.tap('展开2条回复')
  await flushPromises()
  // Must be set before the tap. The cursor old is refused, the thread starts again from the top
  // and gets a1 with fresh, and fresh leads to a2. Otherwise the new start would be handed old
  // once more.
  replyPages[''] = commentsPage([answerToA], { nextCursor: 'fresh' })
  await sheet.tap('查看更多回复')
  await flushPromises()
  expect(sheet.shown()).toEqual(['说new', '说a', '说a1', '说a2'])
})

it('shows the comment that somebody was notified of together with the list', async () => {
  let answer: (reply: CommentReply) => void = () => undefined
  server.answer = ({ query }) =>
    query.focus_comment_id ? commentsPage([sampleComment('x')]) : new Promise((resolve) => (answer = resolve))
  await open({ focusCommentId: 'x' })
  // The comment x has been answered already, but it waits for the list so that both appear
  // together.
  expect(sheet.shown()).toEqual([])
  answer(commentsPage([sampleComment('y')], { nextCursor: 'next' }))
  await flushPromises()
  expect([sheet.shown(), sheet.has('加载更多')]).toEqual([['说x', '说y'], true])
  expect(document.activeElement?.textContent).toContain('说x')
})

it('asks guests to sign in before they write', async () => {
  await open({ guest: true })
  for (const name of ['回复人a', '写评论', '发送']) await sheet.tap(name)
  expect([sheet.heard, sheet.page.find('textarea').exists()]).toEqual([['login', 'login', 'login'], false])
})

it('does not go back while a comment is on its way', async () => {
  await open()
  await sheet.tap('写评论')
  // The post never settles, so going back must neither close the text box nor send an event.
  server.answer = () => new Promise(() => undefined)
  await send('好看')
  await sheet.back()
  expect([sheet.page.find('textarea').exists(), sheet.heard]).toEqual([true, []])
})
