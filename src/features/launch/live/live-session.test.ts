/*
 * Checks the rules by which a session takes in server snapshots, and the small calculations that
 * rest on it. Sample snapshots are decoded first and then applied to a session, so the cases run
 * through the real decoder and not on hand-made records. The first half covers which snapshots are
 * taken and what they change or leave alone. The second half covers clip progress, stitched
 * programs, realtime cursors, scenes and the room's address.
 */
import { expect, it } from 'vitest'
import { at, sampleProgram, sampleSnapshot } from '../../../../tests/support/sample-evening'
import { decodeLiveSnapshot } from './live-decode'
import {
  applyLiveSnapshot,
  createLiveSessionState,
  createRealtimeCursor,
  episodeClipProgress,
  isAcceptableSnapshot,
  isStitchedProgram,
  sameLiveSnapshot,
  withProgram,
} from './live-session'
import { decodeProgram } from './program-decode'
import { conferenceRoomUrl, sceneForLiveState, sceneForServerState } from './scenes'

/**
 * The items run at 0–60, 60–180, 180–190 and 190–220 seconds, with the credits between two clips,
 * so clip time and program time drift apart after second 180.
 */
const items = sampleProgram(['episode_clip', 60], ['episode_clip', 120], ['credits', 10], ['episode_clip', 30])
/**
 * `changes` are laid over the sample before decoding, so they replace whole top-level fields and
 * must pass the decoder too.
 */
const snapshotAt = (second: number, changes: object = {}) =>
  decodeLiveSnapshot({ ...sampleSnapshot(items, second), ...changes })
/**
 * A new session has no server time; that parses to NaN, which is earlier than nothing, so the
 * first snapshot isn't refused for its time.
 */
const confirmed = (second: number, changes: object = {}, role: 'viewer' | 'creator' = 'viewer') =>
  applyLiveSnapshot(createLiveSessionState('p1', role), snapshotAt(second, changes))

// Time decides only within one program revision: second 9 loses against 10, but wins when it
// brings revision 4 against 3. A state may not go back even when the snapshot is later.
it.each([
  ['a later one', true, snapshotAt(11)],
  ['an earlier one', false, snapshotAt(9)],
  ['an earlier one of a newer program', true, snapshotAt(9, { programRevision: 4 })],
  ['an older program', false, snapshotAt(11, { programRevision: 2 })],
  ['a state that was before', false, snapshotAt(11, { state: 'scheduled' })],
  ['a state further on', true, snapshotAt(11, { state: 'cancelled' })],
  ['another premiere', false, snapshotAt(11, { premiereId: 'p2' })],
  ['a restarted server', true, snapshotAt(11, { cursorScope: 'other', snapshotRevision: 's9' })],
])('takes %s: %s', (_, isTaken, snapshot) => {
  const state = confirmed(10, { programRevision: 3 })
  // Lifts revision 1 to the session's 3, so that rows which name no revision are judged by time
  // and state; the rows with 4 and 2 keep theirs.
  const next = { ...snapshot, programRevision: snapshot.programRevision === 1 ? 3 : snapshot.programRevision }
  expect(isAcceptableSnapshot(state, next)).toBe(isTaken)
})

it('keeps all it knows when an old snapshot comes late', () => {
  const state = withProgram(confirmed(10), decodeProgram({ items }, 'p1'))
  const after = applyLiveSnapshot(state, snapshotAt(5))
  // A refusal copies the old state and changes the message alone, so program and connection
  // survive.
  expect(after).toEqual({ ...state, message: '首映礼服务端快照无效或已过期' })
})

it('lets somebody who is no creator follow as a viewer, and says so', () => {
  const admin = { role: 'admin', canReadProgram: true }
  // Any role but `creator` is followed as a viewer, even one that may read the program.
  const asked = confirmed(10, { permissions: admin }, 'creator')
  expect(asked).toMatchObject({ role: 'viewer', connected: true, message: '当前身份无主创控制权限' })
  // The role comes from the server's permissions, so a creator who asked as a viewer is still a
  // creator and gets no message.
  expect(confirmed(10, { permissions: { ...admin, role: 'creator' } })).toMatchObject({
    role: 'creator',
    message: null,
  })
})

it('forgets a speech that is no longer told of', () => {
  const stage = { audioDurationSeconds: 3, text: '你好' }
  const speaking = confirmed(10, { stagePresentation: true, stage })
  expect(speaking.stage?.text).toBe('你好')
  // The missing stage has to overwrite the old one; if it were merged, the speech would stay on
  // after its end.
  expect(applyLiveSnapshot(speaking, snapshotAt(11)).stage).toBeUndefined()
})

it('finds two snapshots the same as long as only time has passed', () => {
  // The offset inside the item and the cursor scope are left out of the comparison, so 10 against
  // 13 counts as the same.
  expect(sameLiveSnapshot(snapshotAt(10), snapshotAt(13, { cursorScope: 'other' }))).toBe(true)
  // The order of the arguments matters: the second snapshot must not be older than the first.
  expect(sameLiveSnapshot(snapshotAt(13), snapshotAt(10))).toBe(false)
  // Second 60 lies between the two, so the current item has changed.
  expect(sameLiveSnapshot(snapshotAt(59), snapshotAt(61))).toBe(false)
  expect(sameLiveSnapshot(snapshotAt(10), snapshotAt(10, { effectiveEndAt: at(999) }))).toBe(false)
})

it('counts how far the clips have come', () => {
  const program = decodeProgram({ items }, 'p1')
  const { currentItem } = snapshotAt(70)
  if (!currentItem) throw new Error('nothing is on')
  // Second 70 is ten seconds into the second clip: 60 + 10, out of 60 + 120 + 30.
  expect(episodeClipProgress(currentItem, program)).toEqual({ elapsedSeconds: 70, totalSeconds: 210 })
  // An offset past the end is cut to the clip's 120 seconds: 60 + 120 = 180.
  expect(episodeClipProgress({ ...currentItem, offsetSeconds: 200 }, program)?.elapsedSeconds).toBe(180)
  expect(episodeClipProgress(currentItem, [])).toBeUndefined()
  // At 185 the credits are on, which have no place among the clips.
  expect(episodeClipProgress(snapshotAt(185).currentItem, program)).toBeUndefined()
})

it('knows a program that comes as one stream', () => {
  const program = decodeProgram({ items }, 'p1')
  expect(isStitchedProgram(program)).toBe(true)
  // Asked for by itself, because `every` is true of an empty list.
  expect(isStitchedProgram([])).toBe(false)
  expect(isStitchedProgram(decodeProgram({ items: sampleProgram(['episode_clip', 1], ['promo', 1]) }, 'p1'))).toBe(
    false,
  )
})

it('begins to listen only where there is a place to begin', () => {
  const place = { premiereId: 'p1', cursorScope: 'scope', projectionVersion: 'v1' }
  expect(createRealtimeCursor(place)).toEqual({ ...place, streamId: 'premiere:p1', lastSequence: 0 })
  // A blank counts as missing, since the text is trimmed before the test.
  expect(() => createRealtimeCursor({ ...place, cursorScope: ' ' })).toThrow(
    'premiere realtime cursorScope is required',
  )
  expect(() => createRealtimeCursor(place, -1)).toThrow('afterSequence must be a non-negative safe integer')
})

it.each([
  ['booking', null, false, 'unavailable'],
  ['scheduled', null, false, 'theater'],
  ['live', 'opening_ceremony', true, 'opening-ceremony'],
  ['live', 'opening_ceremony', false, 'unavailable'],
  ['live', 'opening_ad', false, 'pre-ad'],
  ['live', 'interview_audio', false, 'live-viewer'],
  ['live', 'credits', true, 'credits'],
  ['live', 'curtain_call', true, 'curtain'],
  ['live', 'fireworks', false, 'unavailable'],
  ['ended', null, false, 'curtain'],
  ['cancelled', null, false, 'unavailable'],
] as const)('%s with %s (stage: %s) is the scene %s', (state, type, hasStage, scene) => {
  // A null type is passed on as no item at all, not as an item without a type.
  expect(sceneForServerState(state, type && { type }, hasStage)).toBe(scene)
})

it('leads into the room once there is something to see', () => {
  expect(sceneForLiveState(createLiveSessionState('p1'))).toBe('unavailable')
  const visit = { premiereId: 'p 1', requestedRole: 'viewer' } as const
  // The id is escaped for the address, so the blank becomes `%20`.
  expect(conferenceRoomUrl('credits', visit)).toBe('/pages/launch/conference-room?premiereId=p%201&role=viewer')
  const more = { releaseId: 'r', ticketId: 't', fromProfile: true }
  const url = '/pages/launch/conference-room?premiereId=p&releaseId=r&ticketId=t&fromProfile=1'
  // A role that wasn't asked for is left out of the address.
  expect(conferenceRoomUrl('theater', { premiereId: 'p', ...more })).toBe(url)
  expect(conferenceRoomUrl('unavailable', visit)).toBeNull()
})
