/*
 * Checks how server answers become typed values: snapshots, programs, event pages, film addresses
 * and stage speech, plus the helpers that judge instants and HTTPS addresses. Most cases start
 * from a good sample and change one thing, so a refusal can be put down to that change. Together
 * they fix the line between data whose fault refuses the whole answer and decoration or foreign
 * events that are quietly left out.
 */
import { describe, expect, it } from 'vitest'
import { isStrictInstant } from '@/lib/date-time'
import { isCredentialFreeHttpsUrl } from '@/lib/media-source-url'
import { at, sampleProgram, sampleSnapshot } from '../../../../tests/support/sample-evening'
import { decodePremiereDanmakuEvent, decodeEventPage } from './event-decode'
import { decodeLiveSnapshot, decodeStageAudio } from './live-decode'
import { decodeMediaSource } from './media-source-decode'
import { decodeProgram } from './program-decode'

/**
 * The lengths are in seconds, so the items begin at 0, 10, 70 and 80 and the evening ends at 90.
 * Second 5 is in the opening, 20 in the clip, 75 in the credits and 85 in the curtain call.
 */
const program = sampleProgram(['opening_ceremony', 10], ['episode_clip', 60], ['credits', 10], ['curtain_call', 10])
const inClip = sampleSnapshot(program, 20)
/**
 * Good content for the credits. It has no `curtainMode`, so the same object is refused when it is
 * put on the curtain call at second 85.
 */
const content = {
  storyTitle: '红伞',
  creatorDisplayName: null,
  assetCreatedAt: null,
  aiDisclosure: '',
  checkedInNames: ['小满'],
  omittedCount: 0,
  contentState: 'ready',
  tts: 'unavailable',
  video: 'unavailable',
  voice: 'unavailable',
  media: 'unavailable',
}
/**
 * Changes the current item alone and leaves the snapshot around it good. A change to undefined
 * overwrites the sample's value, which is how a missing `deliveryId` is made.
 */
const withItem = (second: number, changes: object) => {
  const { currentItem, ...snapshot } = sampleSnapshot(program, second)
  return { ...snapshot, currentItem: { ...currentItem, ...changes } }
}

describe('a snapshot', () => {
  // Each row pairs the expected message with the broken value. A blank premiere id counts as
  // empty, and 2023-02-29 is well formed but no real day. For ceremony items "absent" means
  // without the key: a `mediaId` of null is refused too.
  it.each([
    ['live snapshot must be an object', []],
    ['permissions must be an object', { ...inClip, permissions: null }],
    ['live snapshot state is invalid', { ...inClip, state: 'draft' }],
    ['live snapshot role is invalid', { ...inClip, permissions: { role: 'boss', canReadProgram: true } }],
    ['permissions.canReadProgram is invalid', { ...inClip, permissions: { role: 'guest' } }],
    ['premiereId must be non-empty', { ...inClip, premiereId: ' ' }],
    ['programRevision must be a safe integer >= 0', { ...inClip, programRevision: 1.5 }],
    ['serverNow must be an ISO instant', { ...inClip, serverNow: '2023-02-29T10:00:00Z' }],
    ['stage must be an object', { ...inClip, stagePresentation: true, stage: 'words' }],
    ['stage.audioDurationSeconds is invalid', { ...inClip, stagePresentation: true, stage: {} }],
    ['screening.movedCount must be a safe integer >= 0', { ...inClip, screening: { movedCount: -1 } }],
    ['currentItem.mediaId must be absent for ceremony items', withItem(5, { mediaId: null, deliveryId: 'd' })],
    ['currentItem.deliveryId must be absent for ceremony items', withItem(5, { deliveryId: 'd' })],
    ['currentItem.mediaId must be absent for ceremony items', withItem(75, { deliveryId: null })],
    ['currentItem.deliveryId must be non-empty', withItem(20, { deliveryId: undefined })],
    ['currentItem.itemEndAt must be an ISO instant', withItem(20, { itemEndAt: 'soon' })],
    ['ceremony content is unavailable for this program item type', withItem(20, { ceremonyContent: content })],
    ['currentItem.ceremonyContent must be an object', withItem(75, { ceremonyContent: null })],
    ['currentItem.ceremonyContent.aiDisclosure is required', withItem(75, { ceremonyContent: {} })],
    ['currentItem.ceremonyContent.tts is invalid', withItem(75, { ceremonyContent: { ...content, tts: 'ready' } })],
    ['currentItem.ceremonyContent.curtainMode is invalid', withItem(85, { ceremonyContent: content })],
  ])('is refused: %s', (message, value) => {
    // An Error object makes `toThrow` compare the whole message; a plain string would also match a
    // part of it.
    expect(() => decodeLiveSnapshot(value)).toThrow(new Error(message))
  })

  it('does without what only decorates it, when that can not be read', () => {
    // The creator role is needed here, since for others the aggregate is taken out before its
    // count of -1 is ever read. The flag is the text 'true' and not the boolean, so the malformed
    // stage is ignored, while the table above shows it refused under a real true.
    const snapshot = decodeLiveSnapshot({
      ...inClip,
      permissions: { role: 'creator', canReadProgram: true },
      openingCopy: { creatorDisplayName: '林晚', creatorWords: 7 },
      creatorAvatarUrl: 'javascript:alert(1)',
      creatorAggregate: { checkInCount: -1 },
      stagePresentation: 'true',
      stage: { audioDurationSeconds: 'long' },
    })
    expect(snapshot.openingCopy).toBeNull()
    const { creatorAvatarUrl, creatorAggregate, stage, stagePresentation } = snapshot
    // `toEqual` overlooks keys that are undefined, so this demands that all four are missing or
    // undefined.
    expect({ creatorAvatarUrl, creatorAggregate, stage, stagePresentation }).toEqual({})
    // Second 20 is 10 seconds into the second item, which begins at 10. The main facts survive
    // although the decoration was dropped.
    expect(snapshot.currentItem).toMatchObject({ programItemId: 'item-2', offsetSeconds: 10, mediaId: 'film-2' })
  })

  it("shows the creator's counters to nobody else", () => {
    const seats = { guest: 1, family: 0, audience: 2, other: 0 }
    const counts = { checkInCount: 3, flowerCount: 1, applauseCount: 1, movedCount: 0, danmakuCount: 9 }
    const creatorAggregate = { ...counts, checkedInSeats: seats }
    // This aggregate is well formed, so it is the role that removes it and not its shape. The same
    // object comes back whole for a creator below.
    expect(decodeLiveSnapshot({ ...inClip, creatorAggregate }).creatorAggregate).toBeUndefined()
    const permissions = { role: 'creator', canReadProgram: true }
    expect(decodeLiveSnapshot({ ...inClip, permissions, creatorAggregate }).creatorAggregate).toEqual(creatorAggregate)
  })

  it('tells what the curtain call says', () => {
    // Words for the creator are sent along, yet come out as null in text mode, where the thanks
    // are kept. The `kind` is not part of the content; it follows from the item's type.
    const ceremonyContent = { ...content, curtainMode: 'text', curtainThanks: '谢谢', creatorWords: 'no' }
    const { currentItem } = decodeLiveSnapshot(withItem(85, { ceremonyContent }))
    expect(currentItem?.ceremonyContent).toMatchObject({
      kind: 'curtain_call',
      curtainThanks: '谢谢',
      creatorWords: null,
    })
  })
})

it('takes a program only in its order', () => {
  expect(decodeProgram({ items: [] }, 'p1')).toEqual([])
  expect(decodeProgram({ items: program }, 'p1')).toHaveLength(4)
  const [first, second] = program
  // Returns a function instead of decoding at once, because `toThrow` has to make the call itself
  // to catch the error. The items are unknown so that broken ones pass the type check.
  const decodeItems =
    (...items: unknown[]) =>
    () =>
      decodeProgram({ items }, 'p1')
  expect(decodeItems(second, first)).toThrow('program items must be ordered by sequence')
  // The index in the message counts from 0, so the second item is reported as `items[1]`.
  expect(decodeItems(first, { ...second, revision: 0 })).toThrow(
    'program.items[1].revision must be a safe integer >= 1',
  )
  // A blank id is refused even when there are no items that would need it.
  expect(() => decodeProgram({ items: [] }, ' ')).toThrow('premiereId is required for program mapping')
})

describe('events', () => {
  // The reader's stream and projection version decide which events belong to it; the sample event
  // matches both.
  const reader = { streamId: 'premiere:p1', projectionVersion: 'v1' }
  const event = { eventId: 'e1', premiereId: 'p1', sequence: 1, kind: 'premiere.flower', projectionVersion: 'v1' }
  const danmaku = {
    danmakuId: 'd1',
    programItemId: 'item-2',
    programOffsetMs: 5,
    content: '',
    actorRole: 'audience',
    actorDisplayName: '小满',
    occurredAt: at(0),
  }
  // Reduces a page to the ids that were kept, so a test can state in one list what stays and in
  // which order.
  const read = (...items: unknown[]) => decodeEventPage({ items }, reader).events.map(({ eventId }) => eventId)

  it('leaves out those of others, and danmaku that can not be shown', () => {
    // A danmaku without its time can not be shown. It is dropped alone, and the page goes on with
    // the next event.
    const half = { ...event, eventId: 'e4', kind: 'premiere.danmaku', payload: { ...danmaku, occurredAt: undefined } }
    const strangers = [
      { ...event, eventId: 'e2', premiereId: 'p2' },
      { ...event, eventId: 'e3', projectionVersion: 'v2' },
    ]
    // The events e2 and e3 fall out for their premiere and version and e4 for its missing time. e5
    // is e4 with a complete payload, which shows that nothing else kept e4 out.
    expect(read(event, ...strangers, half, { ...half, eventId: 'e5', payload: danmaku })).toEqual(['e1', 'e5'])
  })

  it('fails as a whole when one is broken', () => {
    // A broken envelope is not skipped like a stranger: the good event before it is lost too,
    // since the call throws instead of returning half a page.
    expect(() => read(event, { ...event, sequence: 0 })).toThrow('sequence must be a safe integer >= 1')
    expect(() => read({ ...event, payload: 'x' })).toThrow('realtime event payload must be an object')
    expect(() => decodeEventPage({}, reader)).toThrow('realtime.items must be an array')
  })

  it('knows a danmaku without words from one with strange ones', () => {
    const sent = { ...event, kind: 'premiere.danmaku' }
    // Three outcomes have to stay apart: a null payload for a danmaku without its fields,
    // undefined for an event of another kind, and an error for a payload with a field that is not
    // known.
    expect(decodePremiereDanmakuEvent({ ...sent, payload: {} })?.payload).toBeNull()
    expect(decodePremiereDanmakuEvent(event)).toBeUndefined()
    const decodeMore = () => decodePremiereDanmakuEvent({ ...sent, payload: { ...danmaku, userId: 'u' } })
    expect(decodeMore).toThrow('premiere.danmaku payload unexpected field: userId')
  })
})

describe("a film's address", () => {
  // What the page asked for. The descriptor below spreads it in, so the two agree until a case
  // changes one side.
  const wanted = { premiereId: 'p1', programItemId: 'item-2', mediaId: 'film-2', mediaGeneration: 1, deliveryId: 'd1' }
  const source = { quality: '720p', protocol: 'hls', url: 'https://media.test/a.m3u8?auth_key=1' }
  // The source of the default quality stands second, so a decoder that simply took the first would
  // be caught.
  const descriptor = {
    ...wanted,
    programItemType: 'episode_clip',
    descriptorId: 'x',
    issuedAt: at(0),
    audienceRef: 'a',
    purpose: 'premiere_program',
    expiresAt: at(60),
    defaultQuality: '720p',
    sources: [{ ...source, quality: '360p', url: '' }, source],
  }
  const read = (changes: object = {}) => decodeMediaSource({ ...descriptor, ...changes }, wanted, 'episode_clip')

  it('is that of the usual quality', () => {
    expect(read()).toMatchObject({ kind: 'video', mediaId: 'film-2', sourceUrl: source.url })
  })

  // The first rows break the match with what was asked for, the later ones the descriptor itself.
  // Two sources of the same 720p are refused as well, because the default must point to exactly
  // one.
  it.each([
    ['playback descriptor identity does not match current program item', { mediaGeneration: 2 }],
    ['playback descriptor program item type is unavailable', { programItemType: 'promo' }],
    ['playback descriptor delivery does not match current program item', { deliveryId: 'd2' }],
    ['playback descriptor purpose is invalid', { purpose: 'feed' }],
    ['playback descriptor sources are required', { sources: [] }],
    ['playback descriptor default rendition is unavailable', { sources: [source, source] }],
    ['playback descriptor source protocol is invalid', { sources: [{ ...source, protocol: 'dash' }] }],
    [
      'playback descriptor.sources[0].url must be a credential-free HTTPS URL',
      { sources: [{ ...source, url: 'https://me@media.test/a' }] },
    ],
  ])('is refused: %s', (message, changes) => {
    expect(() => read(changes)).toThrow(new Error(message))
  })

  // An empty query passes, and so does one with `auth_key` as its last parameter, even if the
  // value holds another equals sign. A query without it, an empty parameter, a user name, a
  // fragment, port 0 or a colon without a port are refused. IPv6 hosts need their brackets and
  // something in them.
  it.each([
    ['https://host/a.m3u8', true],
    ['https://host/x?', true],
    ['https://host', true],
    ['https://host/x?a=1&auth_key=2=3', true],
    ['https://[2001:db8::1]:8443/v.m3u8', true],
    ['https://host/x?a=1', false],
    ['https://host/x?auth_key=1&&a=1', false],
    ['https://user@host/a', false],
    ['https://host/a#frag', false],
    ['http://host/a', false],
    ['https://host/a b', false],
    ['https://host/a?auth_key=\\', false],
    ['https://-host/x', false],
    ['https://a..b/x', false],
    ['https://host:0/x', false],
    ['https://host:/x', false],
    ['https://[]/x', false],
    ['https://[::1]x/', false],
  ])('%s: %s', (url, isGood) => expect(isCredentialFreeHttpsUrl(url)).toBe(isGood))
})

it('takes no speech without its sound', () => {
  // Text is optional and becomes null when it is left out; the sound is not.
  expect(decodeStageAudio({ audioDurationSeconds: 12.5, audioUrl: 'a' })).toMatchObject({ text: null, audioUrl: 'a' })
  expect(() => decodeStageAudio({ audioDurationSeconds: 1, audioUrl: '' })).toThrow('stage.audioUrl is unavailable')
})

// Leap days and the lengths of months are checked against the calendar, so April 31 fails. Seconds
// and the T are required, hour 24 is refused in time and offset alike, and fractions may run to
// nine digits.
it.each([
  ['2024-02-29T10:00:00Z', true],
  ['2024-01-01T10:00:00.250000001+08:00', true],
  ['2023-02-29T10:00:00Z', false],
  ['2024-04-31T10:00:00Z', false],
  ['2024-01-01T24:00:00Z', false],
  ['2024-01-01T10:00:00+24:00', false],
  ['2024-01-01T10:00Z', false],
  ['2024-01-01 10:00:00Z', false],
])('reads %s as an instant: %s', (text, isInstant) => expect(isStrictInstant(text)).toBe(isInstant))
