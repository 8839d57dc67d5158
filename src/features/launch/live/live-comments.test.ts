/*
 * Feeds made-up comment events to the list of live comments and looks at what it shows, then sends
 * texts through a recording submit function. No server is needed, as both the events and the
 * sending are handed in.
 */
import { expect, it } from 'vitest'
import type { PremiereRealtimeEvent } from './event-decode'
import type { LiveCommand } from './live-commands'
import { createLiveComments } from './live-comments'

const comment = (sequence: number, payload: object = {}): PremiereRealtimeEvent => ({
  eventId: `e${sequence}`,
  premiereId: 'p1',
  sequence,
  kind: 'premiere.comment',
  projectionVersion: 'v1',
  payload: { content: `第 ${sequence} 句`, actorLabel: '小满', actorAvatarUrl: 'https://a.test/x.svg', ...payload },
})

it.each([
  ['a blank text', { content: '  ' }, []],
  ['a text that is none', { content: 7 }, []],
  ['no name', { actorLabel: ' ' }, [{ label: '观众' }]],
  ['a name that would end in half an emoji', { actorLabel: `${'字'.repeat(23)}🎬` }, [{ label: '字'.repeat(23) }]],
  ['a portrait from nowhere', { actorAvatarUrl: 'javascript:alert(1)' }, [{ avatarUrl: null }]],
])('shows a comment with %s as it should', (_name, payload, shown) => {
  const comments = createLiveComments()
  comments.accept(comment(1, payload))
  expect(comments.entries.value).toMatchObject(shown)
})

it('keeps the newest comments in their places while all are heard again', () => {
  const comments = createLiveComments()
  const sequences = Array.from({ length: 60 }, (_, index) => index + 1)
  const newest = sequences.slice(-50)
  for (const sequence of sequences) comments.accept(comment(sequence))
  // All portraits are dropped first, so that the last check proves that hearing the events again
  // brings them back.
  comments.avatars.invalidate()
  for (const sequence of sequences) {
    comments.accept(comment(sequence))
    // Checked after each event, not just at the end: 1 to 10 are older than the list's oldest, 11,
    // and must not push anything out even for a moment.
    expect(comments.entries.value.map((entry) => entry.sequence)).toEqual(newest)
  }
  expect(comments.entries.value.every(({ avatarUrl }) => avatarUrl)).toBe(true)
})

it('sends the trimmed text, and nothing that is empty or too long', async () => {
  const sent: LiveCommand[] = []
  const comments = createLiveComments(async (command) => {
    sent.push(command)
    return { ok: true, data: { eventId: 'e', kind: 'premiere.comment', sequence: 1 } }
  })
  for (const text of [' 好看 ', '  ', '字'.repeat(501)]) await comments.submit('p1', text)
  await comments.submit('', '好看')
  // One of four attempts gets through: the others are blank, one character too long, or without a
  // premiere.
  expect(sent.map(({ payload }) => payload)).toEqual([{ content: '好看' }])
})
