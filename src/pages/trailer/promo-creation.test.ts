/*
 * Plays a creator who makes a film from a story in the mounted page, and checks that they get to
 * one film that is paid once, whatever they press and whichever calls fail. The page's `fetch` is
 * `carryOrLose`, which may lose a call on its way through `carry` to the service. The tests' own
 * questions go through `ask`, which skips that loss. `makeFilms` wanders at random from a seed,
 * while the tests at the end walk straight to a button with `goOnTo`. Timers are faked, so time
 * moves only through `pass`.
 */
import { randomUUID } from 'node:crypto'
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { defineComponent, h } from 'vue'
import { getConsumerSession } from '@/api/consumer-auth'
import { PENDING_BATCH } from '@/features/promo/workbench/pending-batch'
import { ShownPicture } from '@/features/promo/wizard/preparation/test-preparation'
import { addNavigationInterceptor } from '@/platform/page-host'
import { pageEvents } from '@/platform/page-host/host'
import { providePage } from '@/platform/page-host/use-page'
import type { FaultOrder } from '../../../service/fault-orders'
import { answer } from '../../../service/index'
import { VIDEO_POINTS } from '../../../service/promo/spending'
import { createChance, seedsOr, type Chance } from '../../../tests/support/chance'
import { refuseForGood } from '../../../tests/support/spoilt-calls'
import PromoCreation from './promo-creation.vue'

const options = { workId: 'story-bookshop', novelVersionId: 'story-bookshop-v1', source: 'mine' }
/**
 * Labels have to match from start to end, but anything may stand before '重试'.
 */
const WAY_ON =
  /^(继续(生成|整套确认)?|选择该人物|确认使用|确认全部资产|确认并继续|下一步|生成?宣发视频|.*重试|重新(读取|查看|核对|准备)|知道了)$/

/** Each wish has a key of its own, so a new one isn't refused. */
const WRITES = [
  '/api/v1/promo-creations',
  ...['generations', 'person-preparations', 'person-generations', 'person-uses', 'asset-confirmation-snapshots'].map(
    (name) => `/api/v2/promo-creations/*/asset-workbench/${name}`,
  ),
].map((path) => ({ path }))

interface Production {
  workId: string
  spentPoints: number
}

let world: string
let chance: Chance
let lossRate: number
/** How often the confirmation of all assets still gets lost, and how long its creator then looks around. */
let lostBatches: number
let curiosity: number
let hasLeft: boolean
let closePage: () => void
let lookElsewhere: (ms: number) => Promise<void>
let stopWatching: () => void
const pressed: string[] = []

function carry(path: string, init: RequestInit = {}): Promise<Response> {
  // The page's signal is left out, so a call that the page gives up is still carried out by the
  // service.
  const { signal: _signal, ...sent } = init
  const headers = new Headers(init.headers)
  // Names the random world of this test, which keeps its productions apart from those of others.
  headers.set('x-service-world', world)
  return answer(new Request(new URL(path, 'http://localhost'), { ...sent, headers }), { isLocal: true })
}

/** Some calls never arrive, and the answers to others don't. */
async function carryOrLose(address: string, init?: RequestInit): Promise<Response> {
  const isLostBatch = lostBatches > 0 && address.endsWith('/asset-confirmation-snapshots')
  if (isLostBatch) {
    lostBatches -= 1
    // The count drops before each press, so a confirmation lost in one step makes the next 14
    // presses curious ones.
    curiosity = 15
  }
  // Two of three losses hit the answer. The service has then done the work though the page sees a
  // failure, which is where paying twice threatens.
  const lost = isLostBatch || chance.isIn(lossRate) ? chance.pick(['call', 'answer', 'answer']) : undefined
  const reply = lost === 'call' ? undefined : await carry(address, init)
  if (lost || !reply) throw new TypeError('The connection broke')
  return reply
}

async function ask<Data>(path: string, body?: object): Promise<Data> {
  const sent = body && { method: 'POST', body: JSON.stringify(body), headers: { 'Content-Type': 'application/json' } }
  return ((await (await carry(path, sent)).json()) as { data: Data }).data
}

async function readProductions(): Promise<Production[]> {
  const { productions } = await ask<{ productions: Production[] }>('/dev/promos')
  return productions.filter(({ workId }) => workId === options.workId)
}

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

async function openPage(): Promise<void> {
  const page = { id: 1, route: 'pages/trailer/promo-creation', fullPath: 'pages/trailer/promo-creation', options }
  const Page = defineComponent(() => {
    providePage(page)
    return () => h(PromoCreation)
  })
  const view = mount(Page, { attachTo: document.body })
  // Sent by hand, as no page host runs here, and only after mounting, when the page can already
  // listen.
  for (const event of ['load', 'show', 'ready'] as const) pageEvents.emit(event, page)
  hasLeft = false
  closePage = () => {
    // Comes before unmounting, while the page can still hear it.
    pageEvents.emit('unload', page)
    view.unmount()
  }
  lookElsewhere = async (ms) => {
    pageEvents.emit('hide', page)
    await pass(ms)
    pageEvents.emit('show', page)
  }
  await pass(1000)
}

/** All candidates can be confirmed once they are seen, also those that weren't read ahead. */
function showPictures(): void {
  for (const picture of document.querySelectorAll('[role=dialog] img')) picture.dispatchEvent(new Event('load'))
}

/** Who can't choose anew because all choices are on their way finds beside these words how to go on. */
function expectWayOn(): void {
  const sheet = [...document.querySelectorAll('[role=dialog]')].find((one) =>
    one.textContent?.includes(PENDING_BATCH.message),
  )
  if (sheet) expect(sheet.textContent, `after ${pressed.join(', ')}`).toContain(PENDING_BATCH.action)
}

/** Mostly the way on, where there is one. Nobody taps it ten times in vain: it may say what has to be done first. */
function pressSomething(sense: number): void {
  for (const field of document.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>('textarea, input')) {
    // Only empty fields get text, so what was entered or filled in before stays.
    if (field.type === 'file' || field.value) continue
    field.value = '一把旧伞'
    // Setting the value from a script raises no event, so the page would not learn of the text
    // without this one.
    field.dispatchEvent(new Event('input', { bubbles: true }))
  }
  // Only the layer on top can be pressed, as for a person with a dialog before them.
  const layer = [...document.querySelectorAll('[role=dialog], [role=alertdialog]')].at(-1) ?? document
  const buttons = [...layer.querySelectorAll('button')].filter((one) => !one.disabled && !one.closest('[inert]'))
  const nameOf = (button?: Element): string => button?.ariaLabel ?? button?.textContent?.trim() ?? ''
  // After ten presses in a row with the same name the preference for the way on is dropped, and
  // any enabled button may be drawn.
  const isInVain = pressed.length >= 10 && new Set(pressed.slice(-10)).size === 1
  const wayOn = chance.isIn(sense) && !isInVain ? buttons.find((one) => WAY_ON.test(nameOf(one))) : undefined
  const button = wayOn ?? chance.pick(buttons)
  pressed.push(nameOf(button))
  button?.click()
}

beforeEach(async () => {
  vi.useFakeTimers()
  vi.stubGlobal('Image', ShownPicture)
  world = randomUUID()
  pressed.length = 0
  const { refreshToken } = await ask<{ refreshToken: string }>('/dev/sign-in?as=linwan')
  const renewal = { refreshToken, clientChannel: 'native' }
  getConsumerSession().setSession(await ask<{ accessToken: string }>('/api/v1/auth/refresh', renewal))
  vi.stubGlobal('fetch', carryOrLose)
  // Navigation is refused and only noted, and `makeFilms` then closes the page and opens it anew.
  stopWatching = addNavigationInterceptor(() => {
    hasLeft = true
    return 'refuse'
  })
})
afterEach(async () => {
  closePage()
  // What is under way ends.
  await pass(20_000)
  stopWatching()
  getConsumerSession().clearSession({ notify: false })
  vi.useRealTimers()
})

/**
 * Somebody presses anything, leaves at any moment, loses calls, and looks at something else as often as `awayRate` says. Gives
 * how often each production was paid.
 */
async function makeFilms(seed: number, { awayRate = 0, losesBatches = 0, refusals = 0 } = {}): Promise<number[]> {
  chance = createChance(seed)
  lostBatches = losesBatches
  curiosity = 0
  const fail = (fault: FaultOrder) => ask('/dev/faults', fault)
  // Ordered before the page opens, so that its first writes can already meet them.
  for (let count = 0; count < refusals; count += 1) await refuseForGood({ fail }, chance, WRITES)
  await openPage()
  let productions: Production[] = []
  // Ends with the first production that has cost a whole film, or after 300 steps, when the result
  // shows that none was reached.
  for (let step = 0; step < 300 && !productions.some((one) => one.spentPoints >= VIDEO_POINTS); step += 1) {
    // Chaos lasts for 40 steps, so that the rest can reach the film. With batches to lose there is
    // none, and only those confirmations fail.
    const isWild = step < 40 && losesBatches === 0
    lossRate = isWild ? 0.35 : 0
    curiosity -= 1
    showPictures()
    pressSomething(curiosity > 0 ? 0.3 : isWild ? 0.8 : 0.95)
    if (isWild && awayRate > 0 && chance.isIn(awayRate)) await lookElsewhere(chance.pick([50, 500, 5000]) ?? 0)
    await pass(chance.pick([200, 1000, 3000, 6000]) ?? 0)
    if (hasLeft || (isWild && chance.isIn(0.04))) {
      closePage()
      await openPage()
    }
    productions = await readProductions()
    expectWayOn()
  }
  // Gives a second payment that is still under way the time to show up.
  await pass(30_000)
  // Whole films only: at a price of 100, 130 points would give 1 and 200 would give 2. So [1]
  // means one production paid once, and [1, 1] two productions.
  return (await readProductions()).map(({ spentPoints }) => Math.floor(spentPoints / VIDEO_POINTS))
}

// These once led into dead ends.
it.each(seedsOr([6, 11, 24, 29, 56, 82, 8157]))(
  'leads to one film, paid once, whoever presses anything, leaves at any moment and loses calls (%i)',
  async (seed) => {
    // The run is awaited before the message is put together, so the message lists all presses.
    expect(await makeFilms(seed), `after ${pressed.join(', ')}`).toEqual([1])
  },
)

it.each(seedsOr([67]))('leads there also for whoever looks at something else again and again (%i)', async (seed) => {
  expect(await makeFilms(seed, { awayRate: 0.3 }), `after ${pressed.join(', ')}`).toEqual([1])
})

it.each(seedsOr([1]))(
  'leads on whoever looks around after the confirmation of all assets was lost (%i)',
  async (seed) => {
    expect(await makeFilms(seed, { losesBatches: 2 }), `after ${pressed.join(', ')}`).toEqual([1])
  },
)

it.each(seedsOr([1, 51]))('leads there also for whoever is refused something for good (%i)', async (seed) => {
  expect(await makeFilms(seed, { refusals: 4 }), `after ${pressed.join(', ')}`).toEqual([1])
})

/** What lies on top comes last. */
const findButton = (name: RegExp): HTMLButtonElement | undefined =>
  [...document.querySelectorAll('button')].filter((one) => !one.disabled && name.test(one.textContent.trim())).at(-1)

/** Takes the first candidate of each asset, and goes on until there is such a button. */
async function goOnTo(name: RegExp): Promise<void> {
  // Gives up quietly after 60 steps. The test then fails at its own expectation.
  for (let step = 0; step < 60 && !findButton(name); step += 1) {
    showPictures()
    const next = findButton(WAY_ON) ?? document.querySelectorAll<HTMLElement>('.library-tile')[1]
    next?.click()
    await pass(1000)
  }
}

const CONFIRM_ALL = /^确认全部资产$/
/**
 * Sets what `carryOrLose` reads so that no call gets lost, and stops with the confirmation of all
 * assets still unpressed.
 */
async function chooseAll(): Promise<void> {
  ;[chance, lossRate, lostBatches] = [createChance(1), 0, 0]
  await openPage()
  await goOnTo(CONFIRM_ALL)
}

const orderFault = (name: string, fault: object) =>
  ask('/dev/faults', { path: `/api/v2/promo-creations/*/asset-workbench/${name}`, ...fault })
/**
 * Refuses only reading who plays whom, so the choices themselves still go through.
 */
const hidePersons = (times: number) => orderFault('person-uses', { method: 'GET', does: 'refuse', status: 503, times })
const ALL_PERSONS = '角色资产2/2 已确认'

it.each([
  ['at once', 0],
  ['though that can’t be read at first', 3],
])('shows on the way back from the languages %s who plays whom', async (_, failures) => {
  await chooseAll()
  if (failures > 0) await hidePersons(failures)
  await goOnTo(/^生成宣发视频$/)
  document.querySelector<HTMLElement>('[aria-label=返回编辑资产]')?.click()
  // Three failures allow 9 seconds for reading again. Without failures no time passes, so the
  // persons have to be there at once.
  await pass(failures * 3000)
  expect(document.body.textContent).toContain(ALL_PERSONS)
})

it('shows who plays whom also when the server refuses what it has taken before', async () => {
  // Has to be set before `chooseAll` opens the page.
  await ask('/dev/promos', { capabilities: { automatic_asset_handoff: false } })
  await chooseAll()
  await ask('/dev/promos', { pace: 0 })
  await hidePersons(3)
  // The first confirmation loses its answer, and the next press is refused with 409. The page has
  // to learn from reading that the persons are confirmed, and three of those reads are refused
  // too.
  for (const fault of [{ does: 'drop-answer' }, { does: 'refuse', status: 409 }]) {
    await orderFault('asset-confirmation-snapshots', { ...fault, method: 'POST', times: 1 })
    findButton(CONFIRM_ALL)?.click()
    await pass(1000)
  }
  // Leaves time to read again after the refused reads.
  await pass(10_000)
  expect(document.body.textContent).toContain(ALL_PERSONS)
})
