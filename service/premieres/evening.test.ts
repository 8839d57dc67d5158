// @vitest-environment node
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { decodeEventPage, premiereDanmakuReceiptSchema } from '@/features/launch/live/event-decode'
import { decodeLiveSnapshot, decodeStageAudio } from '@/features/launch/live/live-decode'
import { decodeMediaSource } from '@/features/launch/live/media-source-decode'
import { decodeProgram, hasMediaIdentity } from '@/features/launch/live/program-decode'
import { premiereLiveShareStatusSchema } from '@/features/share/premiere-live-share'
import { decode } from '@/lib/decode'
import { decodeAt } from '@/lib/decode-at'
import { openEvening } from '../../tests/support/premiere-evening'

// Only Date is replaced. Real timers go on, so requests that wait for one still finish, while the
// evening's clock stands still until a test moves it.
beforeEach(() => vi.useFakeTimers({ toFake: ['Date'], now: Date.parse('2026-12-24T12:00:00Z') }))
afterEach(() => vi.useRealTimers())

/**
 * Moves the clock in one jump. Timers don't fire because of it.
 */
const pass = (seconds: number) => vi.setSystemTime(Date.now() + seconds * 1000)

// Each row has the item types that an evening of this kind must hold, in their order.
it.each([
  ['stage', ['opening_ceremony', 'episode_clip', 'episode_clip', 'credits', 'curtain_call']],
  ['stitched', ['opening_voice', 'episode_clip', 'episode_clip', 'curtain_voice']],
  ['items', ['opening_ad', 'promo', 'episode_clip', 'interview_audio', 'episode_clip', 'credits']],
] as const)('holds an evening of the kind "%s" from its beginning to its end', async (kind, types) => {
  // At a quarter of the pace the whole evening fits into the 120 seconds read below.
  const evening = await openEvening({ kind, pace: 0.25 })
  const seen: string[] = []
  for (let second = 0; second < 120; second += 1) {
    const { state, currentItem } = decodeLiveSnapshot(await evening.ask('live-snapshot'))
    // While live, the step is the item on show; before and after, it is the state itself.
    const step = state === 'live' && currentItem ? currentItem.programItemId : state
    // Reads that show the same step again add nothing. An item that came back later would be added
    // twice and fail the comparison at the end.
    if (seen.at(-1) !== step) seen.push(step)
    pass(1)
  }
  const program = decodeProgram(await evening.ask('program'), evening.premiereId)
  expect(program.map(({ type }) => type)).toEqual(types)
  // The program itself gives the expected order, so a skipped or swapped item shows up here.
  expect(seen).toEqual(['scheduled', ...program.map(({ programItemId }) => programItemId), 'ended'])
})

it('gives each item its film, and each speech its sound', async () => {
  const items = await openEvening({ kind: 'items' })
  const [first] = decodeProgram(await items.ask('program'), items.premiereId)
  // Also tells the type checker that the item has the media fields needed below.
  if (!first || !hasMediaIdentity(first)) throw new Error('no film')
  const descriptor = await items.ask(`program-items/${first.programItemId}/playback-descriptor`)
  // The descriptor is decoded against the item it was asked for.
  const wanted = { ...first, premiereId: items.premiereId }
  const { sourceUrl } = decodeMediaSource(descriptor, wanted, first.type)
  // The host is cut off up to its ".test", because the test asks for media under a path of its
  // own.
  expect(await items.fetchText(sourceUrl.replace(/^.*\.test/, '/media'))).toContain('#EXTINF')
})

it('lets a speech be heard again, by who has its token', async () => {
  // With this kind the first address has run out from the start, so the client has to use its
  // token.
  const evening = await openEvening({ kind: 'stage', speeches: 'refused' })
  pass(6)
  const readStage = async () => decodeLiveSnapshot(await evening.ask('live-snapshot')).stage
  const stage = await readStage()
  expect(stage?.audioDurationSeconds).toBeGreaterThan(3)
  const listen = (url = '') => evening.fetchText(url.replace(/^.*\.test/, '/media'))
  // The refusal comes back as text, not as an error that is thrown.
  expect(await listen(stage?.audioUrl ?? '')).toContain('address_expired')
  const resumed = decodeStageAudio(await evening.ask('ceremony-audio/resume', { token: stage?.resumeToken }))
  expect(resumed.text).toBe(stage?.text)
  // Every WAV file has this word in its head, so real sound has come back.
  expect(await listen(resumed.audioUrl)).toContain('WAVE')
  pass(3)
  // Three seconds later address, token and end are unchanged, since they are rounded to a common
  // span. Otherwise a player would start again at each read.
  expect(await readStage()).toEqual(stage)
  const path = `/api/v1/premieres/${evening.premiereId}/ceremony-audio/resume`
  // The same token from another account: the path that was signed holds the first person's id.
  const stranger = evening.signIn('heqingshan').fetchData(path, { token: stage?.resumeToken })
  await expect(stranger).rejects.toThrow('address_invalid')
})

it('lets the stream grow with the clock, and end with the last clip', async () => {
  const evening = await openEvening({ kind: 'stage', inSeconds: 0 })
  const read = () => evening.fetchText(`/api/v1/premieres/${evening.premiereId}/stitched.m3u8`)
  const lengths: number[] = []
  // These are steps, not times: the stream is read at 0, 10, 11, 12, 13 and 213 seconds.
  for (const seconds of [0, 10, 1, 1, 1, 200]) {
    pass(seconds)
    // Splitting gives one part more than there are marks, hence the 1 taken off.
    lengths.push((await read()).split('#EXTINF').length - 1)
  }
  // Nothing is there during the opening. Then the pieces arrive with the clock, not one for each
  // read: 12 and 13 seconds both give 2.
  expect(lengths).toEqual([0, 0, 1, 2, 2, 44])
  expect(await read()).toContain('#EXT-X-ENDLIST')
  // Counted from 0, the last of 44 pieces has the number 43.
  const [lastPiece = ''] = (await read()).match(/https.*43\.m4s.*/) ?? []
  expect(await evening.fetchText(lastPiece.replace(/^.*\.test/, '/media'))).toContain('moof')
})

it('tells events in one order, a hundred at a time', async () => {
  const evening = await openEvening({ kind: 'stage' })
  // More than one page holds, so that a second one is needed.
  await evening.change({ flowers: 130 })
  const { projectionVersion, cursorScope } = decodeLiveSnapshot(await evening.ask('live-snapshot'))
  const streamId = `premiere:${evening.premiereId}`
  const read = async (after: number) => {
    const events = await evening.fetchData(
      `/api/v1/events?streamId=${streamId}&afterSequence=${after}&cursorScope=${cursorScope}&limit=100`,
    )
    return decodeEventPage(events, { streamId, projectionVersion }).events.map(({ sequence }) => sequence)
  }
  // Sequences begin at 1: after 0 come 1 to 100, after 100 the remaining 30 up to 130.
  const [first, rest] = [await read(0), await read(100)]
  expect([first.length, first.at(-1), rest.length, rest.at(-1)]).toEqual([100, 100, 30, 130])
})

it('shows the same film to anybody with a link', async () => {
  const evening = await openEvening({ kind: 'stage' })
  const states: string[] = []
  // Added up, these are 0, 6, 15 and 103 seconds. At 6 the link still says waiting, and at 15 it
  // is live.
  for (const seconds of [0, 6, 9, 88]) {
    pass(seconds)
    states.push(decode(premiereLiveShareStatusSchema, await evening.ask('live-share')).state)
  }
  expect(states).toEqual(['waiting', 'waiting', 'live', 'ended'])
})

/**
 * The kind serves as the id unless one is given, so two acts of one kind by the same person count
 * as a repeat.
 */
const sendAct = (kind: string, payload: object, clientEventId = kind) => ({ kind, payload, clientEventId })

it('lets all hear once what somebody sent, however often it was sent', async () => {
  const evening = await openEvening({ kind: 'stage' })
  // By then a clip is running; before that the danmaku would be refused.
  pass(20)
  const comment = sendAct('comment', { content: '好看' })
  const receipt = await evening.ask('live-events', comment)
  expect(await evening.ask('live-events', comment)).toEqual(receipt)
  const danmaku = { clientMessageId: 'cm-1', content: '泪目' }
  const sent = decodeAt('', premiereDanmakuReceiptSchema, await evening.ask('danmaku', danmaku))
  expect(sent.deduplicated).toBe(false)
  // The item stays the same, down to its id and time; only the mark for a repeat differs.
  expect(await evening.ask('danmaku', danmaku)).toEqual({ ...sent, deduplicated: true })

  const { cursorScope, projectionVersion } = decodeLiveSnapshot(await evening.ask('live-snapshot'))
  const streamId = `premiere:${evening.premiereId}`
  const page = await evening.fetchData(`/api/v1/events?streamId=${streamId}&cursorScope=${cursorScope}`)
  const { events } = decodeEventPage(page, { streamId, projectionVersion })
  // Four requests were sent, and two events are heard.
  expect(events.map(({ kind, payload }) => [kind, payload.content])).toEqual([
    ['premiere.comment', '好看'],
    ['premiere.danmaku', '泪目'],
  ])
})

it('lets an audience make itself heard, before there is a film, too', async () => {
  const evening = await openEvening({ kind: 'stage' })
  // No film is running yet, so the danmaku among these turn into flowers, and still 8 events are
  // added.
  await evening.change({ earlierEvents: 8 })
  pass(20)
  await evening.change({ earlierEvents: 8 })
  expect(evening.eventCount()).toBe(16)
  // Events 8 and 10, counted from 0, are a danmaku and a comment with the same words, as 8 / 4 and
  // 10 / 4 both round down to 2. Had the first 8 not all been counted, the words would be others.
  expect(evening.timesHeard('这个眼神！')).toBe(2)
})

it('tells its author who is in, and where they sit', async () => {
  const evening = await openEvening({ kind: 'stage' })
  for (const name of ['chenmo', 'heqingshan', 'xiaoman']) evening.ticketIdOf(name)
  // The ticket stays but is no longer checked in, so 2 of the 3 are counted.
  await evening.change({ turnAway: 'xiaoman' })
  // The counts are in the owner's snapshot alone, so this one is read with the owner's account.
  const snapshot = await evening.signIn('linwan').fetchData(`/api/v1/premieres/${evening.premiereId}/live-snapshot`)
  expect(decodeLiveSnapshot(snapshot).creatorAggregate).toMatchObject({
    checkInCount: 2,
    checkedInSeats: { guest: 0, family: 1, audience: 1, other: 0 },
  })
})

it('counts once for each person that a story has moved them', async () => {
  const evening = await openEvening({ kind: 'stage' })
  pass(20)
  const path = `/api/v1/premieres/${evening.premiereId}`
  const people = ['chenmo', 'heqingshan'].map(evening.signIn)
  // Each person sends it twice with the same id, and both people share that id. Four requests
  // leave a count of 2.
  for (const { fetchData } of [...people, ...people]) {
    await fetchData(`${path}/live-events`, sendAct('moved', {}, 'premiere-moved:v1'))
  }
  const { screening } = decodeLiveSnapshot(await evening.ask('live-snapshot'))
  expect(screening).toMatchObject({ movedCount: 2, hasMoved: true, canMove: true })
})

// The three fail at different places: at admission in answerOnce, at the owner's check in
// describeAct, and at the schema before either. An empty change leaves the evening as it is.
it.each([
  ['somebody who is not checked in', { turnAway: 'chenmo' }, 'flower', { flowerType: 'fresh' }, 'premiere_admission'],
  ['a full-screen message of a viewer', {}, 'dominate', { content: '大家好' }, 'forbidden'],
  ['words without a letter', {}, 'comment', { content: ' ' }, 'validation_error'],
])('refuses %s', async (_name, change, kind, payload, code) => {
  const evening = await openEvening({ kind: 'stage' })
  await evening.change(change)
  // Part of the message is enough for toThrow, so "premiere_admission" also finds the longer code.
  await expect(evening.ask('live-events', sendAct(kind, payload))).rejects.toThrow(code)
})
