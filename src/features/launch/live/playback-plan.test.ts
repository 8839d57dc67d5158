/*
 * Checks what plays, and at which second, when the session state and the player's report are held
 * against the server's clock. `facts` builds an evening as it was known at one second, and the
 * planning functions are then asked at the same or a later second, which imitates a late answer.
 * The cases go from the common second to the end of the screening, the display phase, the next
 * look and the clips' places in the stream.
 */
import { describe, expect, it } from 'vitest'
import { sampleProgram, sampleSnapshot, START_MS } from '../../../../tests/support/sample-evening'
import { decodeLiveSnapshot } from './live-decode'
import { applyLiveSnapshot, createLiveSessionState, filmOfStream, playbackKeyOf, withProgram } from './live-session'
import {
  displayPhaseOf,
  isScreeningOver,
  nextLookMs,
  planPlayback,
  sceneOf,
  type EveningFacts,
  type FilmReport,
} from './playback-plan'
import { decodeProgram } from './program-decode'
import { stitchedTimeline } from './stitched-timeline'

type Rows = Parameters<typeof sampleProgram>
/**
 * The items run at 0–10, 10–70, 70–110, 110–120 and 120–129 seconds. With a stage the speeches
 * stay out of the stream, so the clips fill its seconds 0–60 and 60–100.
 */
const staged: Rows = [
  ['opening_ceremony', 10],
  ['episode_clip', 60],
  ['episode_clip', 40],
  ['credits', 10],
  ['curtain_call', 9],
]
/**
 * The null key is a gap that `facts` fills with the key of the stream; a case about another film
 * must name a key itself.
 */
const noFilm: FilmReport = { key: null, state: 'idle', positionSeconds: 0, firstFrameObserved: false, reportedAtMs: 0 }

const ms = (second: number): number => START_MS + second * 1000

/** The last snapshot was read at `second`. */
function facts(
  rows: Rows,
  second: number,
  changes: { hasStage?: boolean; film?: Partial<FilmReport> } = {},
): EveningFacts {
  const items = sampleProgram(...rows)
  // Compares the list itself, not its content: other rows have no stage unless `hasStage` says so.
  const stagePresentation = (changes.hasStage ?? rows === staged) ? true : undefined
  const snapshot = decodeLiveSnapshot({ ...sampleSnapshot(items, second), stagePresentation })
  const state = withProgram(applyLiveSnapshot(createLiveSessionState('p1'), snapshot), decodeProgram({ items }, 'p1'))
  // The report is as old as the snapshot unless a case says otherwise.
  const film = { ...noFilm, reportedAtMs: ms(second), ...changes.film }
  return { state, canPlayMedia: true, film: { ...film, key: film.key ?? playbackKeyOf(filmOfStream(state)) } }
}
/**
 * Gives undefined where nothing is planned, which keeps it apart from second 0.
 */
const secondAt = (evening: EveningFacts, second: number) => planPlayback(evening, ms(second))?.second

describe('the common second', () => {
  it('of an item is its own time, also for advertisements and opening words', () => {
    const rows: Rows = [
      ['opening_ad', 15],
      ['promo', 30],
      ['episode_clip', 60],
    ]
    // Separate items have no delay: 6.5 seconds after the start is second 6.5 of the first item.
    expect(planPlayback(facts(rows, 4), ms(6.5))).toMatchObject({
      key: 'p1|item-1|film-1|1|d1',
      source: 'item',
      second: 6.5,
    })
    // The clip begins after 15 + 30 seconds, so second 50 is its fifth.
    expect(secondAt(facts(rows, 50), 50)).toBe(5)
    // The answer about the next item is late.
    expect(secondAt(facts(rows, 4), 17)).toBe(17)
  })

  it('of a stream counts the clips before, and lies three seconds behind its growing end', () => {
    // Nothing begins before it is due.
    expect([11, 12.5].map((second) => secondAt(facts(staged, 11), second))).toEqual([undefined, 0])
    // 33 less the ten seconds of the ceremony and the delay of three is 20. In the same way 80
    // gives 67, whichever clip the last snapshot named.
    expect(secondAt(facts(staged, 30), 33)).toBe(20)
    expect(secondAt(facts(staged, 75), 80)).toBe(67)
    // The answer about the second clip is late, but the stream goes on.
    expect(secondAt(facts(staged, 60), 80)).toBe(67)
  })

  it('counts the speeches too where they are part of the stream', () => {
    const rows: Rows = [
      ['opening_voice', 10],
      ['episode_clip', 60],
      ['curtain_voice', 10],
    ]
    // Here the opening voice is in the stream, so the delay alone is taken off: 30 - 3 = 27.
    expect(secondAt(facts(rows, 30), 30)).toBe(27)
    expect(secondAt(facts(rows, 75), 75)).toBe(72)
  })
})

it('plays no film before the first answer, under a speech, or beside the program', () => {
  const evening = facts(staged, 30)
  // Without a server time there is no clock to plan by, whatever the snapshot says.
  expect(planPlayback(evening, Number.NaN)).toBeNull()
  expect(planPlayback({ ...evening, canPlayMedia: false }, ms(30))).toBeNull()
  expect(planPlayback({ ...evening, state: createLiveSessionState('p1') }, ms(30))).toBeNull()
  // Before the start, under the opening ceremony, under the curtain call, and after the end.
  for (const second of [-5, 5, 125, 500]) expect(planPlayback(facts(staged, second), ms(second))).toBeNull()
})

describe('the end of the screening', () => {
  const watched = { state: 'playing', firstFrameObserved: true, positionSeconds: 97 }

  it('lets those who watch see the last seconds, and shows the credits to all others', () => {
    const watching = facts(staged, 109, { film: watched })
    // The credits began at 110 by the clock, but whoever watches is behind it: 111 - 10 - 3 = 98
    // of 100 seconds.
    expect(planPlayback(watching, ms(111))?.second).toBe(98)
    expect([111, 114].map((second) => sceneOf(watching, ms(second)))).toEqual(['live-viewer', 'credits'])
    expect(planPlayback(watching, ms(114))).toBeNull()
    // A picture seen earlier is not enough; a paused film goes straight to the credits.
    const paused = facts(staged, 109, { film: { ...watched, state: 'paused' } })
    expect([planPlayback(paused, ms(111)), sceneOf(paused, ms(111))]).toEqual([null, 'credits'])
    // The same second without a film that is playing has nothing left to show.
    expect(planPlayback(facts(staged, 111), ms(111))).toBeNull()
  })

  it('comes 650 ms after the last second has begun', () => {
    const evening = facts(staged, 111, { film: { ...watched, positionSeconds: 99.5 } })
    // The look falls right on the change: the plan still stands at 111.6 and is gone at 111.65.
    expect(nextLookMs(evening, ms(111))).toBe(650)
    expect(planPlayback(evening, ms(111.6))).not.toBeNull()
    expect(planPlayback(evening, ms(111.65))).toBeNull()
  })

  it('is taken back when the last clip grows', () => {
    // The clips known at 109 end at 110, so by 112 they are over for somebody without a film.
    expect(isScreeningOver(facts(staged, 109), ms(112))).toBe(true)
    const grown: Rows = [
      ['opening_ceremony', 10],
      ['episode_clip', 60],
      ['episode_clip', 70],
      ['credits', 10],
    ]
    // These rows are a list of their own, so the stage has to be asked for. The clips now last
    // until 140, and 112 - 13 = 99 is an ordinary second again.
    const evening = facts(grown, 112, { hasStage: true })
    expect(isScreeningOver(evening, ms(112))).toBe(false)
    expect(secondAt(evening, 112)).toBe(99)
  })
})

describe('the room is open for words', () => {
  const playing = { state: 'playing', firstFrameObserved: true, positionSeconds: 20 }

  it('from the first picture of a clip until no clip is on', () => {
    // `before` stands for the phase of the last look, because the same report can lead to
    // different answers.
    const phase = (second: number, film: Partial<FilmReport>, before: 'drama' | 'interactive') =>
      displayPhaseOf(facts(staged, second, { film }), ms(second), before)
    // The picture belongs to another film, so it doesn't open the room for this one.
    expect(phase(30, { ...playing, key: 'the film before it' }, 'drama')).toBe('drama')
    expect(phase(30, {}, 'drama')).toBe('drama')
    expect(phase(30, playing, 'drama')).toBe('interactive')
    // Once open, the room stays so through buffering and even an idle player, as long as a clip is
    // on.
    expect(phase(31, { state: 'buffering' }, 'interactive')).toBe('interactive')
    expect(phase(32, {}, 'interactive')).toBe('interactive')
    // A playing film no longer helps when the item is no clip: credits at 111, the ceremony at 5.
    expect(phase(111, playing, 'interactive')).toBe('drama')
    expect(phase(5, playing, 'interactive')).toBe('drama')
    expect(phase(-5, {}, 'drama')).toBe('theater')
    expect(phase(500, {}, 'drama')).toBe('curtain_call')
  })

  it('also where the stream holds the speeches', () => {
    const rows: Rows = [
      ['opening_voice', 10],
      ['episode_clip', 60],
      ['curtain_voice', 10],
    ]
    // Less the delay these are stream seconds 9, 11, 69 and 71, and the clip fills 10–70. So at 72
    // the room is still open, though by the clock the clip ended at 70.
    const phases = [12, 14, 72, 74].map((second) =>
      displayPhaseOf(facts(rows, second, { film: playing }), ms(second), 'drama'),
    )
    expect(phases).toEqual(['drama', 'interactive', 'interactive', 'drama'])
  })
})

it('looks again when the clock alone changes something', () => {
  expect(nextLookMs(facts(staged, -5), ms(-5))).toBe(5000)
  // The second clip begins at 70, which is 40 seconds away.
  expect(nextLookMs(facts(staged, 30), ms(30))).toBe(40_000)
  expect(nextLookMs(facts(staged, 500), ms(500))).toBeNull()
})

// Without a stage the ceremony's 60 seconds are part of the stream and push both clips back; with
// one the first clip begins at 0. The close is the end of the last clip, so the 30 seconds of the
// curtain voice don't count.
it.each([
  [false, [60, 660, 1160], 1160],
  [true, [0, 600, 1100], 1100],
])('lays the clips on the line of the stream (stage: %s)', (hasStage, [first, second, end], closeAtSeconds) => {
  const rows: Rows = [
    ['opening_ceremony', 60],
    ['episode_clip', 600],
    ['episode_clip', 500],
    ['curtain_voice', 30],
  ]
  expect(stitchedTimeline(facts(rows, 0, { hasStage }).state)).toMatchObject({
    episodeIntervals: [
      { startSeconds: first, endSeconds: second },
      { startSeconds: second, endSeconds: end },
    ],
    closeAtSeconds,
  })
})
