/*
 * Tests the functions that choose the room's screen, its status text and the place of its film,
 * together with the author's last minute, the opening countdown and the program rows. factsOf
 * fills in a complete set of facts from a few changes and derives the scene from the resulting
 * state, so these cases cover the step from state to scene as well.
 */
import { expect, it } from 'vitest'
import { createLiveSessionState, type LiveSessionState } from '../live/live-session'
import { sceneForLiveState } from '../live/scenes'
import { programRowsOf } from './program-list'
import { filmPlaceOf, isCreatorReady, roomScreenOf, roomStatusOf, type RoomFacts } from './room-view'
import { openingCountdownText } from './use-opening-countdown'

const NOW = '2026-12-24T12:00:00Z'

function factsOf(changes: Partial<LiveSessionState>, itemType = '', more: Partial<RoomFacts> = {}): RoomFacts {
  const item = { programItemId: 'item-1', type: itemType, durationSeconds: 60, sequence: 1, revision: 1 }
  const film = { mediaId: 'film', mediaGeneration: 1, deliveryId: 'd1' }
  // An empty itemType stands for a program with no current item.
  const currentItem = itemType ? { ...item, ...film, itemStartAt: NOW, itemEndAt: NOW, offsetSeconds: 0 } : null
  // `changes` are spread last and can replace any default, currentItem included; the scene is then
  // worked out from the merged state.
  const state = { ...createLiveSessionState('p1'), connected: true, serverNow: NOW, currentItem, ...changes }
  const nothing = {
    hasCeremony: false,
    isHeld: false,
    isSignedIn: true,
    isOffline: false,
    hasFilm: false,
    canPlayMedia: true,
  }
  return { state, scene: sceneForLiveState(state), ...nothing, ...more }
}
const live = { serverState: 'live' } as const
const stage = { stagePresentation: true } as const

// The second row sets isHeld and hasCeremony together to show that the held theater wins. In the
// last one the ceremony scene has come but hasCeremony is still false, so there is no screen yet.
it.each([
  ['the theater before the start', factsOf({ serverState: 'scheduled' }), 'theater'],
  [
    'the theater for who has just sat down',
    factsOf(live, 'episode_clip', { isHeld: true, hasCeremony: true }),
    'theater',
  ],
  [
    'a speech that somebody still hears',
    factsOf({ ...live, ...stage }, 'episode_clip', { hasCeremony: true }),
    'ceremony',
  ],
  ['the film', factsOf(live, 'episode_clip'), 'live'],
  ['the thanks without a stage', factsOf({ serverState: 'ended' }), 'curtain-call'],
  ['the stage when all is over', factsOf({ serverState: 'ended', ...stage }), 'ended-stage'],
  ['no screen while the speech is on its way', factsOf({ ...live, ...stage }, 'opening_ceremony'), null],
])('shows %s', (_name, facts, screen) => {
  expect(roomScreenOf(facts)).toBe(screen)
})

// The rows also fix what outranks what: being offline replaces the session's message, a missing
// sign-in comes before it, and a cancelled premiere offers no 'enter-again' because trying again
// cannot help.
it.each([
  [factsOf({ connected: false }), '正在进入首映礼放映厅…', undefined, ['exit']],
  [factsOf({ connected: false, message: '没有连接' }), '暂时无法进入放映厅', '没有连接', ['enter-again', 'exit']],
  [
    factsOf({ connected: false, message: '没有连接' }, '', { isOffline: true }),
    '暂时无法进入放映厅',
    '网络异常，恢复后会自动继续',
    ['enter-again', 'exit'],
  ],
  [factsOf({ serverState: 'cancelled' }), '暂时无法进入放映厅', '这场首映礼已取消', ['exit']],
  [
    factsOf({ connected: false, message: '等待身份' }, '', { isSignedIn: false }),
    '暂时无法进入放映厅',
    '登录后即可进入放映厅',
    ['sign-in', 'exit'],
  ],
  [factsOf({ ...live, ...stage }, 'credits'), '正在准备故事余韵', undefined, ['refresh', 'exit']],
])('says why there is nothing to see, and leads on (%#)', (facts, title, text, actions) => {
  // A row without a text leaves the text unchecked.
  expect(roomStatusOf(facts)).toMatchObject({ title, actions, ...(text && { text }) })
})

it('lays no film under a speech, and fills the screen with a clip alone', () => {
  // A clip's scene always has a film, yet canPlayMedia set to false still takes it away.
  expect(filmPlaceOf(factsOf(live, 'episode_clip', { canPlayMedia: false }))).toBeNull()
  expect(filmPlaceOf(factsOf(live, 'episode_clip'))).toEqual({ fit: 'cover' })
  // Without a stage only 'episode_clip' covers the screen; other items are contained.
  expect(filmPlaceOf(factsOf(live, 'promo'))).toEqual({ fit: 'contain' })
  expect(filmPlaceOf(factsOf({ serverState: 'scheduled' }))).toBeNull()
})

it('gives the author the last minute before a premiere without a stage', () => {
  const openingCopy = { creatorDisplayName: '林晚', creatorWords: '谢谢你们来。' }
  const isOn = (changes: Partial<LiveSessionState>) =>
    isCreatorReady({ ...factsOf({ serverState: 'scheduled', openingCopy }).state, ...changes }, 'theater', false)
  // Exactly 60 seconds remain, and the upper bound is inclusive; with 61 in the next line it is
  // still too early.
  expect(isOn({ effectiveStartAt: '2026-12-24T12:01:00Z' })).toBe(true)
  expect(isOn({ effectiveStartAt: '2026-12-24T12:01:01Z' })).toBe(false)
  expect(isOn({ effectiveStartAt: '2026-12-24T12:00:30Z', ...stage })).toBe(false)
  // Words are trimmed before they count, so a single space is the same as having none.
  expect(isOn({ effectiveStartAt: '2026-12-24T12:00:30Z', openingCopy: { ...openingCopy, creatorWords: ' ' } })).toBe(
    false,
  )
})

// 90 seconds read as 2 minutes, and 61 minutes as 2 hours: hours are rounded up, not to the
// nearest.
it.each([
  [45, '距开场 00:45'],
  [90, '距开场 2 分钟'],
  [61 * 60, '距开场 2 小时'],
  [0, '首映礼已到开场时间'],
  [Number.NaN, '开场时间待确认'],
])('counts %s seconds down as "%s"', (seconds, text) => {
  expect(openingCountdownText(seconds * 1000)).toBe(text)
})

it('lists the program by clocks in Shanghai', () => {
  const item = { programItemId: 'i', sequence: 1, revision: 1, mediaId: 'm', mediaGeneration: 1, deliveryId: 'd' }
  const program = [
    { ...item, type: 'promo', durationSeconds: 59 },
    { ...item, type: 'episode_clip', durationSeconds: 150 },
    { ...item, type: 'quiz', durationSeconds: 90 },
  ]
  // The start is 20:00:01 in Shanghai. Adding 59 seconds gives 20:01:00, and 150 more give
  // 20:03:30, shown as 20:03 because seconds are cut off, not rounded.
  const rows = programRowsOf(program, '2026-12-24T12:00:01Z').map(({ time, label, duration }) => [
    time,
    label,
    duration,
  ])
  expect(rows).toEqual([
    ['20:00', '宣传片', '59 秒'],
    ['20:01', '正片', '3 分钟'],
    ['20:03', 'quiz', '2 分钟'],
  ])
  expect(programRowsOf(program, null)[0]?.time).toBe('--:--')
})
