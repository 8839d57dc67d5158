// @vitest-environment node
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { decodeCeremonySubmission } from '@/features/launch/apply/ceremony-submission'
import { decodeMyPremieresPage } from '@/features/launch/apply/my-premieres'
import { decodePremiereLockSnapshot, decodePremiereSlotOffer } from '@/features/launch/apply/premiere-booking'
import { pointsRoutes } from '../../wallet/points-routes'
import { findSamplePerson } from '../../people'
import { createRouter } from '../../router'
import { openSession } from '../../sessions'
import { createWorld } from '../../world'
import { premiereTools } from '../evening-tools'
import { applicationRoutes, applicationTools } from './application-routes'

// Only Date is faked, so real timers keep running while requests are awaited. The clock stands
// still at 20:00 in Shanghai, which makes the first slot start ten minutes later, at 12:10 UTC.
beforeEach(() => vi.useFakeTimers({ toFake: ['Date'], now: Date.parse('2026-12-24T12:00:00Z') }))
afterEach(() => vi.useRealTimers())

const route = createRouter({ ...applicationRoutes, ...applicationTools, ...premiereTools, ...pointsRoutes })
const DRAMA = 'finished-well-water-asset'

/**
 * Each call makes a world of its own, so premieres, points and keys do not carry over between
 * tests.
 */
function openDesk() {
  const world = createWorld()
  const { accessToken } = openSession(world, findSamplePerson('heqingshan')?.userId ?? '')
  // A body turns the request into a POST with a key. The key stays "key-1" unless a test names
  // another, so applying twice in one test repeats the same request.
  async function ask(path: string, body?: object, key = 'key-1') {
    const headers = {
      authorization: `Bearer ${accessToken}`,
      ...(body && { 'content-type': 'application/json', 'idempotency-key': key }),
    }
    const init = { method: body ? 'POST' : 'GET', body: body && JSON.stringify(body), headers }
    const reply = await (await route(new Request(`http://localhost${path}`, init), world)).json()
    // Gives the data of a success, the code of a refusal, or the whole reply where there is no
    // envelope, as with eligibility. Refusals can therefore be compared as plain strings.
    return (reply.data ?? reply.error?.code ?? reply) as Record<string, unknown>
  }
  const words = { creatorWords: '你好', curtainThanks: '谢谢' }
  async function listSlots() {
    const { items } = await ask('/api/v1/premiere-slots')
    // Offers that the app cannot decode drop out of the list.
    return (items as unknown[]).flatMap((item) => decodePremiereSlotOffer(item) ?? [])
  }
  // Asks for a fresh quote each time, always for the standard words. The ceremony changes are
  // spread after the price, so a test can replace the words or the maximum once the quote is made.
  async function apply(changes: object = {}, ceremony: object = {}, key?: string) {
    const { policyVersion, reservedPoints } = await ask('/api/v1/premieres/ceremony-voice-quote', words)
    const price = { billingPolicyVersion: policyVersion, maximumPoints: reservedPoints }
    const speeches = { schemaVersion: 1, ...words, sampleAssetId: null, ...price, ...ceremony }
    const order = { dramaId: DRAMA, slotId: (await listSlots())[0]?.slotId, ceremony: speeches, ...changes }
    return ask('/api/v1/premieres', order, key)
  }
  const pointsLeft = async () => (await ask('/api/v1/points/balance')).availableMinor
  const listOwn = async (status: string) => decodeMyPremieresPage(await ask(`/api/v1/premieres?status=${status}`)).items
  const isEligible = async () => (await ask(`/api/v1/dramas/${DRAMA}/premiere-eligibility`)).eligible
  return { ask, apply, listSlots, listOwn, isEligible, pointsLeft }
}

it('makes one premiere for a key and takes its points once, also when a refusal came first', async () => {
  const { apply, listOwn, isEligible, pointsLeft } = openDesk()
  expect(await apply({}, { creatorWords: '不通过' })).toBe('ceremony_text_rejected')
  // The words are refused before payment, so the balance is untouched and the key is still free
  // for the next call.
  expect([await isEligible(), await pointsLeft()]).toEqual([true, 5000])
  const first = await apply()
  expect(first).toMatchObject({ state: 'booking', revision: 1, assistCount: 0, ruleSnapshot: { assistThreshold: 3 } })
  // The other slot does not exist, yet nothing is refused: the stored answer comes back before the
  // order is looked at.
  expect(await apply({ slotId: 'another' })).toEqual(first)
  // Four characters at 0.5 cost 2 points, taken once from 5000 although two requests succeeded.
  expect([await isEligible(), await pointsLeft()]).toEqual([false, 4998])
  expect(await apply({}, {}, 'key-2')).toBe('drama_premiere_active')
  expect((await listOwn('booking')).map(({ id }) => id)).toContain(first.premiereId)
})

// The columns are the name, the change at the desk, the changes to the order and to its ceremony,
// and the expected code. A rate of 9 makes the price 4 × 9 = 36, above the maximum of 3. A rate of
// 9000 makes it 36000, which the fresh quote allows but the balance of 5000 does not.
it.each([
  ['a slot that was never there', {}, { slotId: 'slot-1' }, {}, 'slot_not_found'],
  ['a price that has changed', { pointsPerCharacter: 9 }, {}, { maximumPoints: 3 }, 'model_quote_stale'],
  ['too few points', { pointsPerCharacter: 9000 }, {}, {}, 'insufficient_available'],
  ["somebody else's voice", {}, {}, { sampleAssetId: 'media-1' }, 'ceremony_sample_invalid'],
  ['a drama in review', {}, { dramaId: 'finished-last-lesson-asset' }, {}, 'drama_not_eligible'],
  ['a drama with a date', {}, { dramaId: 'finished-new-year-train-asset' }, {}, 'release_mode_locked'],
])('refuses %s, and begins nothing', async (_name, change, order, ceremony, code) => {
  const { ask, apply, isEligible } = openDesk()
  // An empty change is still a body, so it is sent as a POST and leaves the desk as it was.
  await ask('/dev/premiere-applications', change)
  expect(await apply(order, ceremony)).toBe(code)
  expect(await isEligible()).toBe(true)
})

it('keeps an evening for whoever came first, until their premiere is cancelled', async () => {
  const { ask, apply, listSlots, isEligible, listOwn } = openDesk()
  // The last free offer is one of the evenings with a capacity of 1, so a single application fills
  // it.
  const evening = (await listSlots()).filter(({ reservedCount }) => reservedCount === 0).at(-1)
  const isFree = async () => (await listSlots()).find(({ slotId }) => slotId === evening?.slotId)?.reservedCount === 0
  const { premiereId } = await apply({ slotId: evening?.slotId })
  expect(await isFree()).toBe(false)
  // Moves the deadline to now while nobody supports the premiere, which cancels it. Cancelled
  // evenings no longer count for a slot or against their drama.
  await ask('/dev/premieres', { premiereId, deadlineInSeconds: 0 })
  expect([await isFree(), await isEligible()]).toEqual([true, true])
  expect(await listOwn('cancelled')).toContainEqual(
    expect.objectContaining({ id: premiereId, cancelReason: 'assist_threshold_unmet' }),
  )
})

it('takes place with enough supporters, with the words of its author', async () => {
  const { ask, apply } = openDesk()
  const { premiereId } = await apply()
  const path = `/api/v1/premieres/${String(premiereId)}`
  const readSpeeches = async () => decodeCeremonySubmission(await ask(`${path}/ceremony-submission`))
  expect(await readSpeeches()).toMatchObject({ dramaId: DRAMA, creatorWords: '你好', status: 'generating' })
  // One second more than the voices take. Without a sample of the author they end up as the
  // standard voice.
  vi.setSystemTime(Date.now() + 21_000)
  expect(await readSpeeches()).toMatchObject({ status: 'standard' })
  // Three supporters are just enough for the threshold the desk starts with.
  await ask('/dev/premieres', { premiereId, supporters: 3 })
  expect(decodePremiereLockSnapshot(await ask(path))).toMatchObject({
    state: 'scheduled',
    assistCount: 3,
    locked: true,
  })
})
