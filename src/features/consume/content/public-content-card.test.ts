/*
 * Checks how strictly a content card is read. Fields that a card can do without fall back to a
 * default, while a missing or malformed required field makes decodePublicContentCard throw.
 * decodeContentCardState answers with a state instead, also for a card that cannot be read. Rows
 * that need a valid card spread their changes over the one sample.
 */
import { expect, it } from 'vitest'
import { sampleEntry } from '../../../../tests/support/home-feed'
import { decodeContentCardState, decodePublicContentCard } from './public-content-card'

const card = sampleEntry('rain').publicContentCard

it('reads a card as it was sent, with what it knows of it', () => {
  // Leaves out three optional keys, so the equality below shows their defaults: null for the media
  // id and the filing number, '' for the source. The unknown score must not come through.
  const { coverMediaId: _media, coverSource: _source, filingNumber: _filing, ...required } = card
  expect(decodePublicContentCard({ ...required, score: 9 })).toEqual(card)
  const ownerAvatarUrl = 'https://media.tavlo.test/lin.png'
  const more = { coverSource: 'ai', showAiLabel: true, filingNumber: '沪-1', ownerAvatarUrl }
  expect(decodePublicContentCard({ ...card, ...more })).toEqual({ ...card, ...more })
})

// The second column holds what differs from the sample afterwards. In the last row nothing does:
// an unknown source becomes '', and a label that is not exactly true is left out.
it.each([
  [{ ownerAvatarUrl: 'lin.png' }, { ownerAvatarUrl: null }],
  [
    { ownerUserId: 'anon:owner', ownerAvatarUrl: 'https://media.tavlo.test/lin.png' },
    { ownerUserId: 'anon:owner', ownerAvatarUrl: null },
  ],
  [{ coverSource: 'camera', showAiLabel: 'yes' }, {}],
])('replaces what it can do without: %o', (sent, kept) => {
  expect(decodePublicContentCard({ ...card, ...sent })).toEqual({ ...card, ...kept })
})

// The second row has a bad title too, but missing keys are looked for first, and releaseId leads
// their list. In the third row title and tags are both wrong, and title is read first.
it.each([
  [[], 'publicContentCard must be an object'],
  [{ title: '' }, 'missing field: releaseId'],
  [{ ...card, title: ' ', tags: null }, 'title must be a valid string'],
  [{ ...card, subtitle: null }, 'subtitle must be a valid string'],
  [{ ...card, coverUrl: 1 }, 'coverUrl must be a string or null'],
  [{ ...card, coverMediaId: ' ' }, 'coverMediaId must be a string or null'],
  [{ ...card, tags: ['a', 1] }, 'tags must be a string array'],
])('refuses %o', (value, message) => {
  expect(() => decodePublicContentCard(value)).toThrow(message)
})

// A state of "ready" is believed only with an available novel. The second row fails because the
// sample is a card of another kind, although it is valid in itself.
it.each([
  [{ state: 'ready', card: { ...card, contentKind: 'novel' }, chapterCount: 12 }, 'ready'],
  [{ state: 'ready', card }, 'error'],
  [{ state: 'ready', card: { ...card, contentKind: 'novel', availability: 'deleted' } }, 'error'],
  [{ state: 'ready' }, 'error'],
  [{ state: 'unavailable', reason: 'unpublished' }, 'unpublished'],
  [{ state: 'unavailable', reason: 'deleted' }, 'unavailable'],
  [{ state: 'unbound' }, 'unbound'],
  [null, 'error'],
])('reads a story that may be missing: %o', (value, state) => {
  expect(decodeContentCardState(value).state).toBe(state)
})
