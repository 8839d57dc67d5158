/*
 * Plays an audience that isn't there. pace sets a timer that calls sendSomething, which picks
 * kind, name and words from the number of events so far, so the same history gives the same
 * choice. addDanmaku also serves real people: it writes the event if a clip is running and returns
 * null if not.
 */
import { randomUUID } from 'node:crypto'
import { addEvent, placeAt, type Evening } from './evening'

const WORDS = ['前排就座', '这雨下得真应景', '这个眼神！', '谁在切洋葱', '配乐太会了', '谢谢主创', '泪目', '二刷预定']
const NAMES = ['小满', '阿远', '南枝', '一颗话梅', '周末愉快']
const KINDS = ['danmaku', 'flower', 'comment', 'applause']

const oneOf = (all: readonly string[], count: number): string => all[count % all.length] ?? ''

/** Lets an audience send so many things a second, one after the other of each kind. */
export function pace(evening: Evening, perSecond: number): void {
  // An evening has one crowd at most, so the old timer stops first; a pace of 0 does no more than
  // that.
  clearInterval(evening.crowd)
  if (!perSecond) return
  const crowd = setInterval(() => {
    if (placeAt(evening, Date.now()).state === 'ended') clearInterval(evening.crowd)
    else sendSomething(evening)
  }, 1000 / perSecond)
  // A window's timers, which tests may leave this with, are numbers.
  if (typeof crowd === 'object') crowd.unref()
  evening.crowd = crowd
}

export function sendSomething(evening: Evening, agoMs = 0): void {
  const count = evening.events.length
  // Words move on once all kinds had their turn. With 8 events so far the kind is 8 % 4 = 0,
  // danmaku, the words are number 2 and the name is number 3.
  const [content, name] = [oneOf(WORDS, Math.floor(count / KINDS.length)), oneOf(NAMES, count)]
  const kind = oneOf(KINDS, count)
  const words = { content, actorRole: 'audience', actorDisplayName: name } as const
  const isFlying = kind === 'danmaku' && addDanmaku(evening, words, agoMs)
  // Without a film the danmaku becomes a flower below. Some event has to be added, or the count
  // would stand still and the same choice come back.
  if (isFlying) return
  if (kind === 'comment') addEvent(evening, 'premiere.comment', { content, actorLabel: name, actorAvatarUrl: null })
  else addEvent(evening, kind === 'applause' ? 'premiere.applause' : 'premiere.flower', {})
}

interface Words {
  content: string
  actorRole: 'audience' | 'creator'
  actorDisplayName: string
}

/** Danmaku fly over a film, so there are none without one. */
export function addDanmaku(evening: Evening, words: Words, agoMs = 0) {
  const nowMs = Date.now()
  const { row } = placeAt(evening, nowMs)
  // Also null when no row is running at all.
  if (row?.item.type !== 'episode_clip') return null
  const danmaku = {
    ...words,
    danmakuId: randomUUID(),
    programItemId: row.item.programItemId,
    programOffsetMs: nowMs - row.startMs,
    occurredAt: new Date(nowMs - agoMs).toISOString(),
  }
  addEvent(evening, 'premiere.danmaku', danmaku)
  return danmaku
}
