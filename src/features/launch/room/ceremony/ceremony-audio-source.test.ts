/*
 * Feeds posed server answers to the address lookup and checks that it yields the address or null.
 * Each wrong row spoils one thing: the premiere, the kind of sound, the address or the shape of
 * the answer.
 */
import { expect, it, vi } from 'vitest'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { fetchCeremonyAudioUrl } from './ceremony-audio-source'

const opening = { premiereId: 'p1', outputKind: 'opening', audioUrl: 'https://media.example/a.mp3?sig=1' }
const music = { premiereId: 'p1', kind: 'music', audioUrl: opening.audioUrl }

// The curtain row gets a well-formed answer that belongs to the opening, so the schema alone
// wouldn't turn it down.
it.each([
  ['opening', opening, true],
  ['credits', music, true],
  ['opening', { ...opening, premiereId: 'p2' }, false],
  ['curtain', opening, false],
  ['credits', { ...music, kind: 'voice' }, false],
  ['opening', { ...opening, audioUrl: 'http://media.example/a.mp3' }, false],
  ['opening', { ...opening, audioUrl: 'https://user@media.example/a.mp3' }, false],
  ['opening', [], false],
] as const)('takes the sound for "%s" only from the right answer: %o', async (outputKind, data, isRight) => {
  const headers = { get: () => null }
  const request = vi.spyOn(getConsumerApiClient(), 'request')
  request.mockResolvedValue({ data, status: 200, requestId: '', headers })
  expect(await fetchCeremonyAudioUrl({ premiereId: 'p1', outputKind })).toBe(isRight ? opening.audioUrl : null)
})
