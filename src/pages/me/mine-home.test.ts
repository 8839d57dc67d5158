/*
 * Mounts the page of somebody's own works in a real page stack and checks which list it opens
 * with, what it fetches on return, and that one person's works never show for another. `openTab`
 * relaunches the page at an address and hands back `hide` and `show`, which play leaving and
 * returning. Time is real here, so the tests wait for text or pause. The last test walks about at
 * random from a seed, with calls getting lost and the phone changing hands.
 */
import { mount, type VueWrapper } from '@vue/test-utils'
import type { Component } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getMineResources } from '@/features/create/works/mine/mine-resources'
import { PageStack, startPageHost } from '@/platform/page-host'
import { pageEvents, pageNavigator } from '@/platform/page-host/host'
import { signOut } from '../../../tests/support/account-app'
import { createChance, seedsOr } from '../../../tests/support/chance'
import { openInboxPhone, type InboxPhone } from '../../../tests/support/inbox-phone'
import MineHome from './mine-home.vue'

const pageOf = (component: Component) => async () => ({ default: component })

/** Somebody with works in every state, and somebody who has made nothing yet. */
const NAMES = { sangyu: '桑榆', chujian: '初见' }
type Person = keyof typeof NAMES

let phone: InboxPhone
let stack: VueWrapper
beforeEach(async () => {
  phone = await openInboxPhone('sangyu')
  // Puts the real `stack` back, since `openTab` reads the page it has just opened from the end of
  // it.
  vi.mocked(pageNavigator.stack).mockRestore()
  // Other routes get a component that renders nothing, so their text can't be mistaken for that of
  // the page under test.
  startPageHost({ pages: (route) => pageOf(route === 'pages/me/mine-home' ? MineHome : () => null), hooks: {} })
  stack = mount(PageStack, { attachTo: document.body })
})
afterEach(async () => {
  // All tests share one page host, which keeps its pages.
  await pageNavigator.open({ kind: 'relaunch', url: '/pages/consume/home' })
  stack.unmount()
  phone.close()
})

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))
const seen = (): string => document.body.textContent ?? ''
/**
 * A click from a script also reaches buttons in an inert part, which a person couldn't press, so
 * these are left out.
 */
const buttons = (): HTMLButtonElement[] =>
  [...document.querySelectorAll('button')].filter((button) => !button.disabled && !button.closest('[inert]'))
const tap = (label: string): void =>
  buttons()
    .find(({ textContent }) => textContent?.trim() === label)
    ?.click()

async function openTab(query = '') {
  await pageNavigator.open({ kind: 'relaunch', url: `/pages/me/mine-home${query}` })
  const page = pageNavigator.stack().at(-1)
  const tell = (event: 'show' | 'hide') => () => void (page && pageEvents.emit(event, page))
  return { hide: tell('hide'), show: tell('show') }
}

it.each([
  // A premiere's card has the title of its video, which is on another list.
  ['?tab=premieres', '皮影不谢幕'],
  ['?worksTab=promos', '分享好友'],
  ['?tab=nothing&worksTab=promos', '开始阅读'],
])('begins with the list that the address names: %s', async (query, text) => {
  await openTab(query)
  await vi.waitFor(() => expect(seen()).toContain(text))
})

it('begins with the list of the address also when the app finds out only later who is signed in', async () => {
  signOut()
  await openTab('?tab=promos')
  await phone.signIn('sangyu')
  await vi.waitFor(() => expect(seen()).toContain('分享好友'))
})

it.each([
  { next: 'promos', top: 0 },
  { next: 'novels', top: 900 },
])('opens $next at $top after the list of stories was scrolled', async ({ next, top }) => {
  await openTab('?tab=novels')
  // The position is set on the shared state, not on an element. The next relaunch must keep it for
  // the same list and put it to 0 for another.
  Object.assign(getMineResources() ?? {}, { scrollTop: 900 })
  await openTab(`?tab=${next}`)
  expect(getMineResources()).toMatchObject({ tab: next, scrollTop: top })
})

it('asks only for what is being made when somebody is soon back', async () => {
  const tab = await openTab()
  await vi.waitFor(() => expect(seen()).toContain('开始阅读'))
  // Lets the first calls finish, or they would count among those made on return.
  await pause(100)
  phone.sent.length = 0
  tab.hide()
  await pause(10)
  tab.show()
  await pause(100)
  // Cutting off what follows `promo-creations` and putting the calls into a set compares which
  // lists are asked for, not how often or with what query.
  expect(new Set(phone.sent.map((call) => call.replace(/promo-creations.*/, 'promo-creations')))).toEqual(
    new Set(['GET /api/v1/promo-creations', 'GET /api/v1/production-orders']),
  )
})

it('shares nothing for somebody who has signed in while it was looked up', async () => {
  await openTab('?tab=promos')
  await vi.waitFor(() => expect(seen()).toContain('分享好友'))
  await phone.fault({ path: '/api/v1/releases/*', does: 'answer-late', delayMs: 300 })
  tap('分享好友')
  await phone.signIn('chujian')
  await vi.waitFor(() => expect(seen()).toContain('初见'))
  // Outlasts the delay of 300 ms. A shorter pause would find no dialog merely because the answer
  // hadn't come yet.
  await pause(400)
  expect(document.querySelector('[role=dialog]')).toBeNull()
  expect(seen()).not.toContain('桑榆')
})

/** Presses anything, leaves at any moment, and loses a third of all calls. */
async function walk(seed: number) {
  const chance = createChance(seed)
  const tab = await openTab()
  // While this is undefined nobody is signed in, and both names count as foreign.
  let holder: Person | undefined = 'sangyu'
  const foreign: string[] = []

  async function lendPhone(): Promise<void> {
    holder = chance.pick(['sangyu', 'chujian', undefined] as const)
    // Faults go first, so that none of them can hit the sign-in.
    await phone.clearFaults()
    if (holder) await phone.signIn(holder)
    else signOut()
  }
  async function leave(): Promise<void> {
    tab.hide()
    await pause(chance.pick([0, 30]) ?? 0)
    tab.show()
  }
  async function press(): Promise<void> {
    chance.pick(buttons())?.click()
    await pause(0)
  }

  for (let step = 0; step < 40; step += 1) {
    const does = chance.pick(['drop-answer', 'drop-request'] as const) ?? 'drop-answer'
    if (chance.isIn(0.33)) await phone.fault({ path: '/api/v1/*', does, times: 1 })
    // Four steps in five press a button. The rest leave the page or lend the phone.
    const deed = chance.isIn(0.8) ? press : chance.pick([leave, lendPhone])
    await deed?.()
    await pause(chance.pick([0, 5, 40]) ?? 0)
    const strangers = Object.entries(NAMES).filter(([person, name]) => person !== holder && seen().includes(name))
    // Collected instead of checked at once, so a failure lists each sighting, such as '桑榆 in step
    // 7'.
    foreign.push(...strangers.map(([, name]) => `${name} in step ${step}`))
  }

  // With a good network there is always a way on.
  await phone.clearFaults()
  holder = 'sangyu'
  await phone.signIn(holder)
  await leave()
  // Each attempt taps again, because the list may first need a retry and then a change of tab. A
  // tap without a matching button does nothing.
  await vi.waitFor(() => {
    tap('重试')
    tap('故事')
    expect(seen()).toContain('开始阅读')
  })
  return { seed, foreign }
}

it.each(seedsOr([1, 2, 3, 4]))('shows everybody their own works, whatever they press and lose: %i', async (seed) => {
  expect(await walk(seed)).toEqual({ seed, foreign: [] })
})
