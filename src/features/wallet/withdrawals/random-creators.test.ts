import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { accountConnections } from '@/features/account/account-connections'
import { fetchConsumerProfile } from '@/features/account/fetch-consumer-profile'
import { openBuyerPhone } from '../../../../tests/support/buyer-phone'
import { createChance, seedsOr } from '../../../../tests/support/chance'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { useWithdrawalApplication } from './use-withdrawal-application'
import { forgetShownWithdrawal } from './withdrawal-requests'

const WISH = 10_000
const REFUSED = '本次提现未通过审核，请核对账号信息后再申请'
const CALLS = [{ path: '/api/v1/withdrawals', method: 'POST' }, { path: '/api/v1/withdrawals/requests/*' }]
const LOSSES = [
  { does: 'drop-answer', times: 1 },
  { does: 'drop-request', times: 1 },
  { does: 'answer-late', delayMs: 2000, times: 1 },
  { does: 'answer-late', delayMs: 120_000, times: 1 },
] as const
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** Presses anything, leaves at any moment and loses a third of all calls, until the page shows the withdrawal. */
async function withdrawAtRandom(seed: number) {
  const chance = createChance(seed)
  const phone = await openBuyerPhone('linwan')
  accountConnections.fetchConsumerProfile = fetchConsumerProfile
  const told: string[] = []
  let owner = 'linwan'
  let isGreedy = chance.isIn(0.5)

  const openPage = () =>
    openPageSetup(() =>
      useWithdrawalApplication(async (record) => {
        // Its page may be one that can't be loaded, or can't read the withdrawal.
        if (chance.isIn(0.2)) return false
        if (chance.isIn(0.2)) return true
        told.push(`${owner} ${record.amountCents}`)
        await forgetShownWithdrawal(record)
        return true
      }),
    )
  let page = openPage()

  function press(): void {
    if (told.length > 0) return
    const { error, reload, amountCents, snapshot, submit, check, sendAgain, hasOpenRequest, message } = page.result
    if (error.value) return void reload()
    if (hasOpenRequest.value) return chance.pick([check, sendAgain])?.()
    if (message.value === REFUSED) isGreedy = false
    amountCents.value = isGreedy ? (snapshot.value?.availableAmountCents ?? 0) : WISH
    submit()
  }
  async function leave(): Promise<void> {
    page.hide()
    await pass(chance.pick([100, 5000, 60_000]) ?? 0)
    page.show()
  }
  async function lendPhone(): Promise<void> {
    await phone.signInAs((owner = 'chenmo'))
    await pass(chance.pick([500, 5000]) ?? 0)
    if (page.result.hasOpenRequest.value) told.push("chenmo reads of somebody else's request")
    press()
    await pass(500)
    await phone.signInAs((owner = 'linwan'))
  }
  function restart(): void {
    closePageSetups()
    page = openPage()
  }

  for (let step = 0; step < 25 && told.length === 0; step += 1) {
    for (const call of CALLS)
      if (chance.isIn(0.35)) await phone.fail({ ...call, ...(chance.pick(LOSSES) ?? LOSSES[0]) })
    const deed: (() => unknown) | undefined = chance.isIn(0.7) ? press : chance.pick([leave, lendPhone, restart])
    await deed?.()
    await pass(chance.pick([0, 20, 500, 3000]) ?? 0)
  }

  // With a good network and a restart everybody gets what they wanted.
  await fetch('http://localhost/dev/faults', { method: 'DELETE' })
  await pass(100_000)
  if (told.length === 0) restart()
  for (let tries = 0; tries < 10 && told.length === 0; tries += 1) {
    await pass(3000)
    press()
    await pass(3000)
  }
  const { items } = (await phone.call('/api/v1/withdrawals')) as {
    items: { clientRequestId: string; amountMinor: number }[]
  }
  const taken = items.filter(({ clientRequestId }) => !clientRequestId.includes('sample'))
  closePageSetups()
  await pass(100_000)
  phone.close()
  return { seed, told, taken: taken.map(({ amountMinor }) => `linwan ${amountMinor}`) }
}

it('pays out each wish once and tells so, whatever its creators do', async () => {
  const ends = []
  for (const seed of seedsOr([2, 5, 9, 10, 13, 17, 22, 25])) ends.push(await withdrawAtRandom(seed))
  expect(ends.filter(({ told, taken }) => taken.length !== 1 || new Set([...told, ...taken]).size !== 1)).toEqual([])
})
