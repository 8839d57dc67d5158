/*
 * Plays a creator who keeps asking for a payout while requests arrive late, get refused or outlive
 * the app that sent them, and checks that one withdrawal is recorded once they have read of it.
 * One seeded `chance` decides delays, presses, refusals and restarts, so a seed repeats its run.
 * `start` opens a new app over the same `kept` map, which carries what the last one stored. Time
 * is faked and moves only through `pass`.
 */
import { afterAll, afterEach, expect, it, vi } from 'vitest'
import { createChance, seedsOr, type Chance } from '../../../tests/support/chance'
import { openCreationPhone, type CreationPhone } from '../../../tests/support/creation-phone'
import { FetchedRequest, startSeparateApp, type SeparateApp } from '../../../tests/support/separate-app'

const MONEY = '/api/v1/withdrawals'
const APPLY = '/pages/me/withdraw-apply'
const RESULT = '/pages/me/withdraw-record-detail'
const pages = {
  [APPLY]: () => import('./withdraw-apply.vue'),
  [RESULT]: () => import('./withdraw-record-detail.vue'),
}

let creator: CreationPhone
let app: SeparateApp | undefined
let chance: Chance
const kept = new Map<string, string>()
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

/** Some requests for money are slow: their creator has given them up when they arrive, or has closed the app. */
function slowRequests(carry: typeof fetch): typeof fetch {
  return async (address, init) => {
    // The draw comes last, so calls other than these POSTs take nothing from `chance`.
    const isSlow = init?.method === 'POST' && String(address).endsWith(MONEY) && chance.isIn(0.4)
    if (!isSlow) return carry(address, init)
    // The request leaves after its sender has been told that it failed, so it can arrive behind a
    // retry or a restart.
    setTimeout(() => void carry(address, init), chance.pick([500, 5000, 20_000, 60_000]))
    throw new TypeError('The connection broke')
  }
}

async function start(): Promise<void> {
  app?.close()
  const { refreshToken } = await creator.call('/dev/sign-in?as=linwan')
  const renewal = { refreshToken, clientChannel: 'native' }
  const session = (await creator.call('/api/v1/auth/refresh', renewal)) as { accessToken: string; refreshToken: string }
  app = await startSeparateApp({ kept, session, pages })
  const [{ accountConnections }, { fetchConsumerProfile }] = await Promise.all([
    import('@/features/account/account-connections'),
    import('@/features/account/fetch-consumer-profile'),
  ])
  accountConnections.fetchConsumerProfile = fetchConsumerProfile
  await pass(2500)
}

function press(names: readonly string[]): void {
  const buttons = [...(app?.root.querySelectorAll('button') ?? [])].filter((one) => !one.disabled)
  // Part of a label is enough: '重试' also finds '重试原申请'.
  const isNamed = ({ textContent }: Element): boolean => names.some((name) => textContent?.includes(name))
  chance.pick(buttons.filter(isNamed))?.click()
}

/** Asks for any amount, and has it sent again where that is offered. */
async function askForMoney(): Promise<void> {
  press(['¥100', '¥500', '重试原申请', '查询原申请', '重试'])
  await pass(50)
  press(['提交申请'])
  await pass(chance.pick([50, 1000, 10_000]) ?? 0)
}

/** Whether a page has shown what was paid out. */
function isTold(): boolean {
  // Whatever page the app wants is opened, but only the result page counts as told.
  const wanted = app?.takeWanted()
  if (wanted) app?.open(wanted)
  return wanted?.startsWith(RESULT) === true
}

async function countTaken(): Promise<number> {
  const { items } = (await creator.call(MONEY)) as { items: { clientRequestId: string }[] }
  return items.filter(({ clientRequestId }) => !clientRequestId.includes('sample')).length
}

afterEach(async () => {
  app?.close()
  app = undefined
  kept.clear()
  // Must run before the real timers return: it outlasts the longest delay of 60 seconds, so no
  // late request reaches into the next test.
  await pass(100_000)
  vi.useRealTimers()
  creator.close()
})
afterAll(() => void vi.resetModules())

// In these, money once went out twice.
it.each(seedsOr([8, 23, 51]))(
  'pays out once what a creator asks for until they read of it, whatever is slow, refused or killed meanwhile (%i)',
  async (seed) => {
    chance = createChance(seed)
    vi.useFakeTimers()
    creator = await openCreationPhone('buttons')
    vi.stubGlobal('fetch', slowRequests(globalThis.fetch))
    vi.stubGlobal('XMLHttpRequest', FetchedRequest)
    await start()
    let hasRead = false
    for (let step = 0; step < 60 && !hasRead; step += 1) {
      const refusal = { path: MONEY, method: 'POST', does: 'refuse', status: 409, code: 'unheard_of', times: 1 }
      // Refusals and restarts end after step 19, which leaves 40 calmer steps to reach the result.
      if (step < 20 && chance.isIn(0.5)) await creator.call('/dev/faults', refusal)
      if (step < 20 && chance.isIn(0.1)) await start()
      // The app may have told them as it started. What they ask for after that is another wish.
      hasRead = isTold()
      if (!hasRead) await askForMoney()
      // Once true, this doesn't call `isTold` again, which would take another wanted page.
      hasRead ||= isTold()
      // Removes a refusal that no request has met, so it can't pile up with the next one.
      await fetch('http://localhost/dev/faults', { method: 'DELETE' })
    }
    // Lets even a request delayed by 60 seconds arrive first, or a second payout would be missed
    // by the count.
    await pass(100_000)
    expect([hasRead, await countTaken()]).toEqual([true, 1])
  },
)
