/*
 * Checks that the words of a button wait for the reply to the teller's own last words, and are
 * dropped if the teller begins something else before that. openTalk leaves a reply under way,
 * words.say then answers at once, and teller.sent shows what has really gone out.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, type EffectScope } from 'vue'
import { openCreationPhone, type CreationPhone } from '../../../../../tests/support/creation-phone'
import { readReplyStreams } from '../../../../../tests/support/reply-streams'
import { createConversationRoom } from '../conversation/conversation-room'
import { createVisit } from '../visit/visit'
import { createButtonWords } from './button-words'
import { createTextTurns } from './text-turns'

const ASKED = '请重新评估现有素材，看看能否写成故事。'

let teller: CreationPhone
let page: EffectScope
let stopReading: () => void

beforeEach(async () => {
  teller = await openCreationPhone()
  page = effectScope()
  stopReading = readReplyStreams()
})
afterEach(() => {
  page.stop()
  stopReading()
  teller.close()
})

/** Somebody has just said something, and the reply takes a while. */
async function openTalk() {
  // Run inside the scope, so that page.stop() ends the effects these three set up while they are
  // created.
  const phone = page.run(() => {
    const visit = createVisit()
    const room = createConversationRoom(visit)
    const turns = createTextTurns(visit, room)
    visit.activity.show()
    return { room, turns, words: createButtonWords(visit, room, turns) }
  })!
  await phone.room.restore()
  await phone.room.switchChat()
  // Set before the words are sent, so that their reply is still coming when a test uses the
  // button.
  await teller.call('/dev/interviewer', { pace: 0.05 })
  expect(await phone.turns.send('外婆在灯笼巷修伞。')).toBe(true)
  return phone
}

const posted = (): unknown[] =>
  teller.sent.filter(({ path, body }) => path.endsWith('/messages') && 'text' in body).map(({ body }) => body.text)

it('says what a button stands for once the words before it have been answered', async () => {
  const { room, turns, words } = await openTalk()
  expect(await words.say(ASKED)).toEqual({ ok: true, data: 'begun' })
  // 'begun' came back while the button still waits: the teller's own words are the one text posted
  // so far.
  expect(posted()).toHaveLength(1)
  await vi.waitFor(() => expect(posted()).toHaveLength(2))
  await vi.waitFor(() => expect(turns.sendLocked.value).toBe(false))
  const told = room.rows.value.filter(({ content }) => content.trim() !== '').map(({ role }) => role)
  expect(told.slice(-4)).toEqual(['user', 'assistant', 'user', 'assistant'])
})

it('forgets the button when its teller turns to something else meanwhile', async () => {
  const { room, turns, words } = await openTalk()
  await words.say(ASKED)
  // A new intent changes the input token, so the waiting step no longer finds the token it kept
  // and doesn't run.
  room.conversation.beginInputIntent()
  await vi.waitFor(() => expect(turns.sendLocked.value).toBe(false))
  expect(posted()).toHaveLength(1)
})
