/*
 * Keeps the danmaku of each video in the world and answers requests to read, send and switch them
 * off. timelineOf creates a timeline on first use, and history, sending and the event stream then
 * share it. Its items hold samples and sent messages together, while its sent map holds the sent
 * ones alone, in the order that gives events their sequence. keepDanmaku is where messages enter,
 * from the public routes and the developer tool alike, and it wakes the open streams.
 */
import { randomUUID } from 'node:crypto'
import * as v from 'valibot'
import type {
  danmakuHistorySchema,
  danmakuPreferenceSchema,
  danmakuReceiptSchema,
  DanmakuItem,
} from '@/features/consume/danmaku/danmaku-records'
import { nonEmpty } from '@/lib/decode'
import { createListeners } from '@/lib/listeners'
import { readNumber, type EventStream } from './event-streams'
import { sampleDanmaku } from './danmaku-samples'
import { isTalkedOf } from './kept-comments'
import { Refusal, success, type Reply } from './replies'
import { signedIn, type Call, type Routes } from './router'
import type { DanmakuTimeline, World } from './world'

const PAGE_SIZE = 100

/**
 * Returns the one timeline of a video, creating and storing it if there is none. Senders and
 * streams must get the same object, or listeners would not hear of new messages. Samples are made
 * at that first call and not again.
 */
function timelineOf(world: World, videoKey: string): DanmakuTimeline {
  const { danmaku } = world
  // A key such as "r1/episodes/e1" starts with the release id, here "r1".
  const [releaseId = ''] = videoKey.split('/')
  const known = danmaku.get(videoKey) ?? {
    items: isTalkedOf(world, releaseId) ? sampleDanmaku(videoKey) : [],
    sent: new Map(),
    listeners: createListeners(),
  }
  danmaku.set(videoKey, known)
  return known
}

/**
 * Route parameters and the body of the developer tool both go through here, so they reach the same
 * timeline: "r1/episodes/e1" for an episode, "r1/videos/v1" for any other video.
 */
const videoKeyOf = ({ releaseId, episodeId, videoId }: Record<string, string>): string =>
  [releaseId, episodeId ? 'episodes' : 'videos', episodeId ?? videoId].join('/')

/** The danmaku of a window, in the order of the video. The cursor is how many were given before. */
function answerHistory({ world, params, url }: Call): Response {
  const videoKey = videoKeyOf(params)
  const { items, sent } = timelineOf(world, videoKey)
  const [fromMs, toMs] = [readNumber(url, 'fromMs', 0), readNumber(url, 'toMs', Infinity)]
  const start = readNumber(url, 'cursor', 0)
  // A limit above 100 is cut to 100, so a cursor of 100 with a limit of 500 ends at 200.
  const end = start + Math.min(PAGE_SIZE, readNumber(url, 'limit', PAGE_SIZE))
  // Both ends of the window are included. filter makes a new array, so sorting leaves the stored
  // order alone, and messages at the same time stay in the order they arrived.
  const window = items
    .filter(({ playbackMs }) => playbackMs >= fromMs && playbackMs <= toMs)
    .sort((one, other) => one.playbackMs - other.playbackMs)
  // The position for live events is the number of messages sent so far. After two messages it is
  // 2, and a stream that starts there begins with the third, so nothing is missed or repeated
  // between history and stream.
  return success<Reply<typeof danmakuHistorySchema>>({
    items: window.slice(start, end),
    nextCursor: end < window.length ? String(end) : null,
    realtime: { streamId: `danmaku:${videoKey}`, cursorScope: 'vod', afterSequence: sent.size },
  })
}

/**
 * Content needs at least one visible character and has 1 to 40 code points; the dot also refuses
 * line breaks. A home preview names its time differently from an episode or video.
 */
const danmakuSchema = v.object({
  clientMessageId: nonEmpty,
  content: v.pipe(v.string(), v.regex(/\S/), v.regex(/^.{1,40}$/u)),
  position: v.variant('kind', [
    v.object({ kind: v.picklist(['episode', 'video']), playbackMs: v.number() }),
    v.object({ kind: v.literal('home_preview'), previewPositionMs: v.number() }),
  ]),
})

/** The same message is the same danmaku: its answer may have been lost. */
function keepDanmaku(timeline: DanmakuTimeline, messageKey: string, body: unknown): Reply<typeof danmakuReceiptSchema> {
  // Looked up before the body is checked, so a repeat gets the first item back even if its content
  // now differs.
  const known = timeline.sent.get(messageKey)
  if (known) return { danmakuId: known.danmakuId, item: known, deduplicated: true }
  const order = v.safeParse(danmakuSchema, body)
  if (!order.success) throw new Refusal(400, 'validation_error', order.issues[0].message)
  const { content, position } = order.output
  const item: DanmakuItem = {
    danmakuId: randomUUID(),
    playbackMs: Math.max(0, Math.round('playbackMs' in position ? position.playbackMs : position.previewPositionMs)),
    content,
    actorRole: 'audience',
    createdAt: new Date().toISOString(),
  }
  // The item has to be in both collections before the listeners are told, because an open stream
  // reads the sent map as soon as it is woken.
  timeline.items.push(item)
  timeline.sent.set(messageKey, item)
  timeline.listeners.tell()
  return { danmakuId: item.danmakuId, item, deduplicated: false }
}

/**
 * The account is part of the message key, so two people may use the same clientMessageId without
 * getting each other's message.
 */
const answerSend = signedIn(({ world, params, account, body }) =>
  success(
    keepDanmaku(timelineOf(world, videoKeyOf(params)), `${account.userId} ${String(body.clientMessageId)}`, body),
  ),
)

/** The danmaku that were sent here since. */
export function danmakuStream(world: World, videoKey: string): EventStream {
  const { sent, listeners } = timelineOf(world, videoKey)
  // Reads the live map at each call, so later messages appear without a new stream. A Map keeps
  // the order of insertion and nothing here removes entries, so the first message stays sequence
  // 1. Samples are not events.
  const read = () =>
    [...sent.values()].map((payload, index) => ({
      eventId: payload.danmakuId,
      sequence: index + 1,
      kind: 'danmaku.created',
      payload,
    }))
  return { read, listeners }
}

type Preference = Reply<typeof danmakuPreferenceSchema>
/**
 * Given to whoever has not chosen yet, without being stored. Its revision 0 makes the first stored
 * choice revision 1.
 */
const NO_CHOICE: Preference = { enabled: true, revision: 0, updatedAt: null }

export const danmakuRoutes: Routes = {
  'GET /api/v1/releases/:releaseId/episodes/:episodeId/danmaku': answerHistory,
  'GET /api/v1/releases/:releaseId/videos/:videoId/danmaku': answerHistory,
  'POST /api/v1/releases/:releaseId/episodes/:episodeId/danmaku': answerSend,
  'POST /api/v1/releases/:releaseId/videos/:videoId/danmaku': answerSend,

  'GET /api/v1/danmaku/preferences': signedIn(({ world, account }) =>
    success<Preference>(world.danmakuPreferences.get(account.userId) ?? NO_CHOICE),
  ),
  'PUT /api/v1/danmaku/preferences': signedIn(({ world, account, body }) => {
    if (typeof body.enabled !== 'boolean') throw new Refusal(400, 'validation_error')
    const { revision } = world.danmakuPreferences.get(account.userId) ?? NO_CHOICE
    // The revision rises with each accepted request, even if the choice stays the same.
    const choice = { enabled: body.enabled, revision: revision + 1, updatedAt: new Date().toISOString() }
    world.danmakuPreferences.set(account.userId, choice)
    return success<Preference>(choice)
  }),
}

/** Lets another viewer send one: `{ releaseId, episodeId or videoId, content, playbackMs }`. */
export const danmakuTools: Routes = {
  'POST /dev/danmaku': ({ world, body }) => {
    const { playbackMs, content, ...video } = body as Record<string, string>
    // The kind is "episode" for other videos too; the ids taken from the body decide the timeline.
    const position = { kind: 'episode', playbackMs: Number(playbackMs) }
    // A new id each time means that equal texts are kept as separate messages.
    const clientMessageId = randomUUID()
    return success(
      keepDanmaku(timelineOf(world, videoKeyOf(video)), clientMessageId, { clientMessageId, content, position }),
    )
  },
}
