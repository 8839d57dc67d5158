/*
 * Lets deeds end in different ways and reads from the message state what the person gets to hear.
 * `tellFailure` notes the person, the page and the failures already on screen when it is called,
 * and decides only once the deed has ended. The tests therefore hold the deed open, change
 * something meanwhile, and then answer. Toasts are shared state, so each test starts by hiding
 * them.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { messages } from '@/platform/messages/message-state'
import { openAccountApp, signInAs, signOut, type AccountApp } from '../../../tests/support/account-app'
import { closePageSetups, openPageSetup } from '../../../tests/support/page-setup'
import { restoreLoginIdentity } from './session-guard'
import { tellFailure } from './tell-failure'

let app: AccountApp

beforeEach(() => {
  app = openAccountApp()
  messages.hideToast()
})
afterEach(() => {
  closePageSetups()
  app.close()
})

function signIn(userId: string): void {
  signInAs(userId)
  restoreLoginIdentity()
}

const REFUSED = { ok: false, message: '已经截止' } as const
const stay = () => undefined

// Without `isShown` the text stands alone; with it, true keeps silent and false adds the name. A
// change of person silences all of it.
it.each([
  { who: 'who is still there', meanwhile: stay, hears: '已经截止' },
  { who: 'whose page shows it', meanwhile: stay, isShown: () => true, hears: undefined },
  { who: 'who has opened something else there', meanwhile: stay, isShown: () => false, hears: '《雨夜》：已经截止' },
  { who: 'who has gone on', meanwhile: closePageSetups, hears: '《雨夜》：已经截止' },
  {
    who: 'who has left the page that shows it',
    meanwhile: closePageSetups,
    // Doesn't count here: the page is closed, and that is asked first.
    isShown: () => true,
    hears: '《雨夜》：已经截止',
  },
  { who: 'who has signed out', meanwhile: signOut, hears: undefined },
  { who: 'after whom somebody else came', meanwhile: () => signIn('ben'), hears: undefined },
  { who: 'who was a guest', first: '', meanwhile: () => signIn('ana'), hears: '已经截止' },
])('tells somebody $who: $hears', async ({ first = 'ana', meanwhile, isShown, hears }) => {
  // The guest's row skips this, and for a guest `capturePerson` stays true whoever comes.
  if (first) signIn(first)
  openPageSetup(() => true)
  let answer: (ending: typeof REFUSED) => void = stay
  const deed = new Promise<typeof REFUSED>((resolve) => (answer = resolve))
  // Must come before `meanwhile`, since person and page are captured in this call.
  const telling = tellFailure('《雨夜》', deed, isShown)
  meanwhile()
  answer(REFUSED)
  // The caller gets the very same ending back, so it can go on working with it.
  expect(await telling).toBe(REFUSED)
  expect(messages.state.toast?.text).toBe(hears)
})

it.each([
  ['a text', '网络异常', '网络异常'],
  ['an error', { ok: false, error: { message: '已被删除' } } as const, '已被删除'],
  ['nothing to say', { ok: false, message: '' } as const, undefined],
  ['no problem', null, undefined],
  ['success', { ok: true } as const, undefined],
])('understands a deed that ends with %s', async (_, ending, hears) => {
  openPageSetup(() => true)
  await tellFailure('设备', Promise.resolve(ending))
  expect(messages.state.toast?.text).toBe(hears)
})

it('takes back what had failed once a new try has worked, and nothing that failed since that began', async () => {
  openPageSetup(() => true)
  const texts = () => messages.state.toasts.map(({ text }) => text)
  await tellFailure('设备', Promise.resolve('移除失败'))
  await tellFailure('《雨夜》', Promise.resolve('网络异常'))
  let favorite: (problem: null) => void = stay
  // Begins while only 网络异常 stands there about this work, so that is all its success may take back.
  const favoriting = tellFailure('《雨夜》', new Promise<null>((resolve) => (favorite = resolve)))
  await tellFailure('《雨夜》', Promise.resolve('点赞失败'))
  // A failure without a text adds no toast, but as it hasn't worked it withdraws nothing either.
  await tellFailure('《雨夜》', Promise.resolve({ ok: false, message: '' }))
  expect(texts()).toEqual(['移除失败', '网络异常', '点赞失败'])
  favorite(null)
  await favoriting
  expect(texts()).toEqual(['移除失败', '点赞失败'])
  // Began after 点赞失败, so it takes that back. The list still holds 网络异常 too, whose second
  // withdrawal must leave other toasts alone.
  await tellFailure('《雨夜》', Promise.resolve({ ok: true }))
  expect(texts()).toEqual(['移除失败'])
})

it('leaves nothing old beside the answer to a new try, although a field of the phone itself gives no tap', async () => {
  openPageSetup(() => true)
  await tellFailure('评论', Promise.resolve('网络异常'))
  // Null counts as success and withdraws 网络异常 before the new text is shown.
  await tellFailure('评论', Promise.resolve(null))
  messages.showToast({ text: '评论已发布' })
  expect(messages.state.toasts.map(({ text }) => text)).toEqual(['评论已发布'])
})
