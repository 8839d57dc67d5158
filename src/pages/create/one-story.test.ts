/*
 * Lets two phones of one account press buttons at random while calls get lost, and checks that
 * just one story is written. `tellStory` brings a story to the point where only the yes is
 * missing, and `useSomePhone` then makes one random move at a time. `loseCalls` wraps fetch: it
 * drops calls or answers and notes each order that the server has accepted. The random choices
 * come from `chance`, made anew from the seed, and the list of pressed buttons goes into the
 * failure messages.
 */
import { afterAll, afterEach, expect, it, vi } from 'vitest'
import { CREATE_TAB } from '@/lib/routes/root-tabs'
import { createChance, seedsOr, type Chance } from '../../../tests/support/chance'
import { openCreationPhone, type CreationPhone } from '../../../tests/support/creation-phone'
import { FetchedRequest, startSeparateApp, type SeparateApp } from '../../../tests/support/separate-app'
import { tellWholeStory } from '../../../tests/support/told-story'

const ROOT = '/api/v1/creation'
const pages = {
  [CREATE_TAB]: () => import('./create-entry.vue'),
  '/pages/create/outline': () => import('./outline.vue'),
  '/pages/create/novel-generating': () => import('./novel-generating.vue'),
}
const CONTRACT_YES = '确认并开始写故事'
const YES = [CONTRACT_YES, '开始写', '确认开写']
/**
 * Names of buttons that lead on; `.*重试` takes in any name that ends with "重试".
 */
const WAY_ON = new RegExp(`^(${YES.join('|')}|生成故事|重新连接|重新准备契约卡|.*重试|重新读取|知道了|去购买积分)$`)

interface Phone {
  /** Its owner has said yes to the story. */
  saidYes: boolean
  kept: Map<string, string>
  accessToken: string
  app?: SeparateApp
}

let teller: CreationPhone
let chance: Chance
let lossRate = 0
const phones: Phone[] = []
const pressed: string[] = []
/** Orders of a story that have reached the server. */
const orders: { phone: Phone; isWanted: boolean; id: unknown }[] = []

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

/** Some calls never arrive, and the answers to others don't. */
function loseCalls(carry: typeof fetch): typeof fetch {
  return async (address, init) => {
    const token = new Headers(init?.headers).get('authorization')?.slice('Bearer '.length)
    // Calls are told apart by their token; one that belongs to neither phone is carried without
    // loss.
    const phone = phones.find(({ accessToken }) => accessToken === token)
    // "answer" stands in the list twice, as the harder case: the server has acted, but the phone
    // can't know it.
    const lost = phone && chance.isIn(lossRate) ? chance.pick(['call', 'answer', 'answer']) : undefined
    if (lost === 'call') throw new TypeError('The connection broke')
    const reply = await carry(address, init)
    // Noted before a lost answer is thrown away, because the order has reached the server all the
    // same.
    if (phone && reply.ok && /\/(generate|approve)$/.test(String(address))) {
      orders.push({
        phone,
        isWanted: phone.saidYes,
        id: JSON.parse(init?.body as string).clientRequestId ?? orders.length,
      })
    }
    if (lost) throw new TypeError('The connection broke')
    return reply
  }
}

async function start(phone: Phone): Promise<void> {
  phone.app?.close()
  const { refreshToken } = await teller.call('/dev/sign-in?as=linwan')
  const renewal = { refreshToken, clientChannel: 'native' }
  const session = (await teller.call('/api/v1/auth/refresh', renewal)) as { accessToken: string; refreshToken: string }
  // Set before the app starts, so that its very first calls are already known as this phone's.
  phone.accessToken = session.accessToken
  phone.app = await startSeparateApp({ kept: phone.kept, session, pages })
  await pass(2500)
}

const nameOf = (button: Element): string => button.getAttribute('aria-label') ?? button.textContent?.trim() ?? ''
function buttonsOf({ app }: Phone): HTMLButtonElement[] {
  // The last dialog in the document counts as the topmost; buttons beneath it are out of reach, as
  // are disabled and inert ones.
  const layer = [...(app?.root.querySelectorAll('[role=dialog], [role=alertdialog]') ?? [])].at(-1) ?? app?.root
  return [...(layer?.querySelectorAll('button') ?? [])].filter((one) => !one.disabled && !one.closest('[inert]'))
}

/** Mostly the way on, where there is one. */
function pressSomething(phone: Phone, sense: number): void {
  const buttons = buttonsOf(phone)
  const wayOn = chance.isIn(sense) ? buttons.find((one) => WAY_ON.test(nameOf(one))) : undefined
  const button = wayOn ?? chance.pick(buttons)
  const name = button ? nameOf(button) : ''
  // Set before the click, which may send the order at once, and never taken back afterwards.
  phone.saidYes ||= YES.includes(name)
  pressed.push(`${phones.indexOf(phone)}:${name}`)
  button?.click()
}

/** A story whose five assets are confirmed: all that is missing is the yes to it. */
async function tellStory(seed: number): Promise<string> {
  const road = seed % 2 ? 'talk' : 'buttons'
  teller = await openCreationPhone(road)
  vi.stubGlobal('fetch', loseCalls(globalThis.fetch))
  vi.stubGlobal('XMLHttpRequest', FetchedRequest)
  const { chatId } = await teller.call(`${ROOT}/chats`, { operation: 'new' })
  await tellWholeStory(teller, String(chatId), road)
  // Seeds 9 and 27 are divisible by 3 and so have `writingFails` set; a seed divisible by 5, such
  // as 10, would begin with 300 points instead of 5000.
  await teller.call('/dev/interviewer', { pace: 1, writingFails: seed % 3 === 0, points: seed % 5 === 0 ? 300 : 5000 })
  const { stories } = (await teller.call(`${ROOT}/story-meta`)) as { stories: { storyId: string }[] }
  return stories.at(-1)?.storyId ?? ''
}

async function countWritings(status: 'running' | 'done' | 'failed'): Promise<number> {
  const { writings } = (await teller.call('/dev/interviewer')) as { writings: { status: string }[] }
  return writings.filter((writing) => writing.status === status).length
}

/** Uses one of the phones for a moment, follows wherever it leads, and sometimes leaves, opens a link or restarts it. */
async function useSomePhone(sense: number, links: readonly string[]): Promise<void> {
  const phone = chance.pick(phones)!
  pressSomething(phone, sense)
  await pass(chance.pick([0, 200, 1000, 4000]) ?? 0)
  // Where the app itself wants to go comes first; only without such a wish may a link be opened
  // or, more rarely, the phone be restarted.
  const wanted = phone.app?.takeWanted()
  const next = wanted ?? (chance.isIn(0.15) ? chance.pick(links) : undefined)
  if (next) phone.app?.open(next)
  else if (chance.isIn(0.03)) await start(phone)
}

afterEach(async () => {
  // `splice` empties the list while it is gone through, so the next seed begins without phones.
  for (const { app } of phones.splice(0)) app?.close()
  // Lets what the closed apps have left behind run out before the real clock returns.
  await pass(20_000)
  vi.useRealTimers()
  teller.close()
})
afterAll(() => void vi.resetModules())

// These once led astray.
it.each(seedsOr([4, 9, 27, 28]))(
  'writes one story, ordered once, whoever presses anything on two phones, leaves at any moment and loses calls (%i)',
  async (seed) => {
    chance = createChance(seed)
    lossRate = 0
    pressed.length = 0
    orders.length = 0
    const storyId = await tellStory(seed)
    const pagesOfStory = ['outline', 'outline', 'novel-generating'].map((page) => `/pages/create/${page}`)
    const links = [CREATE_TAB, ...pagesOfStory.map((page) => `${page}?storyId=${storyId}`)]
    // The story was told on the real clock; from here on time moves only through `pass`.
    vi.useFakeTimers()
    for (let count = 0; count < 2; count += 1) {
      const phone: Phone = { kept: new Map(), accessToken: '', saidYes: false }
      phones.push(phone)
      await start(phone)
    }

    // The phones have started without losses; the 50 random steps that follow run with about a
    // third of the calls broken.
    lossRate = 0.33
    for (let step = 0; step < 50; step += 1) await useSomePhone(0.6, links)
    lossRate = 0
    // With the network whole and enough points, nothing but the presses decides whether the story
    // gets done.
    await teller.call('/dev/interviewer', { points: 5000 })
    // Ends at the first finished writing; the limit of 500 steps keeps a stuck story from running
    // on.
    for (let step = 0; step < 500 && !(await countWritings('done')); step += 1) await useSomePhone(0.95, links)
    // Gives a second writing the time to show itself before they are counted.
    await pass(30_000)

    const told = pressed.join(', ')
    expect([await countWritings('done'), await countWritings('running')], told).toEqual([1, 0])
    expect(
      orders.filter(({ isWanted }) => !isWanted),
      told,
    ).toEqual([])
    // Each failed writing may be followed by one more order: after two failures, up to three are
    // allowed.
    const mostOrders = 1 + (await countWritings('failed'))
    for (const phone of phones) {
      // An order that is sent again under the same id counts once, so repeating a lost call is no
      // second order.
      const own = new Set(orders.filter((order) => order.phone === phone).map(({ id }) => id))
      expect(own.size, told).toBeLessThanOrEqual(mostOrders)
      phone.app?.open(CREATE_TAB)
      await pass(10_000)
      // Once the story is written, neither phone may still offer to begin it.
      expect(buttonsOf(phone).map(nameOf), told).not.toContain(CONTRACT_YES)
    }
  },
)
