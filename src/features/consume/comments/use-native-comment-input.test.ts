/*
 * Drives the comments sheet with a fake phone text field and checks how the two take turns. The
 * fake records what it is called with in `called`, and `say` plays the field's part by sending
 * events back through the listener of the newest mount. A test sets up the phone with `pose`
 * before `open`, since the module is looked up while the sheet is set up. Sent text reaches a fake
 * comment server, whose answer can be held back.
 */
import { flushPromises } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it } from 'vitest'
import type { CommentInputListener, CommentInputModule } from '@/platform/shell'
import {
  commentsPage,
  openCommentServer,
  openCommentsSheet,
  sampleComment,
  signIn,
  signOut,
  type CommentReply,
} from '../../../../tests/support/comments'
import { commentDraft } from './comment-draft'
import CommentsSheet from './CommentsSheet.vue'

/**
 * Shown by the sheet's own empty composer, so its absence tells that the phone's field has taken
 * over.
 */
const PLACEHOLDER = '有趣的评论千万条，不如你也来一条'

/** An Android phone with a text field for comments, and the sheet that uses it. */
let called: string[]
/**
 * Replaced at each mount. A test that wants to speak as an earlier field must keep its own
 * reference.
 */
let say: CommentInputListener
let server: ReturnType<typeof openCommentServer>
let sheet: Awaited<ReturnType<typeof openCommentsSheet>>

function pose(platform = 'android', broken = ''): void {
  const call =
    (name: string) =>
    (...values: unknown[]): void => {
      // Throws before the line is recorded, so a broken call leaves no trace in `called`.
      if (name === broken) throw new Error('gone')
      // The id is dropped because its number grows with each composer. A call with (id, true, "2")
      // to focus becomes "focus true 2".
      called.push([name, ...values.slice(1)].join(' '))
    }
  const lumoHomeCommentInput: CommentInputModule = {
    supportsHomeCommentInput: () => true,
    mountHomeCommentInput(id, _webViewId, draft, listener) {
      say = listener
      call('mount')(id, draft)
    },
    // Revision and font scale are not passed on, so update lines hold only target, author, busy
    // and draft.
    updateHomeCommentInput: (id, target, reply, busy, draft) => call('update')(id, target, reply, busy, draft),
    setHomeCommentDraft: call('draft'),
    focusHomeCommentInput: call('focus'),
    releaseHomeCommentInput: call('release'),
  }
  const system = { read: () => ({ family: 'app', platform }) }
  window.tavloShell = { ready: Promise.resolve(), modules: { system, lumoHomeCommentInput } }
}

async function open(): Promise<void> {
  sheet = await openCommentsSheet(CommentsSheet, { nativeHomeInput: true })
  await flushPromises()
}

beforeEach(() => {
  signIn()
  called = []
  const page = commentsPage([sampleComment('a'), sampleComment('b')])
  server = openCommentServer(({ method }) =>
    method === 'POST' ? { data: { commentId: 'n', state: 'visible' } } : page,
  )
})
afterEach(() => {
  sheet.close()
  signOut()
  delete window.tavloShell
  window.localStorage.clear()
})

it("writes to each person in the phone's own field, and hears nothing that is old", async () => {
  pose()
  await open()
  expect(sheet.has(PLACEHOLDER)).toBe(true)
  say('ready')
  await flushPromises()
  expect(sheet.has(PLACEHOLDER)).toBe(false)
  await sheet.tap('回复人a')
  await flushPromises()
  say('draft', '给 A', 'a', '1')
  await sheet.tap('回复人b')
  // By now b is being answered, so these words for a must change neither draft.
  say('draft', '还是给 A', 'a', '1')
  await flushPromises()
  await sheet.tap('回复人a')
  await flushPromises()
  // Three taps follow the first "ready", which makes four updates. The last one brings back the
  // text written to a earlier.
  expect(called.filter((line) => line.startsWith('update'))).toEqual([
    'update   false ',
    'update a 人a false ',
    'update b 人b false ',
    'update a 人a false 给 A',
  ])
  say('send', '给 A', 'a', '1')
  await flushPromises()
  expect(server.calls.find(({ method }) => method === 'POST')?.body).toMatchObject({ body: '给 A', parent_id: 'a' })
  // Sending empties the field, goes back to a comment of its own and drops the keyboard. The three
  // taps used tickets 1 to 3, so this wish has 4.
  expect(called.slice(-3)).toEqual(['draft ', 'update   false ', 'focus false 4'])
})

it('leaves the keyboard to the newest wish, and the person before the sheet', async () => {
  pose()
  await open()
  say('ready')
  await sheet.tap('回复人a')
  await sheet.tap('回复人b')
  await flushPromises()
  say('focus', '2')
  // Ticket 1 belongs to the first tap and is outdated, so this must not end the editing that
  // ticket 2 began.
  say('blur', '1')
  const wishes = () => called.filter((line) => line.startsWith('focus'))
  expect(wishes().at(-1)).toBe('focus true 2')
  // The first tap on the sheet only ends the reply, the next one closes the sheet.
  await sheet.page.get('.sheet').trigger('click')
  await flushPromises()
  expect([wishes().at(-1), sheet.heard]).toEqual(['focus false 3', []])
  say('blur', '3')
  await sheet.page.get('.sheet').trigger('click')
  expect(sheet.heard).toEqual(['close'])
})

it('ends only the draft that was sent', async () => {
  pose()
  await open()
  say('ready')
  await sheet.tap('回复人a')
  // Filled when the POST arrives, so that the test can reopen the sheet while the comment is still
  // on its way.
  let answer: (reply: CommentReply) => void = () => undefined
  server.answer = ({ method }) =>
    method === 'POST' ? new Promise((resolve) => (answer = resolve)) : commentsPage([sampleComment('a')])
  say('send', '给 A', 'a', '1')
  await flushPromises()
  await sheet.set({ visible: false })
  await sheet.set({ visible: true })
  await flushPromises()
  say('ready')
  // Hiding the sheet dropped the reply, so this is a comment of its own, begun before the answer
  // to a was confirmed.
  say('draft', '给大家', '', '1')
  answer({ data: { commentId: 'n', state: 'visible' } })
  await flushPromises()
  expect(called.filter((line) => line.startsWith('update')).at(-1)).toBe('update   false 给大家')
})

it('shows what was written in another window', async () => {
  pose()
  await open()
  say('ready')
  say('draft', '好', '', '1')
  const elsewhere = commentDraft(
    () => 'r1',
    () => '',
  )
  // Reads "好" before adding to it, which also shows that both sides share one draft.
  elsewhere.value += '看'
  await flushPromises()
  expect(called.at(-1)).toBe('draft 好看')
})

it('ends with the sheet, and begins anew with it', async () => {
  pose()
  await open()
  say('ready')
  const sayLate = say
  await sheet.set({ visible: false })
  await sheet.set({ visible: true })
  // Events of the first mount, including "unavailable", must not touch the second one.
  sayLate('draft', '太晚了', '', '1')
  sayLate('unavailable')
  await flushPromises()
  expect(called.filter((line) => /mount|release/.test(line))).toEqual(['mount ', 'release', 'mount '])
  expect(sheet.composer()).toBe(PLACEHOLDER)
})

// The last value names the call that throws. "unavailable" matches no call, so there nothing
// throws and the field reports it by an event instead.
it.each([
  ['there is none on this phone', 'ios', ''],
  ['it can not be shown', 'android', 'mount'],
  ['it breaks', 'android', 'update'],
  ['it says so', 'android', 'unavailable'],
] as const)("leaves the text to the sheet's own composer when %s", async (_name, platform, broken) => {
  pose(platform, broken)
  await open()
  if (broken === 'update') say('ready')
  if (broken === 'unavailable') say('unavailable')
  await flushPromises()
  await sheet.tap('写评论')
  await sheet.write('好看')
  expect(sheet.composer()).toBe('好看')
})
