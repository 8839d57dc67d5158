import { afterEach, expect, it, onTestFinished, vi } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { signInAs } from '../../../../tests/support/account-app'
import { seedsOr } from '../../../../tests/support/chance'
import { createSharedStorage, lives } from '../../../../tests/support/chat-walk/quick-clock'
import { beginWalk, type WalkOptions } from '../../../../tests/support/chat-walk/walk'
import { checkEnd, stayWithPages, tapEverything } from '../../../../tests/support/chat-walk/walk-end'
import { takeRequestsByRoad } from '../../../../tests/support/chat-walk/walk-road'
import { takeStep } from '../../../../tests/support/chat-walk/walk-steps'
import { openCreationPhone } from '../../../../tests/support/creation-phone'
import { readReplyStreams } from '../../../../tests/support/reply-streams'
import { createTellingPage } from '../../../../tests/support/telling-page'
import type { AssetStage } from '../project/creation-project'

afterEach(() => {
  getConsumerSession().clearSession({ notify: false })
  Reflect.deleteProperty(navigator, 'locks')
})

function signInWalker(): void {
  vi.spyOn(console, 'info').mockReturnValue()
  signInAs('walker')
  vi.stubGlobal(
    'localStorage',
    createSharedStorage(() => lives.getStore()?.stored),
  )
  takeRequestsByRoad()
}

/** In these, a text that was looked for while somebody left the page had no button any more. */
const ONCE_STUCK = [104_749, 105_396, 111_216]
/** In this one, the end of a message on an older page was never told. */
const ONCE_UNTOLD = [112_373]
/** None of these talks goes on in another chat. */
const ONCE_WRONG = [...ONCE_STUCK, ...ONCE_UNTOLD]
/** In this one, a page that had read only a part of the second chat didn't show what the first one heard late. */
const ONCE_UNSEEN = [70_120]
/** In this one, a text was to be sent again that another window had sent. The page wasn't told how that ended. */
const ONCE_UNHEARD = [113_600]
/** In this one, words belonged nowhere that were written while a later chat of their talk couldn't be read. */
const ONCE_HOMELESS = [115_621]

const KEPT = [...ONCE_WRONG, ...ONCE_UNSEEN, ...ONCE_UNHEARD, ...ONCE_HOMELESS]

/** With any news, mishaps or questions, these would go another way. */
function optionsOf(seed: number): WalkOptions {
  if (!KEPT.includes(seed)) return {}
  const isKept = { hasMishaps: false, hasQuestions: false }
  if (ONCE_WRONG.includes(seed)) return { ...isKept, storyShare: 0, hasNews: false }
  return { ...isKept, hasNews: !ONCE_UNSEEN.includes(seed) }
}

async function walk(seed: number): Promise<string[]> {
  const someWalk = beginWalk(seed, optionsOf(seed))
  const { clock, chance, windows, server, faults, log } = someWalk
  await clock.pass(1000)
  // Whoever has found no network yet stays without it for a while.
  for (const { network } of windows) network.badShare ||= chance.pick([0, 0.2, 0.5]) ?? 0
  for (let step = 0; step < 24; step += 1) {
    await takeStep(someWalk)
    const mishap = someWalk.takeMishap()
    if (mishap) log.push(`  ${mishap}`)
  }

  await someWalk.calm()
  await stayWithPages(someWalk)
  server.state.points = 1000
  await tapEverything(someWalk)
  await checkEnd(someWalk)
  for (const { page } of windows) page.close()
  return faults.length > 0 ? [`seed ${seed}`, ...faults, ...log] : []
}

// After a change to the chat, let some thousand others walk: SEEDS=1000-5000
it(
  'leads every message to the interviewer once, whatever happens to it on its way',
  { timeout: 3_600_000 },
  async () => {
    signInWalker()
    const wrong: string[][] = []
    for (const seed of seedsOr([...Array.from({ length: 100 }, (_, index) => index + 1), ...KEPT])) {
      const faults = await walk(seed)
      if (faults.length > 0) wrong.push(faults)
    }
    expect(wrong.map((faults) => faults.join('\n'))).toEqual([])
  },
)

const TOLD = ['我想讲讲我外婆，她在灯笼巷修伞。', '每次下雨，她都撑着一把红伞来接我。', '那把伞总是往我这边歪。']
const STAGES = ['background', 'characters', 'method', 'outline'] as const

/** Somebody who has told enough for a story, and has said yes to its direction. */
async function openToldStory() {
  const teller = await openCreationPhone('buttons', 'chujian')
  const stopReading = readReplyStreams()
  const page = createTellingPage('chujian')
  onTestFinished(() => {
    page.close()
    stopReading()
    teller.close()
  })
  const { chatId } = await teller.call('/api/v1/creation/chats', { operation: 'new' })
  for (const text of TOLD) await teller.say(String(chatId), text)
  await page.arrive()
  const { story } = page
  await vi.waitFor(() => expect(story.view.loop?.display.action).toBe('confirm'))
  story.operations.loop.confirm()
  await vi.waitFor(() => expect(story.project.value?.assets.direction?.status).toBe('confirmed'))
  return { ...page, teller }
}

it.each(['typed', 'spoken'])('takes every yes to an asset about which one thing more was %s', async (manner) => {
  const { story, turns, room, teller } = await openToldStory()
  const assetOf = (stage: AssetStage) => story.project.value?.assets[stage]
  const isFree = (): void => expect([story.isBusy.value, story.guard.isBusy.value]).toEqual([false, false])

  for (const stage of STAGES) {
    story.operations.assets.action(stage === 'method' ? 'discuss_method' : `generate_${stage}`, stage, {})
    await vi.waitFor(() => expect(assetOf(stage)?.status).toBe('draft'))
    await vi.waitFor(isFree)
    const version = story.project.value?.version ?? 0
    const remark = `${stage}里还有一只橘猫。`
    if (manner === 'typed') await turns.send(remark)
    else {
      const chatId = room.conversation.currentChatId.value ?? ''
      await teller.say(chatId, remark)
      room.conversation.tellTurnEnd({ messageId: remark, medium: 'voice', chatId, outcome: 'answered' })
    }
    await vi.waitFor(() => expect(story.project.value?.version).toBeGreaterThan(version))
    story.operations.assets.action('confirm_asset', stage, {
      reviewedHash: assetOf(stage)?.draft?.hash,
      ...(stage === 'outline' && { confirmAllChapters: true }),
    })
    await vi.waitFor(() => expect([assetOf(stage)?.status, story.error.value]).toEqual(['confirmed', null]))
    await vi.waitFor(isFree)
  }
})
