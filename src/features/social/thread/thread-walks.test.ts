/*
 * Lets two people do random things with three phones against one back end and a network that loses
 * calls, and compares what the phones show with a simple record of what was typed and sent. Each
 * seed gives one walk: sign in, act and look many times, then let everything settle and compare
 * phones, server and badges. Faults are gathered as sentences, and a walk passes when there are
 * none. The phones are opened once and shared by all walks, so they are closed after each. Time is
 * faked and moves on only when a walk lets it pass.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { copies } from '@/api/own-changes'
import { findSamplePerson } from '../../../../service/people'
import { openBackEnd } from '../../../../tests/support/back-end'
import { createChance, seedsOr } from '../../../../tests/support/chance'
import { openRoughNetwork } from '../../../../tests/support/rough-network'
import { refuseForGood } from '../../../../tests/support/spoilt-calls'
import { openTalkingPhone, type TalkingPhone } from '../../../../tests/support/talking-phone'
import { decodeConversationPage } from '../inbox/inbox-pages'

const NAMES = ['linwan', 'chenmo'] as const
const IDS = NAMES.map((name) => findSamplePerson(name)?.userId ?? '')
/** The last phone belongs to both. */
const OWNERS = [0, 1, 0]
/**
 * Type, change it, send, say the same again, take back, turn the phone away, scroll, leave, kill the app, be signed out, lend it,
 * lend it without having signed out, block, hear no.
 */
const DEEDS = Array.from('tttttttcssssssssdrrhhuulkeLLWWbn')
const WRITES = [{ path: '/api/v1/messages' }, { path: '/api/v1/messages/read' }]
const REFUSED = '不通过'

const phones: TalkingPhone[] = []
beforeAll(async () => {
  for (const _owner of OWNERS) phones.push(await openTalkingPhone())
})
afterAll(() => void vi.resetModules())
beforeEach(() => vi.useFakeTimers({ now: Date.parse('2026-12-24T12:00:00Z') }))
afterEach(() => {
  for (const phone of phones) phone.close()
  vi.useRealTimers()
})

/**
 * The async form lets promises settle between timers. With 0 it runs what is due now, and the
 * clock stands still.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

/** Somebody has tapped "send". */
interface Said {
  userId: string
  text: string
  /** Its writer doesn't come back to the phone where it waits. Or the words were taken back. */
  isForgiven?: boolean
}

/** One phone, and what its owner has done. */
interface Hand {
  phone: TalkingPhone
  owner: number
  /**
   * What the field has to hold. It is kept apart from the phone's own draft, so that the two can
   * be compared.
   */
  typed: string
  /** Since somebody signed in. */
  said: Said[]
}

interface Message {
  sequence: number
  senderId: string
  text: string
}

/**
 * Returns the faults of one walk, each once: a fault that lasts would be found again at every
 * look.
 */
async function live(seed: number): Promise<string[]> {
  // The deeds, the pauses and the network all draw from this one source, so the seed settles them
  // together.
  const chance = createChance(seed)
  const backEnd = openBackEnd()
  const network = openRoughNetwork(backEnd, chance)
  const faults: string[] = []
  const past: Said[][] = []
  /** By owner: what waits on the phone of both for the one who isn't there. */
  const waiting = new Map<number, Pick<Hand, 'typed' | 'said'>>()
  const hands = phones.map((phone, place): Hand => ({ phone, owner: OWNERS[place] ?? 0, typed: '', said: [] }))
  /** An attempt that was late may still arrive, at any place. */
  const refused = new Set<string>()
  /** How far the talk has stood before each one's eyes. */
  const seen = [0, 0]
  // Once writes were refused for good, the server may never have heard of a mark, so the last
  // check of unread messages no longer holds.
  let isMarkRefused = false

  const openSession = async (owner: number) =>
    (await backEnd.signInAs(NAMES[owner] ?? '')) as { accessToken: string; refreshToken: string }

  // Forgiven words may be missing in the end, but they still may not stand there twice or under
  // another name.
  const forgive = (said: Said[]): void => {
    for (const one of said) one.isForgiven = true
    past.push(said)
  }
  /** Somebody finds again what waits for them here. */
  async function signIn(hand: Hand, owner: number): Promise<void> {
    // Only the shared phone keeps words for somebody who is away. Anybody else starts with an
    // empty field and nothing said.
    const own = hand === hands[2] && waiting.get(owner)
    if (own) waiting.delete(owner)
    // The hand is changed in place, because the list of hands and the names for its first two
    // point to the same objects.
    Object.assign(hand, { owner, ...(own || { typed: '', said: [] }) })
    hand.phone.signIn(IDS[owner] ?? '', await openSession(owner))
  }
  // The same person comes back, so what was typed and said stays on record, and the phone has to
  // have kept it.
  async function expire({ phone, owner }: Hand): Promise<void> {
    phone.expire()
    await pass(chance.pick([0, 3000]) ?? 0)
    phone.signIn(phone.userId, await openSession(owner))
  }
  // Goes straight to the back end and past the rough network, so that no check is lost on its way.
  const ask = ({ phone }: Hand, method: string, path: string, body?: object) =>
    backEnd.ask(method, path, body, { Authorization: `Bearer ${phone.accessToken}` })

  const server = { fail: (fault: object) => backEnd.ask('POST', '/dev/faults', fault) }

  for (const hand of hands) await signIn(hand, hand.owner)
  // These two never change owners, so they can ask the server on behalf of person 0 and person 1
  // throughout the walk.
  const [first, second] = hands as [Hand, Hand]
  const { conversationId } = (await ask(first, 'POST', '/api/v1/conversations', { participantIds: [IDS[1]] })) as {
    conversationId: string
  }
  /** What the server counts as unread, and how much of it is in this talk. */
  async function readUnread(hand: Hand): Promise<{ all: number; here: number; lastSequence: number }> {
    const page = decodeConversationPage(await ask(hand, 'GET', '/api/v1/conversations'))
    const rows = page.ok ? [...page.data.items, ...page.data.strangerItems] : []
    const notices = (await ask(hand, 'GET', '/api/v1/notifications?limit=100')) as { items: { readAt: unknown }[] }
    const { unreadCount: here = 0, lastSequence = 0 } = rows.find((one) => one.conversationId === conversationId) ?? {}
    const all = rows.reduce((sum, { unreadCount }) => sum + unreadCount, 0)
    return { all: all + notices.items.filter(({ readAt }) => readAt === null).length, here, lastSequence }
  }
  /** Of this talk. Whoever was blocked learns no number. */
  let longest = 0
  // Counted before anybody writes. During the walk this is added to what is unread in the talk
  // itself.
  const others = [(await readUnread(first)).all, (await readUnread(second)).all]
  const readMessages = async (): Promise<Message[]> => {
    const all: Message[] = []
    // The number of messages read so far serves as the cursor, which needs sequences that run from
    // 1 without gaps. With 250 messages it asks after 0, 100, 200 and 250, and the empty last page
    // ends the loop. The first page is a dummy that lets it start.
    for (let after = 0, page = [{}]; page.length > 0; after = all.length) {
      const path = `/api/v1/conversations/${conversationId}/messages?limit=100&afterCursor=${after}`
      const { items } = (await ask(first, 'GET', path)) as { items: Message[] }
      all.push(...items)
      page = items
    }
    return all
  }
  // What was seen belongs to the person and not to the phone, so the shared phone adds to the same
  // number as their own.
  const enter = ({ phone, owner }: Hand): void =>
    phone.enter(conversationId, (sequence) => void (seen[owner] = Math.max(seen[owner] ?? 0, sequence)))

  async function look(): Promise<void> {
    for (const hand of hands) lookAt(hand)
    for (const [owner, hand] of [first, second].entries()) {
      const page = decodeConversationPage(await ask(hand, 'GET', '/api/v1/conversations'))
      const row =
        page.ok && [...page.data.items, ...page.data.strangerItems].find((one) => one.conversationId === conversationId)
      const read = row ? row.readThroughSequence : 0
      // The server may know less than was seen, as a mark can be late or lost, but never more.
      if (hand.owner === owner && read > (seen[owner] ?? 0)) faults.push(`${read} read, ${seen[owner]} seen`)
      longest = Math.max(longest, row ? row.lastSequence : 0)
      const unread = (others[owner] ?? 0) + hand.phone.countUnread(conversationId, longest)
      // On the way the badge may lag behind, so only too high a number is a fault here. At the end
      // it has to match.
      if (hand.phone.badge() > unread) faults.push(`${hand.phone.badge()} on the badge, ${unread} unread`)
    }
  }

  // Compares one phone with its record without waiting, so it can also be called right after a
  // tap, before any answer is there.
  function lookAt({ phone, typed, said }: Hand): void {
    const thread = phone.thread()
    if (!thread) return
    if (thread.draft.value !== typed) faults.push(`"${thread.draft.value}" in the field, "${typed}" typed`)
    for (const { phase, text } of thread.outgoing.value) if (phase === 'refused') refused.add(text)
    const shown = phone.read()
    for (const text of new Set(said.filter((one) => !one.isForgiven).map((one) => one.text))) {
      const taps = said.filter((one) => one.text === text)
      // A text may stand there as often as it was tapped, and has to stand there as often as it
      // wasn't forgiven. Tapped twice and taken back once, it may be seen once or twice.
      const [times, least] = [countIn(shown, text), taps.filter(({ isForgiven }) => !isForgiven).length]
      // What was refused and taken back may have arrived before, when an answer was lost.
      const isWhole = thread.isLoaded.value && !thread.isOpening.value && !thread.canLoadMore.value
      // Too many copies are a fault at any time. Too few count only when the whole thread is
      // there, since the missing one may stand further up.
      if (times > taps.length || (times < least && isWhole)) {
        faults.push(`"${text}" stands ${times} times`)
      }
    }
  }

  async function tapSend(hand: Hand, text = hand.typed.trim()): Promise<void> {
    const thread = hand.phone.thread()
    if (!thread || !text) return
    // Asked before the new words are added: only when nothing else is on its way do they have to
    // leave at once.
    const isFree = thread.outgoing.value.every(({ phase }) => phase === 'sent' || phase === 'refused')
    // On record before the phone hears of it, or the look below would find words that nobody has
    // said.
    hand.said.push({ text, userId: hand.phone.userId })
    hand.typed = ''
    thread.sendText(text)
    lookAt(hand)
    await pass(0)
    // The clock hasn't moved since the tap, so a call that left at once bears exactly this time.
    if (isFree && network.lastSendMs() !== Date.now()) faults.push(`"${text}" waits`)
  }

  function takeBack(hand: Hand): void {
    const thread = hand.phone.thread()
    const refused = thread?.outgoing.value.find(({ phase }) => phase === 'refused')
    if (!thread || !refused) return
    const said = hand.said.find(({ text, isForgiven }) => text === refused.text && !isForgiven)
    if (said) said.isForgiven = true
    thread.takeBack(refused.clientMessageId)
    // Words taken back go in front of what is in the field: "linwan3" taken back while "linwan4"
    // is typed gives "linwan3 linwan4".
    hand.typed = hand.typed ? `${refused.text} ${hand.typed}` : refused.text
  }

  // Goes into whatever is typed or changed, so that texts differ and can be told apart by their
  // words alone.
  let count = 0
  async function doAnything(hand: Hand): Promise<void> {
    const { phone, owner } = hand
    const thread = phone.thread()
    // Letters that stand more often in the list come up more often.
    const luck = chance.pick(DEEDS)
    // Whoever isn't in the thread can only enter it, whatever was drawn.
    if (!thread) return enter(hand)
    if (luck === 't') hand.typed += `${NAMES[owner]}${(count += 1)}${chance.isIn(0.03) ? REFUSED : ''}`
    // Takes off the last character and adds a new number: "linwan7" becomes "linwan-8".
    if (luck === 'c') hand.typed = `${hand.typed.slice(0, -1)}-${(count += 1)}`
    if (luck === 't' || luck === 'c') thread.draft.value = hand.typed
    if (luck === 's') await tapSend(hand)
    if (luck === 'd' && !hand.typed) await tapSend(hand, hand.said.at(-1)?.text)
    if (luck === 'r') takeBack(hand)
    if (luck === 'h') phone.show(!phone.isShown())
    if (luck === 'u') phone.scroll(chance.isIn(0.5))
    if (luck === 'l') phone.leave()
    if (luck === 'k') {
      // An app that is closed within a second after its words were sent may open without them, until it asks again.
      await pass(copies.lagMs)
      await phone.restart(await openSession(owner))
    }
    if (luck === 'e') await expire(hand)
    // Somebody signs out, or their session ends, before the other one takes their phone.
    if ((luck === 'L' || luck === 'W') && hand === hands[2]) {
      // Has to come before the other one signs in, which overwrites both fields of the hand.
      waiting.set(owner, { typed: hand.typed, said: hand.said })
      if (luck === 'W') phone.expire()
      await signIn(hand, 1 - owner)
    }
    if (luck === 'n') {
      await refuseForGood(server, chance, WRITES)
      isMarkRefused = true
    }
    if (luck === 'b' && chance.isIn(0.5)) {
      const isOver = chance.isIn(0.6)
      await ask(hand, isOver ? 'DELETE' : 'PUT', `/api/v1/privacy/blacklist/${IDS[1 - owner]}`)
    }
  }

  for (let step = 0; step < 150; step += 1) {
    const hand = chance.pick(hands)
    if (hand) await doAnything(hand)
    // Looked at twice: right after the deed, and again when timers and answers have had their
    // time. After a pause of 0 the next deed may come while calls are still under way.
    await look()
    await pass(chance.pick([0, 100, 700, 3000]) ?? 0)
    await look()
  }

  // From here on nobody taps anything, or signs in.
  for (const { said } of waiting.values()) forgive(said)
  network.lossRate = 0
  for (const [owner, hand] of [first, second].entries()) {
    // Either of them may have blocked the other, so both blocks are lifted.
    await ask(hand, 'DELETE', `/api/v1/privacy/blacklist/${IDS[1 - owner]}`)
  }
  // A thread that isn't shown neither reads nor marks, so each phone has to be in it, on the
  // screen and scrolled to the end.
  for (const hand of hands) {
    if (!hand.phone.thread()) enter(hand)
    hand.phone.show(true)
    hand.phone.scroll(true)
  }
  // 30 times 3 seconds are 90. After four failures a poll would wait 5 * 2^4 = 80 seconds but is
  // held to 60, so even the slowest phone asks once more.
  for (let step = 0; step < 30; step += 1) {
    await pass(3000)
    await look()
  }

  const messages = await readMessages()
  for (const said of [...past, ...hands.map((hand) => hand.said)]) checkSaid(said, messages, refused, faults)
  for (const { phone } of hands) {
    const thread = phone.thread()
    const open = thread?.outgoing.value.filter(({ phase }) => phase !== 'refused') ?? []
    const shown = thread?.messages.value.map(({ text }) => text).join() ?? ''
    const all = messages.map(({ text }) => text).join()
    // A phone may show just the end of a long talk. Every text ends with an empty one, so a phone
    // that shows nothing needs the comparison of its own.
    if (open.length > 0 || !shown !== !all || !all.endsWith(shown))
      faults.push(`a phone shows "${shown}", not "${all}"`)
    if (thread?.status.value) faults.push(thread.status.value)
    for (const { text, phase } of thread?.outgoing.value ?? []) {
      // Said twice, refused once and found once is right. Found as often as it was said, the
      // refused one has arrived as well.
      if (
        phase === 'refused' &&
        said(hands, text) <=
          countIn(
            messages.map((one) => one.text),
            text,
          )
      ) {
        faults.push(`"${text}" was refused and stands there`)
      }
    }
  }
  for (const hand of hands) {
    // The clock has to run while the badge is fetched, since the answer may hang on timers that
    // only move here.
    await Promise.all([hand.phone.refreshBadge(), pass(20_000)])
    const { all, here } = await readUnread(hand)
    // Every phone stands in the thread, so its badge leaves out what the server still counts as
    // unread there.
    if (hand.phone.badge() !== all - here) faults.push(`${hand.phone.badge()} on the badge in the end, not ${all}`)
    if (here > 0 && !isMarkRefused) faults.push(`The server was never told that ${here} messages were read`)
  }
  return [...new Set(faults)]
}

const countIn = (texts: readonly string[], text: string): number => texts.filter((one) => one === text).length
const said = (hands: readonly Hand[], text: string): number =>
  hands.flatMap((hand) => hand.said).filter((one) => one.text === text).length

/** Each word stands there once for each tap, in order, and under the name of its speaker. */
function checkSaid(all: readonly Said[], messages: readonly Message[], refused: Set<string>, faults: string[]): void {
  let last = 0
  for (const text of new Set(all.map((one) => one.text))) {
    const taps = all.filter((one) => one.text === text)
    const found = messages.filter((one) => one.text === text)
    const least = refused.has(text) ? 0 : taps.filter(({ isForgiven }) => !isForgiven).length
    if (found.length < least) faults.push(`"${text}" is missing in the end`)
    if (found.length > taps.length) faults.push(`"${text}" stands ${found.length} times in the end`)
    if (found.some(({ senderId }) => senderId !== taps[0]?.userId)) faults.push(`"${text}" stands under another name`)
    // Only the first copy counts for the order. If there is none, the last place stands in for it
    // and nothing changes.
    const [{ sequence } = { sequence: last }] = found
    // Words that were refused or said more than once may have arrived at another place, so they
    // say nothing about the order.
    if (refused.has(text) || taps.length > 1) continue
    if (sequence < last) faults.push(`"${text}" stands too early`)
    last = sequence
  }
}

// After a change to how a thread is written and read, let some thousand others walk: SEEDS=1000-5000
it.each(seedsOr([1, 2, 3, 4, 5, 6, 7, 8]))(
  'has each word once, in order and under its own name, whatever two people do with three phones (%s)',
  async (seed) => {
    expect(await live(seed), `seed ${seed}`).toEqual([])
  },
)
