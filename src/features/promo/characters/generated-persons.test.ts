/*
 * Pins down how drawn persons are read from uses: which pictures count, how a generation ended,
 * which drawing is a person's latest, and when the library's entry takes the place of the drawn
 * one. Uses and persons come from shared builders, with the fields that matter to a case
 * overridden. Turns are made from operation keys, so the order of a list and the order of ordering
 * can be varied apart.
 */
import { expect, it } from 'vitest'
import { generatedPortraits, latestCompletedGenerations, personGenerationOutcome } from './generated-persons'
import { buildPersonLibraryItems } from './library-items'
import { joinSequences, turnsOf } from './operation-turns'
import { decodePersonUses, type PersonUse } from './person-records'
import { personCandidate, digest, generation, job, medium, period, person } from './test-persons'

/**
 * The library's entry for the drawn person, with a single period whose fields a case can replace.
 */
const drawn = (more: object = {}) => person('person-new', { periods: [period('青年', more)] })
const jobs = (...list: unknown[]) => ({ receipt: { jobs: list } })

it.each([
  ['no size', { byte_count: '0' }],
  ['a short digest', { sha256: digest('b').slice(1) }],
  ['no version', { media_version_ref: '' }],
])('takes no picture with %s', (_, image) => {
  const use = generation('new', jobs(job({ candidates: [personCandidate('bad', image)] })))
  expect(generatedPortraits(use)).toEqual([])
  // A bad candidate next to a good one in the same job is left out alone; the good one must
  // survive.
  const next = generation('new', jobs(job({ candidates: [personCandidate('bad', image), personCandidate('good')] })))
  expect(generatedPortraits(next).map((portrait) => portrait.candidate.candidate_key)).toEqual(['good'])
})

it.each([
  ['running', { state: 'pending' }, null],
  ['done', {}, 'completed'],
  [
    'stopped',
    {
      state: 'blocked',
      ...jobs(job({ state: 'blocked', run: { state: 'blocked', issue_code: 'image_provider_failed' } })),
    },
    'failed',
  ],
  ['uncertain', { state: 'pending', ...jobs(job({ state: 'unknown' })) }, 'unknown'],
  ['refused', { state: 'unbound' }, 'unknown'],
])('knows how a generation ended: %s', (_, more, outcome) => {
  expect(personGenerationOutcome(generation('new', more))).toBe(outcome)
})

/** Those who were drawn, as the server lists them. */
const inTurn = (...uses: PersonUse[]) => latestCompletedGenerations(uses, turnsOf(uses.map((use) => use.operation_key)))

it('takes the drawing for the newest that was ordered last, wherever it stands in a list', () => {
  const drawings = ['first', 'second', 'third'].map((key) => generation(key, { person_id: 'person-new' }))
  // 'running' has the last turn but is still pending, so 'third' has to win for the person they
  // share.
  const others = [generation('other'), generation('running', { person_id: 'person-new', state: 'pending' })]
  const turns = turnsOf(['first', 'other', 'second', 'third', 'running'])
  const uses = [...drawings, ...others]
  // Five uses, started at each place and read in both directions, give ten arrangements with one
  // expected result.
  for (const [place] of uses.entries()) {
    for (const list of [uses, [...uses].reverse()]) {
      const latest = latestCompletedGenerations([...list.slice(place), ...list.slice(0, place)], turns)
      // The order of the map counts as well: 'third' was ordered after 'other' and therefore comes
      // first.
      expect([...latest.values()].map((use) => use.operation_key)).toEqual(['third', 'other'])
    }
  }
})

it.each([
  ['what another phone has ordered', 'a b', 'a b c', 'a b c'],
  ['what was ordered while the list was on its way', 'a b mine', 'a b c', 'a b c mine'],
  ['a list that begins later', 'a b c', 'b c d', 'a b c d'],
  ['an older page', 'c d', 'a b', 'a b c d'],
  ['what was taken for the newest', 'a b c', 'c a b', 'c a b'],
])('puts into its turn %s', (_, known, told, joined) => {
  // What the server tells sets the order, and keys it doesn't name keep their side: 'mine' follows
  // 'b' and so lands after the new 'c', while 'a' stays ahead of a list that begins with 'b'.
  expect(joinSequences(known.split(' '), told.split(' '))).toEqual(joined.split(' '))
})

it('shows each person once: the latest drawn first, then the library', () => {
  // 'old' and 'new' belong to the same person, so three uses give two persons, and 'new' puts that
  // person ahead of 'other'.
  const uses = inTurn(generation('old', { person_id: 'person-new' }), generation('other'), generation('new'))
  // Different thumbnails for the library and the drawing show which of the two an entry took its
  // picture from.
  const items = (persons: Parameters<typeof buildPersonLibraryItems>[0]) =>
    buildPersonLibraryItems(persons, uses, { 'person-new': 'saved' }, { 'person-new': 'drawn' }, 'person-new', ['new'])
  const told = (persons: Parameters<typeof buildPersonLibraryItems>[0]) =>
    items(persons).map((item) => [item.person_id, item.source, item.thumbnail, item.selected])
  const other = ['person-other', 'generation', '', false]
  const one = ['one', 'library', '', false]
  // The library has the picture: its entry stands where the drawn one did.
  expect(told([person('one'), drawn()])).toEqual([['person-new', 'library', 'saved', true], other, one])
  // It has another one: what was drawn stays in sight.
  const stranger = drawn({ media: [{ ...medium('main'), sha256: digest('e') }] })
  // Only the digest differs from the case before, and that is enough to keep the drawn entry and
  // its thumbnail.
  expect(told([person('one'), stranger])).toEqual([['person-new', 'generation', 'drawn', true], other, one])
})

it('never takes a person for whole when one of their ages gave no picture', () => {
  // The second job has no candidates: one portrait is left, and although the library has it, the
  // entry remains a drawn one.
  const use = generation('new', jobs(job(), job({ period_id: 'period-3', candidates: [] })))
  expect(generatedPortraits(use)).toHaveLength(1)
  expect(buildPersonLibraryItems([drawn()], inTurn(use), {}, {}, '')[0]?.source).toBe('generation')
  // An unreadable job costs no other job its portrait, yet it still keeps the generation from
  // counting as whole.
  expect(generatedPortraits(generation('new', jobs(job(), 'broken')))).toHaveLength(1)
  const broken = inTurn(generation('new', jobs(job(), 'broken')))
  expect(buildPersonLibraryItems([drawn()], broken, {}, {}, '')[0]?.source).toBe('generation')
})

it('loses one unreadable entry, and keeps what it does not know', () => {
  // Three entries go in and one comes out. The unknown field on the readable one has to pass
  // through decoding untouched.
  const { items } = decodePersonUses({ items: [{ ...generation('new'), weather: 'rain' }, { kind: 'other' }, null] })
  expect(items).toHaveLength(1)
  expect(items[0]).toMatchObject({ operation_key: 'new', weather: 'rain' })
})
