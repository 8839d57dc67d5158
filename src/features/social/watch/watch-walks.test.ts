/*
 * Plays whole evenings in a room with deeds and network losses drawn from a seed, so that a
 * failing run can be repeated. The page under test talks through a stubbed `fetch` that loses or
 * delays calls, while the friend and the second phone use the back end's own `ask`. After 80 steps
 * the network is mended and time passes. Then the page's snapshot has to equal the server's, and
 * no message may be missing or there twice.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { restoreLoginIdentity } from '@/features/account/session-guard'
import { signOut } from '../../../../tests/support/account-app'
import { openBackEnd } from '../../../../tests/support/back-end'
import { createChance, seedsOr, type Chance } from '../../../../tests/support/chance'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { refuseForGood } from '../../../../tests/support/spoilt-calls'
import { useWatchRoom } from './use-watch-room'
import type { WatchPartyInvite } from './watch-party-api'
import type { WatchPartySnapshot } from './watch-party-records'

const PARTIES = '/api/v1/watch-parties'
/** Write, get ready, put the phone away or take it up; a friend writes, and so does the same person on another phone; no is said. */
const DEEDS = Array.from('wwwwrhffon')

/**
 * Waits on the faked clock, so a request moves on only when a test lets time pass.
 */
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

beforeEach(() => vi.useFakeTimers({ now: Date.parse('2026-12-24T12:00:00Z') }))
afterEach(() => {
  closePageSetups()
  signOut()
  vi.useRealTimers()
})

function openNetwork(chance: Chance) {
  const backEnd = openBackEnd()
  // Read anew for each request: setting `lossRate` to 0 later mends the network for the page that
  // is already open.
  const network = { lossRate: chance.pick([0.05, 0.2, 0.4, 0.7]) ?? 0, refused: new Set<unknown>() }
  vi.stubGlobal('fetch', async (address: string, init: RequestInit) => {
    const { pathname, search } = new URL(address)
    const body = init.body ? (JSON.parse(init.body as string) as { text?: string }) : undefined
    // A lost request never reaches the back end, a lost answer is lost after the back end has
    // acted, and the page sees the same error for both. A late call still arrives, more than
    // twenty seconds on, when the page may have sent others.
    const luck = chance.isIn(network.lossRate) ? chance.pick(['request', 'answer', 'late']) : 'fine'
    await pause(chance.pick([20, 80, 300, 1500]) ?? 0)
    if (luck === 'late') await pause(20_000)
    if (luck === 'request') throw new TypeError('The connection broke')
    const headers = Object.fromEntries(new Headers(init.headers))
    const reply = await backEnd.send(init.method ?? 'GET', `${pathname}${search}`, body, headers)
    // Noted before the answer can get lost, so a refusal which the page never saw is known here
    // too.
    if (!reply.ok) network.refused.add(body?.text)
    if (luck === 'answer') throw new TypeError('The connection broke')
    return reply
  })
  return { ...backEnd, network }
}

async function spendEvening(seed: number) {
  const chance = createChance(seed)
  const { signInAs, ask, network } = openNetwork(chance)
  const [own, friend] = [await signInAs('linwan'), await signInAs('chenmo')]
  const askAs = <Reply>(one: typeof own, method: string, path: string, body?: object) =>
    ask(method, `${PARTIES}${path}`, body, { Authorization: `Bearer ${one.accessToken}` }) as Promise<Reply>
  const { partyId } = await askAs<WatchPartySnapshot>(own, 'POST', '', { releaseId: 'drama-umbrella' })
  const { capabilityId } = await askAs<WatchPartyInvite>(own, 'POST', `/${partyId}/invites`, {})
  await askAs(friend, 'POST', `/${partyId}/join`, { capability: capabilityId })
  // The session has to be there before the page is opened, as the room is followed in this
  // person's name.
  getConsumerSession().setSession({ accessToken: own.accessToken ?? '', refreshToken: own.refreshToken ?? '' })
  restoreLoginIdentity()

  const { result: room, show, hide } = openPageSetup(useWatchRoom, { partyId })
  const server = { fail: (fault: object) => ask('POST', '/dev/faults', fault) }
  const sent: string[] = []
  let count = 0
  let draft = ''
  let isShown = true

  function say(): void {
    // The same words are said again until the callback clears them: "own 1" stays the draft, and
    // the counter moves on only for a new text.
    const text = (draft ||= `own ${(count += 1)}`)
    void room.chat(text, () => {
      sent.push(text)
      // The draft may have been given up and replaced before this text got through, and a newer
      // one must stay.
      if (draft === text) draft = ''
    })
  }
  async function sayElsewhere(one: typeof own): Promise<void> {
    // Takes the next free number straight from the server: at 7 the command goes out with 8. Done
    // in the page's own account, this can use up a number that the page is about to use.
    const { lastSequence } = await askAs<WatchPartySnapshot>(own, 'GET', `/${partyId}`)
    const text = `other ${(count += 1)}`
    await askAs(one, 'POST', `/${partyId}/commands`, { clientSequence: lastSequence + 1, kind: 'chat', text })
  }

  for (let step = 0; step < 80; step += 1) {
    // Letters that are repeated in `DEEDS` weigh more: writing fills four of its ten places, the
    // friend two.
    const deed = chance.pick(DEEDS)
    // Now and then the old words are given up, so new ones are said while the old may still be
    // unsettled.
    if (deed === 'w' && chance.isIn(0.2)) draft = ''
    if (deed === 'w' && isShown) say()
    if (deed === 'r' && isShown) void room.declareReady()
    if (deed === 'h') {
      isShown = !isShown
      if (isShown) show()
      else hide()
    }
    if (deed === 'n') await refuseForGood(server, chance, [{ path: `${PARTIES}/*/commands` }])
    if (deed === 'f') await sayElsewhere(friend)
    if (deed === 'o') await sayElsewhere(own)
    // With 0 the next deed comes before the requests under way have been answered.
    await pass(chance.pick([0, 100, 700, 5000]) ?? 0)
  }

  // First the losses and faults end, then the page is shown and gets a minute. That is longer than
  // the twenty seconds a late call is held back, so stragglers arrive before the final comparison.
  network.lossRate = 0
  await ask('DELETE', '/dev/faults')
  if (!isShown) show()
  await pass(60_000)
  for (let tries = 0; tries < 3; tries += 1) {
    // What was refused for good is said in other words.
    draft = ''
    say()
    await pass(10_000)
  }
  const { items } = await askAs<{ items: { payload: { text?: string } }[] }>(
    own,
    'GET',
    `/${partyId}/events?limit=1000`,
  )
  // Events without a text, such as "ready", give an empty list here and drop out.
  const texts = items.flatMap(({ payload: { text } }) => text ?? [])
  return {
    server: await askAs<WatchPartySnapshot>(own, 'GET', `/${partyId}`),
    phone: room.snapshot.value,
    state: {
      // What was refused although it had arrived may be said again.
      twice: texts.filter((text, place) => texts.indexOf(text) !== place && !network.refused.has(text)),
      lost: sent.filter((text) => !texts.includes(text)),
      isOpen: room.canCommand.value,
      status: room.status.value,
    },
  }
}

// After a change to how a room is followed, let some hundred others pass: SEEDS=1000-1500
it.each(seedsOr([1, 2, 3, 29]))(
  'leaves a room open and as the others see it, whatever gets lost (%s)',
  async (seed) => {
    const { server, phone, state } = await spendEvening(seed)
    expect(state).toEqual({ twice: [], lost: [], isOpen: true, status: '' })
    expect(phone).toEqual(server)
  },
)
