import * as v from 'valibot'
import { expect, it } from 'vitest'
import { decode, filledText, record } from './decode'

const cardSchema = record('card', ['title', 'note'], {
  title: filledText('title'),
  note: v.nullable(v.string('note must be a string')),
  tag: v.optional(v.string('tag must be a string')),
})

it.each([
  [[], 'card must be an object'],
  [null, 'card must be an object'],
  [{ title: 5 }, 'missing field: note'],
  [{ note: 5 }, 'missing field: title'],
  [{ title: ' \n', note: 5 }, 'title must be a non-empty string'],
  [{ title: 5, note: null }, 'title must be a non-empty string'],
  [{ title: 'a', note: 5, tag: 5 }, 'note must be a string'],
])('%j is refused: %s', (value, message) => {
  expect(() => decode(cardSchema, value)).toThrow(new Error(message))
})

it('keeps texts as they were sent and drops what it does not know', () => {
  const card = decode(cardSchema, { title: ' a ', note: null, other: 1 })
  expect(card).toEqual({ title: ' a ', note: null })
  expect(card.title.length + (card.tag?.length ?? 0)).toBe(3)
})
