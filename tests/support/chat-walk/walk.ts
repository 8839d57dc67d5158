import type { TurnRequest } from '@/features/create/chat/api/creation-chat-api'
import { createKeyValueStorage } from '@/platform/storage'
import { createChance } from '../chance'
import { poseWindowLocks } from '../window-locks'
import { beginLife, createSharedStorage, lives, startQuickClock } from './quick-clock'
import type { Question } from './walk-questions'
import { openWalkPage, type WalkPage } from './walk-page'
import { createRoad, deliverBy, type Network } from './walk-road'
import { createWalkServer } from './walk-server'

/** That somebody wanted a text to be sent. */
interface Wish {
  text: string
  /** The chat in which it was written just then. */
  newIn?: string | null
  window: number
  /** What was asked there. */
  question?: Question
  /** It has left the phone. */
  hasLeft?: true
}

/** A window of a browser, or the only one of an app. */
export interface WalkWindow {
  readonly id: number
  /** Of a browser. An app has only one, which never ends for good. */
  readonly isBrowser: boolean
  /** What its phone has stored, for all its windows. */
  readonly stored: Map<string, string>
  /** What only this window keeps. */
  readonly kept: Map<string, string>
  readonly network: Network
  /** All wishes of its phone, in their order. */
  readonly wishes: Wish[]
  page: WalkPage
}

export type Walk = ReturnType<typeof beginWalk>

export interface WalkOptions {
  /** So many messages begin a story, so that the talk goes on in another chat. */
  storyShare?: number
  /** Sounds arrive, and the inbox tells of stories that were begun elsewhere. */
  hasNews?: boolean
  /** First visits find no chat, windows are closed for good, and single calls get lost. What couldn't be read is read again. */
  hasMishaps?: boolean
  /** Replies put questions about the story. */
  hasQuestions?: boolean
}

/** Somebody signs in on one phone or two, each with an app or with two windows of a browser. */
export function beginWalk(
  seed: number,
  { storyShare = shareOf(seed), hasNews = true, hasMishaps = true, hasQuestions = true }: WalkOptions = {},
) {
  const chance = createChance(seed)
  const clock = startQuickClock()
  const luck = { isOver: false }
  // They have a luck of their own, so that a walk goes the same way with them and without.
  const stories = createChance(-seed)
  const inboxLuck = createChance(-seed - 1)
  const mishaps = createChance(-seed - 2)
  const curiosity = createChance(-seed - 3)
  const answering = createChance(-seed - 4)
  const patience = createChance(-seed - 5)
  const isMishap = (share: number): boolean => hasMishaps && mishaps.isIn(share)
  const server = createWalkServer({
    isUnlucky: () => !luck.isOver && chance.isIn(0.05),
    isEnough: () => !luck.isOver && stories.isIn(storyShare),
    hasSounds: hasNews,
    hasChat: !isMishap(0.3),
    ...(hasQuestions && {
      isAsking: () => luck.isOver || curiosity.isIn(0.6),
      isAwaited: () => patience.isIn(0.7),
    }),
  })
  server.state.points = chance.pick([1, 3, 20]) ?? 0
  const windows: WalkWindow[] = []
  const faults: string[] = []
  const phones = chance.isIn(0.5) ? 2 : 1
  const windowsOfPhone = chance.isIn(0.3) ? 2 : 1

  /** A text that fails may wait, but must not arrive by itself behind what was written after it in the same window. */
  function checkOrder({ id, wishes }: Omit<WalkWindow, 'page'>, text: string, chatId: string): void {
    const own = wishes.filter(({ window }) => window === id)
    const wished = own.map((wish) => wish.text).lastIndexOf(text)
    const wish = own[wished]
    const later = wish ? own.slice(wished + 1) : []
    if (later.some(({ newIn, hasLeft }) => hasLeft && newIn === chatId)) faults.push(`overtaken: ${text}`)
    if (wish) wish.hasLeft = true
  }

  /** As long as the question is open to which a text was written, the text carries it. */
  function checkQuestion(
    { wishes }: Omit<WalkWindow, 'page'>,
    { text, chatId, creationDeliveryRef }: TurnRequest,
  ): void {
    const question = wishes.find((wish) => wish.text === text)?.question
    const isAsked = question?.isOpen && question.chatId === chatId
    if (isAsked && creationDeliveryRef?.deliveryId !== question.deliveryId) faults.push(`without its question: ${text}`)
  }

  function openPage(window: Omit<WalkWindow, 'page'>): WalkPage {
    const life = beginLife(window.stored)
    const carry = createRoad(chance, window.network)
    life.request = (...request) => carry(() => server.answerByPath(...request))
    const delivery = deliverBy(carry, server, chance, window.network)
    const { startStream } = delivery
    delivery.startStream = (request) => {
      checkOrder(window, request.text, request.chatId)
      checkQuestion(window, request)
      return startStream(request)
    }
    const windowStorage = createKeyValueStorage(() => createSharedStorage(() => window.kept))
    const askInbox = createRoad(inboxLuck, window.network)
    const page = lives.run(life, () =>
      openWalkPage({
        life,
        windowStorage,
        delivery,
        readStory: () => server.state.story,
        readTasks: async () => (hasNews ? askInbox(server.listTasks) : []),
        readsOn: hasMishaps,
        hasQuestions,
      }),
    )
    page.show()
    return page
  }

  function reopen(window: WalkWindow): void {
    window.page.close()
    window.page = openPage(window)
  }

  for (let phone = 0; phone < phones; phone += 1) {
    const stored = new Map<string, string>()
    const wishes: Wish[] = []
    const isBrowser = windowsOfPhone > 1 || isMishap(0.5)
    for (let count = 0; count < windowsOfPhone; count += 1) {
      const network: Network = { badShare: isMishap(0.4) ? 1 : 0 }
      const window = { id: windows.length, isBrowser, stored, wishes, kept: new Map<string, string>(), network }
      windows.push({ ...window, page: openPage(window) })
    }
  }
  poseWindowLocks((windowId) => windows.some(({ page }) => page.windowId === windowId))

  return {
    chance,
    clock,
    server,
    windows,
    hasNews,
    hasQuestions,
    /** The luck of those who answer what is asked in the end. */
    answering,
    faults,
    /** The texts that were sent, and the lengths of what was spoken. */
    said: new Set<string>(),
    spoken: new Set<number>(),
    /** What happened, to find the reason of a fault. */
    log: [] as string[],
    reopen,
    /** Now and then a window is closed for good, or a single call gets lost. Tells what has happened. */
    takeMishap(): string {
      const window = mishaps.pick(windows)
      if (!window || !isMishap(0.2)) return ''
      if (!window.isBrowser || mishaps.isIn(0.5)) {
        window.network.lostIn = mishaps.pick([0, 0, 1, 2, 4, 8])
        return `${windows.indexOf(window)} loses a call`
      }
      const isLast = windows.filter(({ stored }) => stored === window.stored).length === 1
      if (isLast || mishaps.isIn(0.7)) {
        window.kept.clear()
        reopen(window)
        return `${windows.indexOf(window)} is closed for a new one`
      }
      window.page.close()
      windows.splice(windows.indexOf(window), 1)
      return `${window.id} is closed`
    },
    /** From now on all goes well, but for single calls. */
    async calm(): Promise<void> {
      luck.isOver = true
      for (const { network } of windows) network.badShare = 0
      for (let second = 0; second < (hasMishaps ? 20 : 0); second += 1) {
        for (const { network } of windows) network.lostIn = mishaps.pick([undefined, 0, 1, 2, 3, 5])
        await clock.pass(1000)
      }
      for (const { network } of windows) network.lostIn = undefined
    },
  }
}

const shareOf = (seed: number): number => createChance(-seed).pick([0, 0.3, 0.7]) ?? 0
