/*
 * Plays creators who press, leave and lose calls at random, and checks that each wish is paid out
 * once and shown to them. `withdrawAtRandom` walks through application, result and record pages,
 * each wrapped as a `WalkedPage` that offers its possible presses. The `Creator` is shared by the
 * pages of one run: the application page counts wishes, and receipt pages note which withdrawals
 * were seen. After the random steps the network is good again, and the run presses on until the
 * creator is content or the tries run out. Time is faked throughout, so waiting means advancing
 * the timers.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { watch } from 'vue'
import { accountConnections } from '@/features/account/account-connections'
import { fetchConsumerProfile } from '@/features/account/fetch-consumer-profile'
import { parseQuery } from '@/lib/query'
import { openPage, pressBack } from '@/platform/page-host'
import { openBuyerPhone } from '../../../../tests/support/buyer-phone'
import { createChance, seedsOr, type Chance } from '../../../../tests/support/chance'
import { lateRequests } from '../../../../tests/support/late-requests'
import { openPageSetup } from '../../../../tests/support/page-setup'
import { refuseForGood, spoilCall } from '../../../../tests/support/spoilt-calls'
import { walkPages, type WalkedPage } from '../../../../tests/support/walked-pages'
import { useShownWithdrawal } from './use-shown-withdrawal'
import { useWithdrawalApplication } from './use-withdrawal-application'
import { useWithdrawalPageLoad } from './use-withdrawal-page-load'
import { fetchWithdrawalBook } from './withdrawal-calls'
import type { WithdrawalRecord } from './withdrawal-record'

const OWN = 'linwan'
const WISH = 10_000
/** Nobody asks for more than they have. */
const MOST_WISHES = 3
const REFUSED = '本次提现未通过审核，请核对账号信息后再申请'
const APPLY = '/pages/me/withdraw-apply'
const RESULT = '/pages/me/withdraw-record-detail'
const RECORDS = '/pages/me/withdraw-records'
/**
 * The second entry spoils only fields of an answer: the request looks as if it were still
 * processing and had no withdrawal yet.
 */
const SPOILT = [
  { path: '/api/v1/withdrawals', method: 'POST' },
  { path: '/api/v1/withdrawals/requests/*', fields: { status: 'processing', withdrawal: null } },
  { path: '/api/v1/withdrawals*' },
  { path: '/api/v1/finance/*' },
]
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.restoreAllMocks()
  vi.useRealTimers()
})

interface Creator {
  /** How many withdrawals they have wanted so far. */
  wishes: number
  /** Those that a page has shown to them. */
  told: Set<string>
  /** They ask for all that they have, which the server refuses. */
  isGreedy: boolean
}
/**
 * True as well before the first wish, when both counts are zero. That lets the first `ask` count
 * as a new wish.
 */
const isContent = ({ wishes, told }: Creator): boolean => told.size >= wishes

/**
 * Ids that don't begin with eight hex digits and a hyphen count as samples. They were there
 * without a wish, so they mustn't count as told.
 */
const isSample = ({ withdrawalId }: WithdrawalRecord): boolean => !/^[\da-f]{8}-/.test(withdrawalId)

/** A page on which they read what came of a withdrawal. */
function openReceipt<Page>(
  setup: () => Page,
  recordOf: (page: Page) => WithdrawalRecord | null | undefined,
  { told }: Creator,
  query = {},
) {
  let isShown = true
  const { result, ...page } = openPageSetup(() => {
    const opened = setup()
    // Also what they see for a moment only.
    watch(() => recordOf(opened), look, { flush: 'post' })
    return opened
  }, query)
  // What arrives while the page is hidden doesn't count as told. Seeing the same withdrawal again
  // adds nothing, as `told` is a set of ids.
  function look(): void {
    const record = isShown ? recordOf(result) : null
    if (record && !isSample(record)) told.add(record.withdrawalId)
  }
  // The flag goes first, so that a change during `page.show()` counts. The `look` at the end
  // catches a record that was there already and sets off no watcher.
  function show(): void {
    isShown = true
    page.show()
    look()
  }
  // The flag goes first here too: nothing that changes from here on has been seen.
  function hide(): void {
    isShown = false
    page.hide()
  }
  return { ...page, result, look, show, hide }
}

function showApplication(creator: Creator): WalkedPage {
  const { result, ...page } = openReceipt(
    () => useWithdrawalApplication(async ({ withdrawalId: id }) => (await openPage(RESULT, { id })).ok),
    ({ snapshot: { value } }) => value?.records[0],
    creator,
  )
  const { error, reload, amountCents, snapshot, submit, check, sendAgain, hasOpenRequest, message, canSubmit } = result
  // A greedy creator asks for the whole balance until they read the refusal, and for `WISH` from
  // then on.
  function ask(): void {
    if (message.value === REFUSED) creator.isGreedy = false
    amountCents.value = creator.isGreedy ? (snapshot.value?.availableAmountCents ?? 0) : WISH
    if (!canSubmit.value) return
    // Only a content creator has a new wish. With one wish and none told, asking again repeats
    // that wish and the count stays at 1; with one told it becomes 2.
    if (isContent(creator)) creator.wishes += 1
    submit()
  }
  return {
    ...page,
    // The first press has to lead onwards, because the end of the run presses only that one. `ask`
    // stands there three times to be picked more often than leaving.
    presses() {
      const isDone = isContent(creator) && creator.wishes === MOST_WISHES
      const ways = [() => openPage(RECORDS), pressBack]
      if (error.value) return [reload, ...ways]
      if (hasOpenRequest.value) return [sendAgain, check, ...ways]
      return isDone ? ways : [ask, ask, ask, ...ways]
    },
    sells: () => canSubmit.value,
    // An open request belongs to its owner, so nobody else may find it on the page.
    isPrivate: () => snapshot.value !== null && hasOpenRequest.value,
  }
}

function showResult(query: Record<string, string>, creator: Creator): WalkedPage {
  const recordOf = ({ data }: ReturnType<typeof useShownWithdrawal>) => data.value?.record
  const { result, ...page } = openReceipt(useShownWithdrawal, recordOf, creator, query)
  return {
    ...page,
    // With a record the first press goes back to the application, where the next wish can be made.
    // Without one it reads again.
    presses: () =>
      recordOf(result) ? [() => openPage(APPLY), () => openPage(RECORDS), pressBack] : [result.reload, pressBack],
    sells: () => false,
    isPrivate: () => Boolean(recordOf(result)),
  }
}

/**
 * This page takes no `Creator`: seeing a withdrawal in the list doesn't count as having been told.
 */
function showRecords(chance: Chance): WalkedPage {
  const { result, ...page } = openPageSetup(() => useWithdrawalPageLoad(() => fetchWithdrawalBook(false)))
  const records = () => result.data.value?.snapshot.records ?? []
  // An empty list has nothing to pick, and then the result page is opened with an empty id.
  const openOne = () => openPage(RESULT, { id: chance.pick(records().slice(0, 3))?.withdrawalId ?? '' })
  return {
    ...page,
    presses: () => (result.data.value ? [() => openPage(APPLY), openOne, pressBack] : [result.reload, pressBack]),
    sells: () => false,
    isPrivate: () => false,
  }
}

/** Presses anything, leaves at any moment and loses many calls, and asks for more after a page has shown what was paid out. */
async function withdrawAtRandom(seed: number) {
  const chance = createChance(seed)
  const phone = await openBuyerPhone(OWN)
  accountConnections.fetchConsumerProfile = fetchConsumerProfile
  const creator: Creator = { wishes: 0, told: new Set(), isGreedy: chance.isIn(0.5) }
  const endLateRequests = lateRequests(chance)
  const walk = walkPages({
    start: () => showApplication(creator),
    // The order of these tests doesn't matter: the path of a single record goes on with `-detail`,
    // so it doesn't start with `RECORDS`.
    pageFor(url) {
      const query = parseQuery(url.split('?')[1])
      if (url.startsWith(APPLY)) return showApplication(creator)
      if (url.startsWith(RECORDS)) return showRecords(chance)
      return url.startsWith(RESULT) ? showResult(query, creator) : null
    },
  })

  let isForeign = false
  async function leave(): Promise<void> {
    walk.top().hide()
    await pass(chance.pick([100, 5000, 60_000]) ?? 0)
    walk.top().show()
  }
  async function lendPhone(): Promise<void> {
    await phone.signInAs('chenmo')
    await pass(chance.pick([500, 5000]) ?? 0)
    // Has to be read while the other person is still signed in. Once true it stays true, whatever
    // later loans show.
    isForeign ||= walk.top().isPrivate()
    await phone.signInAs(OWN)
  }
  const restart = async (): Promise<void> => walk.restart()
  const changeWindow = async (): Promise<void> => walk.changeWindow()
  const press = async (): Promise<void> => void chance.pick(walk.top().presses())?.()

  for (let step = 0; step < 40; step += 1) {
    if (chance.isIn(0.4)) await spoilCall(phone, chance, SPOILT)
    if (chance.isIn(0.2)) await refuseForGood(phone, chance, [{ path: '/api/v1/withdrawals' }])
    // Four steps in five are meant to be presses. The other four deeds share the rest.
    const deed = chance.isIn(0.8) ? press : chance.pick([leave, lendPhone, restart, changeWindow])
    await deed?.()
    await pass(chance.pick([0, 20, 500, 3000]) ?? 0)
    walk.top().look?.()
    // Faults last for one step at most, so one that wasn't met doesn't pile up with the next.
    await fetch('http://localhost/dev/faults', { method: 'DELETE' })
  }

  // With a good network and a restart everybody gets what they wanted.
  endLateRequests()
  await pass(100_000)
  walk.top().look?.()
  // Starts again from the application page, since the walk may have ended on any page.
  if (!isContent(creator)) walk.restart()
  // Two minutes after a refusal its id doesn't count any more.
  for (let tries = 0; tries < 30 && !isContent(creator); tries += 1) {
    await pass(3000)
    // The page is asked for its presses anew at each try, as they change with its state.
    void walk.top().presses()[0]?.()
    await pass(3000)
    walk.top().look?.()
  }
  // Counts what the server has taken, apart from its samples. This finds a wish that was paid
  // twice even if no page ever showed the second payment.
  const { items } = (await phone.call('/api/v1/withdrawals')) as { items: { clientRequestId: string }[] }
  const taken = items.filter(({ clientRequestId }) => !clientRequestId.includes('sample')).length
  walk.restart()
  walk.close()
  // Lets timers that are still waiting run out before the phone is closed and the next seed
  // starts.
  await pass(100_000)
  phone.close()
  return { seed, isForeign, wishes: creator.wishes, told: creator.told.size, taken }
}

it('pays out each wish once and tells so, whatever its creators do', async () => {
  const ends: Awaited<ReturnType<typeof withdrawAtRandom>>[] = []
  // One after the other, because the runs share the fake clock and the mocked platform.
  for (const seed of seedsOr([2, 3, 5, 9, 10, 12, 17, 22, 123])) ends.push(await withdrawAtRandom(seed))
  const isRight = ({ wishes, told, taken }: (typeof ends)[number]): boolean => told === wishes && taken === wishes
  // Compares the failed runs with an empty list, so that a failure prints their seeds and counts.
  expect(ends.filter((end) => end.isForeign || !isRight(end))).toEqual([])
})
