/*
 * Drives the ways a page gets from `usePageWays` through a mounted page stack, and checks which
 * pages remain and whether a toast was shown. The host is started once and one PageStack stays
 * mounted, so the tests share navigation state, and each begins by resetting it to the settings
 * page with the form on top. Opening the form runs its setup, which refills `ways` with the set
 * that belongs to the newest form.
 */
import { mount } from '@vue/test-utils'
import { beforeAll, beforeEach, expect, it } from 'vitest'
import {
  goBack,
  goUp,
  openPage,
  PageStack,
  pageStack,
  relaunchPage,
  startPageHost,
  usePageWays,
  type PageWays,
} from '.'
import { messages } from '../messages/message-state'

const FORM = '/pages/me/profile-edit'
const STORY = '/pages/consume/reader'
const SLOW = '/pages/consume/player'

let ways: PageWays
let arrive: (isThere: boolean) => void

const Form = {
  setup() {
    ways = usePageWays()
    return () => null
  },
}
const loaders: Record<string, () => Promise<{ default: object }>> = {
  [FORM]: () => Promise.resolve({ default: Form }),
  [SLOW]: () =>
    new Promise((resolve, reject) => {
      // The loader hands its own settling to the test: `arrive(true)` delivers an empty page,
      // `arrive(false)` makes loading fail. It is set only once the loader has been called.
      arrive = (isThere) => (isThere ? resolve({ default: { render: () => null } }) : reject(new Error('offline')))
    }),
}

const paths = () => pageStack().map((page) => `/${page.fullPath}`)
const toast = () => messages.state.toast?.text

beforeAll(() => {
  startPageHost({
    pages: (route) => loaders[`/${route}`] ?? (() => Promise.resolve({ default: { render: () => null } })),
    hooks: {},
  })
  mount(PageStack)
})
beforeEach(async () => {
  messages.hideToast()
  await relaunchPage('/pages/me/settings')
  await openPage(FORM)
})

it('goes its ways while it is on top', async () => {
  ways.toast({ text: '已保存' })
  expect(toast()).toBe('已保存')
  await ways.open(STORY)
  await goBack()
  await ways.replace(STORY)
  expect(paths()).toEqual(['/pages/me/settings', STORY])
})

// With the reader on top, toast, open and replace do nothing. The first close takes the form out
// from below the reader; the second finds it gone and must not take the reader instead.
it('leaves alone whoever has gone on, and closes below them', async () => {
  await openPage(STORY)
  ways.toast({ text: '已保存' })
  await ways.open('/pages/me/settings-about')
  await ways.replace('/pages/me/settings-about')
  expect([paths(), toast()]).toEqual([['/pages/me/settings', FORM, STORY], undefined])
  await ways.close()
  await ways.close()
  expect(paths()).toEqual(['/pages/me/settings', STORY])
})

// If the slow page comes, the form is removed beneath it. If it doesn't, the form is still on top
// and closes the usual way, which leaves only the settings page.
it.each([
  ['comes', true, ['/pages/me/settings', SLOW]],
  ['never comes', false, ['/pages/me/settings']],
])('has been left once another page was asked for, which %s', async (_, isThere, stack) => {
  const opening = openPage(SLOW)
  ways.toast({ text: '已保存' })
  await ways.open(STORY)
  // Not awaited yet, because the slow page settles only in the next step; both promises are
  // awaited together after that.
  const closing = ways.close()
  arrive(isThere)
  await Promise.all([opening, closing])
  expect([paths(), toast()]).toEqual([stack, undefined])
})

it('leads on whoever comes back to it when nothing lies below it', async () => {
  await relaunchPage(FORM)
  await openPage(STORY)
  await ways.close(() => relaunchPage('/pages/me/settings'))
  expect(paths()).toEqual([FORM, STORY])
  await goBack()
  // Polled because the `show` listener starts the way out without waiting for it, so `goBack` can
  // resolve before the settings page is there.
  await expect.poll(paths).toEqual(['/pages/me/settings'])
})

it.each([
  ['the page below', () => openPage(FORM), ['/pages/me/settings']],
  ['where its arrow leads when a link has opened it', () => relaunchPage(FORM), [STORY]],
])('leaves at once for %s, although another page is still on its way', async (_, start, stack) => {
  await relaunchPage('/pages/me/settings')
  await start()
  const opening = openPage(SLOW)
  expect(await goUp(STORY)).toEqual({ ok: true })
  arrive(true)
  expect(await opening).toEqual({ ok: false, reason: 'cancelled' })
  expect(paths()).toEqual(stack)
})
