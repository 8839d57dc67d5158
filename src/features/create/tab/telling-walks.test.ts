import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import { getConsumerSession } from '@/api/consumer-auth'
import { createKeyValueStorage } from '@/platform/storage'
import { signInAs } from '../../../../tests/support/account-app'
import { createChance } from '../../../../tests/support/chance'
import { lives, shareStorage, startQuickClock } from '../../../../tests/support/chat-walk/quick-clock'
import {
  createRoad,
  deliverBy,
  openWalkPage,
  type Network,
  type WalkPage,
} from '../../../../tests/support/chat-walk/walk-phone'
import { createWalkServer } from '../../../../tests/support/chat-walk/walk-server'
import { findPendingTurn, listPendingTurns } from '../chat/records/pending-turns'
import { readVoiceOutbox } from '../chat/voice/outbox/voice-outbox-records'

/** A browser window, or the one that a phone has. */
interface Window {
  /** The texts that somebody wanted to be sent, in the order of their wishes. Before a new one stands "+". */
  wishes: string[]
  kept: ReturnType<typeof keepInMemory>
  stored: Map<string, string>
  network: Network
  page: WalkPage
}

const keepInMemory = () => {
  const texts = new Map<string, string>()
  return (isOver: () => boolean) =>
    createKeyValueStorage(() => ({
      length: texts.size,
      key: (index) => [...texts.keys()][index] ?? null,
      getItem: (key) => texts.get(key.replace(/~\d+~/, '~~')) ?? null,
      setItem: (key, text) => void (isOver() || texts.set(key.replace(/~\d+~/, '~~'), text)),
      removeItem: (key) => void texts.delete(key.replace(/~\d+~/, '~~')),
      clear: () => texts.clear(),
    }))
}

beforeEach(() => {
  vi.spyOn(console, 'info').mockReturnValue()
  signInAs('walker')
  shareStorage()
  vi.stubGlobal('fetch', async (url: string, init: RequestInit = {}) => {
    const { method = 'GET', body } = init
    const carry = roads.get(lives.getStore()?.owner ?? '')
    if (!carry) throw new TypeError('Failed to fetch')
    const answer = (status: number, content: object) => ({
      status,
      headers: [],
      arrayBuffer: async () => new TextEncoder().encode(JSON.stringify(content)).buffer,
    })
    try {
      const path = new URL(url, 'http://localhost').pathname
      const sent = JSON.parse((body as string | undefined) ?? '{}') as object
      return answer(200, { data: await carry(() => world.answerVoice(method, path, sent)) })
    } catch (error) {
      if (!(error instanceof ApiClientError) || error.status === undefined) throw new TypeError('Failed to fetch')
      return answer(error.status, { error: { code: error.serverCode, fieldErrors: error.fieldErrors } })
    }
  })
})
afterEach(() => getConsumerSession().clearSession({ notify: false }))

const roads = new Map<string, ReturnType<typeof createRoad>>()
let world: ReturnType<typeof createWalkServer>
let livesBegun = 0

async function walk(seed: number): Promise<string[]> {
  const chance = createChance(seed)
  const clock = startQuickClock()
  const log: string[] = []
  const faults: string[] = []
  let isWild = true
  world = createWalkServer(() => isWild && chance.isIn(0.05))
  const phones = chance.isIn(0.5) ? [new Map<string, string>(), new Map<string, string>()] : [new Map<string, string>()]
  const isBrowser = chance.isIn(0.3)
  const windows: Window[] = []

  function open({ kept, stored, network, wishes }: Omit<Window, 'page'>): WalkPage {
    const life = { owner: `walker~${(livesBegun += 1)}~`, stored, isOver: false }
    const carry = createRoad(chance, network)
    roads.set(life.owner, carry)
    return lives.run(life, () => {
      const delivery = deliverBy(carry, world, chance, network)
      const { startStream } = delivery
      delivery.startStream = (request) => {
        const isOvertaken = wishes.slice(wishes.lastIndexOf(request.text) + 1).some((text) => text.startsWith('+'))
        if (isOvertaken) faults.push(`3 left by itself: ${request.text}`)
        return startStream(request)
      }
      const page = openWalkPage({ life, windowStorage: kept(() => life.isOver), server: world, delivery })
      page.show()
      return page
    })
  }
  for (const stored of phones) {
    for (let count = 0; count < (isBrowser ? 2 : 1); count += 1) {
      const window = { kept: keepInMemory(), stored, network: { badShare: 0 }, wishes: [] }
      windows.push({ ...window, page: open(window) })
    }
  }
  await clock.pass(1000)
  for (const { network } of windows) network.badShare = chance.pick([0, 0.2, 0.5]) ?? 0

  const said = new Set<string>()
  const spoken = new Set<number>()
  let lastTaken = 1000
  function tap({ page, wishes }: Window, offer: ReturnType<WalkPage['offers']>[number]): void {
    const [, text] = /^(?:resend|check) (.*)/.exec(offer.label) ?? []
    if (text && !page.turns.sendLocked.value) wishes.push(text)
    void page.inLife(offer.tap)
  }
  const steps: Record<string, (window: Window) => unknown> = {
    write({ page, wishes }) {
      const text = page.say(`第${said.size}句`)
      if (text) wishes.push('+', text)
      if (text) said.add(text)
      return text
    },
    async speak({ page }) {
      lastTaken += 1
      const durationMs = lastTaken
      const isSpoken = await page.speak(durationMs)
      if (isSpoken) spoken.add(durationMs)
      return isSpoken ? durationMs : ''
    },
    tap(window) {
      const offer = chance.pick(window.page.offers())
      if (offer) tap(window, offer)
      return offer?.label
    },
    hide: ({ page }) => page.hide(),
    show: ({ page }) => page.show(),
    kill(window) {
      window.page.close()
      window.page = open(window)
    },
    switch({ page }) {
      const chatId = chance.pick([...world.chats.keys()])
      if (chatId !== page.conversation.publicChatId.value) void page.inLife(() => page.switchTo(chatId))
      return chatId
    },
    begin: ({ page }) => void page.inLife(() => page.switchTo()),
    network({ network }) {
      network.badShare = chance.pick([0, 0.3, 0.6, 1]) ?? 0
      return network.badShare
    },
    buy({ page, wishes }) {
      world.state.points += 5
      const { requestId } = page.conversation.pointsRequirement.value ?? {}
      const waiting = page.inLife(() => findPendingTurn(page.life.owner, requestId ?? '?'))
      if (page.shortage.shortfall.value) {
        if (waiting) wishes.push(waiting.text)
        page.inLife(page.shortage.purchase)
      }
      page.hide()
      page.show()
    },
  }
  const odds =
    'write write write write speak speak tap tap tap hide show show kill switch begin network network buy'.split(' ')
  for (let step = 0; step < 24; step += 1) {
    const name = chance.pick(odds) ?? ''
    const window = chance.pick(windows)
    if (!window) continue
    let done = ''
    void Promise.resolve(steps[name]?.(window)).then((result) => (done = String(result ?? '')))
    const passed = chance.pick([0, 10, 40, 300, 3000, 15_000, 70_000, 200_000]) ?? 0
    await clock.pass(passed)
    log.push(`- ${windows.indexOf(window)} ${name} ${done} +${passed}`)
  }

  // At the end all is well, and whoever looks through their chats taps every button.
  isWild = false
  world.state.points = 1000
  for (const { network } of windows) network.badShare = 0
  await clock.pass(500_000)
  for (let round = 0; round < 6; round += 1) {
    for (const window of windows) {
      const { page } = window
      page.hide()
      page.show()
      await clock.pass(30_000)
      for (const chatId of world.chats.keys()) {
        if (chatId !== page.conversation.publicChatId.value) void page.inLife(() => page.switchTo(chatId))
        await clock.pass(3000)
        for (const label of page.offers().map((offer) => offer.label)) {
          const offer = page.offers().find((one) => one.label === label)
          if (!offer) continue
          if (round > 0) log.push(`end ${round} ${chatId} ${label}`)
          tap(window, offer)
          await clock.pass(20_000)
        }
      }
    }
  }
  // A new conversation that never got a chat may still hold words.
  for (const window of windows) {
    void window.page.inLife(() => window.page.switchTo())
    await clock.pass(5000)
    for (const offer of window.page.offers()) {
      tap(window, offer)
      await clock.pass(20_000)
    }
  }
  for (const { page } of windows) await lookThrough(page)

  check()
  for (const { page } of windows) page.close()
  return faults.length > 0 ? [...faults, ...log] : []

  /** Reads every chat from its end to its beginning. */
  async function lookThrough(page: WalkPage): Promise<void> {
    for (const [chatId, { items }] of world.chats) {
      void page.inLife(() => page.switchTo(chatId))
      await clock.pass(3000)
      for (let pages = 0; pages < 20 && page.conversation.hasOlder.value; pages += 1) {
        void page.inLife(() => page.conversation.loadOlder())
        await clock.pass(200)
      }
      const rows = page.rows.value
      const seqs = rows.flatMap(({ seq }) => seq ?? [])
      if (seqs.join() !== items.map(({ seq }) => seq).join())
        faults.push(`7 ${chatId} shows ${seqs.join()} of ${items.length}`)
      const shown = rows
        .filter(({ role }) => role === 'user')
        .map(({ content, voice }) => content || `${voice?.durationMs}`)
      if (new Set(shown).size < shown.length) faults.push(`5 ${chatId} shows twice: ${shown.join()}`)
      for (const { content, voice, status, seq } of rows) {
        const isStuck =
          status !== undefined || (voice && (voice.state !== 'ready' || voice.agentProcessing || voice.recoveryPending))
        if (isStuck)
          faults.push(
            `5 ${chatId} isn't done with ${content}${voice?.durationMs ?? ''} ${seq} ${JSON.stringify(status ?? voice)}`,
          )
      }
    }
  }

  function check(): void {
    const counts = new Map<string, number>()
    for (const { words, isUnbegun } of world.messages) if (!isUnbegun) counts.set(words, (counts.get(words) ?? 0) + 1)
    for (const [words, count] of counts) if (count > 1) faults.push(`1 accepted ${count} times: ${words}`)
    const records = windows.flatMap(({ page }) =>
      page.inLife(() => [
        ...listPendingTurns(page.life.owner).map(({ text }) => text),
        ...readVoiceOutbox(page.life.owner).map(({ durationMs }) => String(durationMs)),
      ]),
    )
    for (const text of said) {
      if (counts.has(text)) continue
      const drafts = windows.map(({ page }) => page.turns.composer.draft.value)
      if (!records.includes(text) && !drafts.includes(text)) faults.push(`2 lost: ${text}`)
      else faults.push(`4 not delivered: ${text}`)
    }
    for (const durationMs of spoken) {
      if (!counts.has(String(durationMs))) faults.push(`4 not delivered: ${durationMs}`)
    }
    for (const { page } of windows) {
      if (new Set(page.ends).size < page.ends.length) faults.push(`6 told twice: ${page.ends.join()}`)
      if (page.story() !== world.state.story) faults.push(`6 story ${page.story()} is not ${world.state.story}`)
    }
  }
}

const first = Number(process.env.WALK_FROM ?? 1)
const count = Number(process.env.WALKS ?? 200)

it(
  'leads every message to the interviewer once, whatever happens to it on its way',
  { timeout: 36_000_000 },
  async () => {
    let wrong = 0
    for (let seed = first; seed < first + count; seed += 1) {
      const faults = await walk(seed)
      if (faults.length === 0) continue
      wrong += 1
      if (wrong <= Number(process.env.WALK_SHOWN ?? 3)) console.log(`seed ${seed}\n${faults.join('\n')}`)
    }
    expect(wrong).toBe(0)
  },
)
