/*
 * Feeds the receiver text in the form of a server's stream and compares the calls it makes, logged
 * in order as short strings. The table runs whole, cut and faulty streams through the same steps,
 * and a separate test with a fake clock covers silence.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { createReadAloudReceiver } from './read-aloud-events'

afterEach(() => void vi.useRealTimers())

function openReceiver() {
  const heard: string[] = []
  const receiver = createReadAloudReceiver({
    onSegment: ({ mediaId }) => heard.push(mediaId),
    onComplete: () => heard.push('complete'),
    onError: ({ code, stage }) => heard.push(`${code} ${stage}`),
  })
  return { receiver, heard }
}

const event = (name: string, data: object): string => `event: ${name}\ndata: ${JSON.stringify(data)}\n\n`
/**
 * The defaults make a valid segment, with a scheme in capitals and a port that must be accepted.
 * `changes` lets a row spoil a single field.
 */
const segment = (index: number, changes: object = {}): string =>
  event('segment', {
    index,
    total: 2,
    audioUrl: 'HTTPS://media.test:8080/a',
    mediaId: `m${index}`,
    mimeType: 'audio/wav',
    ...changes,
  })
const whole = segment(0) + segment(1) + event('complete', { total: 2 })
const invalid = 'creation_tts_payload_invalid request'

// The row of 65,537 characters is one over the longest unfinished event that the receiver puts up
// with.
it.each<[what: string, pieces: string[], heard: string[]]>([
  ['a whole message', [`: hello\n\n${whole}`], ['m0', 'm1', 'complete']],
  [
    'one that is cut anywhere, also within an end of line',
    whole.replaceAll('\n', '\r\n').split(''),
    ['m0', 'm1', 'complete'],
  ],
  ['one that ends too early', [segment(0)], ['m0', 'creation_tts_stream_incomplete request']],
  ['segments out of order', [segment(1)], [invalid]],
  ['a total that changes', [segment(0) + segment(1, { total: 3 })], ['m0', invalid]],
  ['an end before the last segment', [segment(0) + event('complete', { total: 2 })], ['m0', invalid]],
  ['a sound that is no address on the web', [segment(0, { audioUrl: 'file:///a' })], [invalid]],
  ['a kind of sound that nobody has agreed on', [segment(0, { mimeType: 'audio/ogg' })], [invalid]],
  ['an event of another name', [event('other', {}) + segment(0)], [invalid]],
  ['an event without an end', ['x'.repeat(65_537)], [invalid]],
  [
    'an error of the server',
    [event('error', { code: 'creation_tts_busy', stage: 'request' })],
    ['creation_tts_busy request'],
  ],
  ['an unknown error', [event('error', { code: 'oops', stage: 'upload' })], ['creation_tts_failed synthesis']],
])('reads %s', (_what, pieces, expected) => {
  const { receiver, heard } = openReceiver()
  pieces.forEach(receiver.receive)
  // Only the row with a lone valid segment is still open here. In the other rows this call must
  // add nothing to the log.
  receiver.end()
  expect(heard).toEqual(expected)
})

it('gives up when the server says nothing more', () => {
  // Has to come before the receiver is made, since that already starts its timer.
  vi.useFakeTimers()
  const { receiver, heard } = openReceiver()
  vi.advanceTimersByTime(149_000)
  receiver.receive(segment(0))
  // 298 seconds have passed in all, but only 149 since the segment restarted the wait. One more
  // second reaches the limit of 150.
  vi.advanceTimersByTime(149_000)
  expect(heard).toEqual(['m0'])
  vi.advanceTimersByTime(1000)
  expect(heard).toEqual(['m0', 'creation_tts_timeout request'])
})
