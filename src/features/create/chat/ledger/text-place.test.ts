/*
 * Checks where a text that the history doesn't tell yet turns up. Each text of a table is tried
 * against each place of another, and must show in the expected one and nowhere else. Two more
 * tests cover a window in which nothing is chosen, and a text that waits in another window.
 */
import { expect, it } from 'vitest'
import type { PendingTurn } from '../records/pending-turns'
import { isTextShown, type WindowPlace } from './text-place'

/**
 * The last id of a talk names its place, so a text for 'river-2' is expected under 'river'.
 */
const TALKS = [['river-2', 'river'], ['garden']]

/** What somebody can tap to look for a text. */
const PLACES: Readonly<Record<string, Omit<WindowPlace, 'windowId'>>> = {
  新聊天: { chosen: 'new', chats: [] },
  ...Object.fromEntries(TALKS.map((chats) => [chats.at(-1), { chosen: 'chat', chats }])),
}

/**
 * Without changes the text has neither chat nor target, and shares its window name with isSeen.
 */
const textOf = (changes: Partial<PendingTurn>): PendingTurn => ({
  chatId: null,
  clientRequestId: 'r',
  text: '外婆',
  afterSeq: 0,
  createdAt: 0,
  windowId: 'window',
  ...changes,
})

/**
 * The place is spread last, so its own choice and chats replace the empty ones.
 */
const isSeen = (changes: Partial<PendingTurn>, place: Partial<WindowPlace>): boolean =>
  isTextShown(textOf(changes), { windowId: 'window', chosen: null, chats: [], ...place })

// A text with a chatId is found though its window is 'closed': its chat decides before the windows
// are compared.
it.each<[string, Partial<PendingTurn>]>([
  ...TALKS.flatMap((chats) =>
    chats.flatMap((chatId): [string, Partial<PendingTurn>][] => [
      [chats.at(-1) ?? '', { chatId }],
      [chats.at(-1) ?? '', { chatId, windowId: 'closed' }],
      [chats.at(-1) ?? '', { inputTarget: { kind: 'chat', chatId } }],
    ]),
  ),
  ['新聊天', { inputTarget: { kind: 'new', conversationId: 'begun-first' } }],
  ['新聊天', { inputTarget: { kind: 'new', conversationId: 'begun-later' } }],
  ['新聊天', {}],
])('is one tap away, in %s: %j', (name, text) => {
  // Comparing the whole list of names also fails a text that shows twice or not at all.
  expect(Object.keys(PLACES).filter((place) => isSeen(text, PLACES[place] ?? {}))).toEqual([name])
})

it('shows what was written before there was any chat in the one that the window opens by itself', () => {
  expect(isSeen({}, { chats: ['garden'] })).toBe(true)
  expect(isSeen({ inputTarget: { kind: 'new', conversationId: 'begun' } }, { chats: ['garden'] })).toBe(false)
})

it('leaves to an open window what waits there, so that it can not get into two chats', () => {
  for (const place of Object.values(PLACES)) expect(isSeen({ windowId: 'other' }, place)).toBe(false)
})
