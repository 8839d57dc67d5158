/*
 * Pins what the decoders make of input that breaks their rules. A strict record throws the one
 * message of the first broken rule, while lenient fields fall back and leave the record around
 * them readable. Text rules run through `decodeOrNull`, so a refusal shows up as null beside the
 * values that the forgiving rules give.
 */
import * as v from 'valibot'
import { expect, it } from 'vitest'
import {
  decode,
  decodeOrNull,
  filled,
  filledText,
  filledTrimmed,
  lenientOrNull,
  listOrEmpty,
  nonEmpty,
  record,
  textIfGiven,
  textOrEmpty,
  trimmedOrEmpty,
} from './decode'

const cardSchema = record('card', ['title', 'note'], {
  title: filledText('title'),
  note: v.nullable(v.string('note must be a string')),
  tag: v.optional(v.string('tag must be a string')),
})

// Required keys are looked for before any field is checked: `{ title: 5 }` has a bad title too,
// yet the missing note is reported. With both fields broken, the title's message wins, as it
// stands first in the schema.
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

// U+3000 is whitespace to `\S` and `trim` alike, so `filled` refuses it, while `nonEmpty` counts
// one character. For 5, `textIfGiven` succeeds with its fallback, hence undefined and not null.
it.each([
  // What comes,  as filled, filledTrimmed, nonEmpty, textOrEmpty, trimmedOrEmpty, textIfGiven
  [' a\n', ' a\n', 'a', ' a\n', ' a\n', 'a', ' a\n'],
  ['\u3000', null, null, '\u3000', '\u3000', '', '\u3000'],
  ['', null, null, null, '', '', ''],
  [5, null, null, null, '', '', undefined],
  [null, null, null, null, '', '', undefined],
  [undefined, null, null, null, '', '', undefined],
])('reads %j by the rule that a field names', (sent, ...expected) => {
  const rules = [filled, filledTrimmed, nonEmpty, textOrEmpty, trimmedOrEmpty, textIfGiven]
  expect(rules.map((rule) => decodeOrNull(rule, sent))).toEqual(expected)
})

it('costs a record nothing when a lenient field is missing or of another type', () => {
  const schema = v.object({ cover: lenientOrNull(filled), tags: listOrEmpty(filled) })
  const empty = { cover: null, tags: [] }
  expect([{}, { cover: 5, tags: 'a' }, { cover: ' ', tags: [5, ' '] }].map((sent) => decode(schema, sent))).toEqual([
    empty,
    empty,
    empty,
  ])
  expect(decode(schema, { cover: 'a', tags: ['b', null, 'c'] })).toEqual({ cover: 'a', tags: ['b', 'c'] })
})
