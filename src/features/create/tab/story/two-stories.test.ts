/*
 * Walks a page through 25 random steps among chats that tell two stories, and checks after each
 * step that what the page offers belongs to the story of the open chat. A seed decides the steps
 * and the manner in which replies name stories. The page's fetch runs through three layers that
 * lose reads, note commands and rewrite replies, while the teller's own calls tell how things
 * stand. After the walk, the noted commands are compared with the server and the chats are visited
 * again.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createChance, seedsOr, type Chance } from '../../../../../tests/support/chance'
import { openCreationPhone, type CreationPhone } from '../../../../../tests/support/creation-phone'
import { readReplyStreams } from '../../../../../tests/support/reply-streams'
import { createTellingPage, type TellingPage } from '../../../../../tests/support/telling-page'
import { saveStoryInboxConversation } from '../../stories/inbox/story-inbox-pointer'

const ROOT = '/api/v1/creation'
const TOLD = ['我想讲讲我外婆，她在灯笼巷修伞。', '每次下雨，她都撑着一把红伞来接我。', '那把伞总是往我这边歪。']
const WORDS = ['那年冬天，我爸把船卖了。', '她总说，等雨停了再走。', '后来谁也没有再提。', '留下那把红伞。']

let teller: CreationPhone
let stopReading: () => void
let phone: TellingPage
let log: string[]
/** The next reads that get lost, and how many. */
let lost = /never/
let lostReads = 0
/** What has left for a direction, and from which chat. */
let commands: { loopId: string; chatId: string | null }[]

beforeEach(async () => {
  teller = await openCreationPhone('buttons', 'chujian')
  stopReading = readReplyStreams()
  log = []
  commands = []
})
afterEach(() => {
  phone.close()
  stopReading()
  teller.close()
})

/** Some servers name a story only once its direction is certain, and some never say which one a chat is about. */
type Manner = 'names' | 'names late' | 'names none' | 'is silent'
/**
 * 'names' stands twice, so two of the five places to draw from leave the replies as they are.
 */
const MANNERS: readonly Manner[] = ['names', 'names', 'names late', 'names none', 'is silent']

/**
 * Rewrites the text of a reply but keeps its status and headers, since the old response serves as
 * the init of the new one. 'names late' empties card and focus until a reply holds a confirmed
 * phase, 'names none' empties just the focus, and 'is silent' puts another field in its place.
 */
function speakAs(manner: Manner, carry: typeof fetch): typeof fetch {
  return async (address, init) => {
    const response = await carry(address, init)
    // Either /loops anywhere or deliveries at the very end will do. Other replies pass with their
    // body unread.
    if (manner === 'names' || !/\/loops|deliveries$/.test(String(address))) return response
    const reply = await response.text()
    const isLate = manner === 'names late' && !reply.includes('"phase":"confirmed"')
    const withoutCard = isLate ? reply.replace(/"cardRef":\[.*?\]/, '"cardRef":[]') : reply
    // null has to match too, or a silent server would still send the field for a chat without a
    // story.
    const focus = /"focusStoryId":(?:".*?"|null)/
    if (manner === 'is silent') return new Response(withoutCard.replace(focus, '"isSilent":true'), response)
    const isUnnamed = isLate || manner === 'names none'
    return new Response(isUnnamed ? withoutCard.replace(focus, '"focusStoryId":null') : withoutCard, response)
  }
}

function noteCommands(carry: typeof fetch): typeof fetch {
  return async (address, init) => {
    const [, loopId] = /\/loops\/([^/]+)\/commands$/.exec(String(address)) ?? []
    // Noted before the call leaves, with the chat open at that moment. After the await another one
    // may be open.
    if (loopId) commands.push({ loopId, chatId: phone.room.conversation.currentChatId.value })
    return carry(address, init)
  }
}

async function openPage(): Promise<void> {
  phone?.close()
  phone = createTellingPage('chujian')
  await phone.arrive()
}

/** Somebody is sent here by another page, which shows all their stories. */
async function comeFor(storyId: string, reason: Reason): Promise<void> {
  saveStoryInboxConversation({ storyId, reason, taskId: 'any', assetId: `novel-${storyId}` })
  await phone.comeBack()
}
type Reason = Parameters<typeof saveStoryInboxConversation>[0]['reason']
const REASONS: readonly Reason[] = ['generation-progress', 'generation-failed', 'first-info-saved']

const pause = (ms: number): Promise<void> => new Promise((resolve) => void setTimeout(resolve, ms))

/** Which story each chat is about, as the server has it. */
async function readStories(): Promise<Map<string, string | null>> {
  const { items } = (await teller.call(`${ROOT}/chats`)) as { items: { chatId: string; storyId: string | null }[] }
  return new Map(items.map(({ chatId, storyId }) => [chatId, storyId]))
}

async function storyOfLoop(loopId: string): Promise<string | undefined> {
  const { loop } = (await teller.call(`${ROOT}/loops/${loopId}`)) as { loop?: { cardRef: { storyId: string }[] } }
  return loop?.cardRef[0]?.storyId
}

/** Only the page loses calls: the test asks for how things are. */
function loseReads(carry: typeof fetch): typeof fetch {
  return async (address, init) => {
    // A fetch without a method is a GET, so whatever is posted gets through while reads are being
    // lost.
    const isRead = !init?.method || init.method === 'GET'
    if (isRead && lost.test(String(address)) && lostReads > 0) {
      lostReads -= 1
      throw new TypeError('The connection broke')
    }
    return carry(address, init)
  }
}

/** All offers of the page are about the story of the open chat. */
async function checkOffers(): Promise<void> {
  const { story, room } = phone
  // Chat and offered ids are read together before the first await, so they describe the same
  // moment.
  const chatId = room.conversation.currentChatId.value ?? ''
  const loopId = story.view.loop || story.loop.value?.pendingQuestion ? story.loop.value?.id : undefined
  const projectId = story.view.stageAdvance ? story.project.value?.storyId : undefined
  const offered = [loopId && (await storyOfLoop(loopId)), projectId].filter(Boolean)
  // If the page has moved to another chat while the server was asked, there is no verdict.
  if (room.conversation.currentChatId.value !== chatId) return
  const own = (await readStories()).get(chatId)
  expect(
    offered.filter((storyId) => storyId !== own),
    log.join('\n'),
  ).toEqual([])
}

/**
 * A loop's button comes before a stage advance. The operations aren't awaited, so the walk can go
 * on while a tap is still on its way.
 */
async function tapOffer(): Promise<string | undefined> {
  const { story } = phone
  const { loop, stageAdvance } = story.view
  if (loop?.display.action === 'confirm' && loop.direction) story.operations.loop.confirm()
  else if (loop?.display.action === 'generate-characters') story.operations.loop.generateBackground()
  else if (stageAdvance) story.operations.advanceStage()
  return loop?.display.action ?? stageAdvance?.action
}

/**
 * Repeated words are weights: of sixteen places, say, switch and tap have three each and come has
 * two.
 */
const STEPS = 'say say say other switch switch switch begin reload look tap tap tap lose come come'.split(' ')

/**
 * Chat and words are drawn even for steps that don't use them. The draws share one seeded source,
 * so adding or moving one sends a known seed another way.
 */
async function takeStep(chance: Chance): Promise<void> {
  const step = chance.pick(STEPS)
  const chats = [...(await readStories()).keys()]
  const chatId = chance.pick(chats) ?? ''
  const text = chance.pick(WORDS) ?? ''
  let done: unknown = ''
  if (step === 'say') done = await phone.turns.send(text, undefined)
  if (step === 'other') await teller.say((done = chatId), text)
  if (step === 'switch') await phone.switchChat((done = chatId))
  if (step === 'begin' && chats.length < 4) await phone.switchChat()
  if (step === 'reload') await openPage()
  if (step === 'look') await phone.room.conversation.refreshLatest()
  if (step === 'tap') done = await tapOffer()
  if (step === 'come') {
    const storyId = chance.pick([...(await readStories()).values()].filter((one) => one !== null))
    const reason = chance.pick(REASONS) ?? 'generation-progress'
    if (storyId) await comeFor(storyId, reason)
    done = `${storyId} ${reason}`
  }
  if (step === 'lose') {
    done = lost = chance.pick([/loops/, /creation-deliveries$/, /stories/]) ?? lost
    lostReads = 2
  }
  const { story, room } = phone
  const shown = story.loop.value?.phase ?? story.view.stageAdvance?.action ?? ''
  log.push(`- ${step} ${String(done)} in ${room.conversation.currentChatId.value} ${shown}`)
  // The next check thus meets replies at different points of their way: at once, after 30 ms or
  // after 150 ms.
  await pause(chance.pick([0, 30, 150]) ?? 0)
}

/** In one talk enough was told for a story, and in the other nearly enough. Some directions ask before they are proposed. */
async function beginTwoStories(chance: Chance): Promise<void> {
  for (const count of [3, 2]) {
    await teller.call('/dev/interviewer', { loopAsks: chance.isIn(0.6) })
    const { chatId } = await teller.call(`${ROOT}/chats`, { operation: 'new', conversationId: `talk-${count}` })
    for (const text of TOLD.slice(0, count)) await teller.say(String(chatId), text)
  }
}

// After a change to whose story is open here, let some hundred others walk: SEEDS=1-200
it.each(seedsOr([1, 2, 3, 4, 3145]))(
  'keeps two stories apart, whichever chat is open and whichever phone has told them (%i)',
  async (seed) => {
    const chance = createChance(seed)
    const manner = chance.pick(MANNERS) ?? 'names'
    log.push(`the server ${manner}`)
    // globalThis.fetch is read before the stub replaces it, so the innermost layer ends at the
    // fetch that was there. Losing is outermost: a lost read reaches neither the server nor the
    // other layers.
    vi.stubGlobal('fetch', loseReads(noteCommands(speakAs(manner, globalThis.fetch))))
    await beginTwoStories(chance)
    await openPage()
    for (let step = 0; step < 25; step += 1) {
      await takeStep(chance)
      await checkOffers()
    }
    // From here on the page has to settle, so no more reads may break.
    lostReads = 0

    const stories = await readStories()
    // A command that left without a chat looks up '', which gives undefined and so fits just a
    // loop without a story.
    for (const { loopId, chatId } of commands) {
      expect(stories.get(chatId ?? ''), log.join('\n')).toBe(await storyOfLoop(loopId))
    }
    // Going on in a chat leads to its own story.
    for (const [chatId, storyId] of stories) {
      if (!storyId) continue
      await teller.say(chatId, '嗯，就是这样。')
      await phone.switchChat(chatId)
      // A new page has to find the story again by itself, while the old one might still show what
      // it had before.
      await openPage()
      const found = (): unknown => phone.story.loop.value ?? phone.story.project.value
      await vi.waitFor(() => expect(found(), log.join('\n')).not.toBeNull(), { timeout: 5000 })
      await checkOffers()
    }
    // Who comes for a story that has assets, and waits for a yes, is led to where it was told.
    for (const [chatId, storyId] of stories) {
      if (!storyId || !(await teller.call(`${ROOT}/stories/${storyId}/creation`)).project) continue
      // A new chat is opened first, so that being in the right one afterwards can't be left over
      // from before.
      await phone.switchChat()
      await comeFor(storyId, 'generation-failed')
      const { currentChatId } = phone.room.conversation
      await vi.waitFor(() => expect(currentChatId.value, log.join('\n')).toBe(chatId), { timeout: 5000 })
      await checkOffers()
    }
    // Nothing has been told in a new chat, so neither an offer nor a focused story may remain from
    // the chats before.
    await phone.switchChat()
    expect([phone.story.view.loop, phone.story.view.stageAdvance, phone.story.focusedStoryId.value]).toEqual([
      null,
      null,
      null,
    ])
  },
  60_000,
)
