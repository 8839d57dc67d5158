/*
 * Fills the inbox of a sample user with invented threads: chats with friends of differing length
 * and age, unread messages, a picture, two threads in the older form and one from a stranger.
 * Times are counted back from now, so the threads look recent whenever they are written. The
 * helper talk writes a chat that has been read, and add puts newer messages from the other person
 * after it.
 */
import { ENVIRONMENT_ORIGINS } from '@/lib/environments'
import { works } from '../../catalogue/works'
import { hasSamples } from '../../people'
import { relatedTo } from '../../relationships'
import type { World } from '../../world'
import { neighbourhood } from '../neighbourhood'
import type { Thread } from './kept-thread'
import { smallTalk } from './small-talk'
import { findThread, markRead, say, textOf, type Words } from './threads'

const MINUTE_MS = 60_000
const DAY_MS = 1440 * MINUTE_MS

/** A work as the share panel sends it to a friend: its name, and below it the link. */
function linkToWork(place: number): string {
  // The remainder keeps the place inside the list, so a number past its end starts again from the
  // front.
  const work = works[place % works.length]
  return `${work?.title}\n${ENVIRONMENT_ORIGINS.test.share}/pages/h5/share-page?id=${work?.releaseId}`
}

/** Who has samples finds some threads, each with something of its own. They are written when they are first asked for. */
export function writeSampleThreads(world: World, userId: string): void {
  // The mark is set before anything is written, so a later call returns here instead of writing
  // the same messages twice.
  if (world.hasThreads.has(userId) || !hasSamples(userId)) return
  world.hasThreads.add(userId)
  // Sample people write to each other by hand.
  const friends = relatedTo(world, userId, 'friends').filter(({ userId: id }) => !world.signedInOnce.has(id))
  const others = friends.filter(({ isCreator }) => !isCreator)
  const now = Date.now()

  // Writes question and answer in pairs, so messages should be even: 600 gives 300 pairs. Starting
  // 40 days ago with 90 minutes between them, the last is 599 steps on, about two and a half days
  // ago. Without a friend at that place nothing is written.
  const talk = (place: number, messages: number, startMs: number, stepMs: number): Thread | undefined => {
    const friend = others[place]
    if (!friend) return undefined
    const thread = findThread(world, userId, friend.userId)
    const lines = smallTalk(place + 1)
    for (let message = 0; message < messages; message += 2) {
      const [question, answer] = lines.next().value ?? ['在吗', '在']
      const atMs = now - startMs + message * stepMs
      say(thread, friend.userId, textOf(question), atMs)
      say(thread, userId, textOf(answer), atMs + stepMs)
    }
    // Reads as far as the chat goes; what add appends afterwards lies beyond the mark and counts
    // as unread.
    markRead(thread, userId, messages)
    return thread
  }
  const add = (thread: Thread | undefined, agoMs: number, ...words: Words[]): void => {
    const other = thread?.participantIds.find((id) => id !== userId)
    // Several words are put 20 seconds apart in the order given, and a thread that talk couldn't
    // make is passed over.
    words.forEach((one, place) => thread && other && say(thread, other, one, now - agoMs + place * 20_000))
  }

  talk(0, 600, 40 * DAY_MS, 90 * MINUTE_MS)
  add(talk(1, 4, 3 * DAY_MS, MINUTE_MS), 8 * MINUTE_MS, textOf('这部你一定要看'), textOf(linkToWork(0)))
  const picture = { kind: 'image', text: null, mediaId: 'sample-picture', inviteCapabilityId: null } as Words
  add(talk(2, 6, 2 * DAY_MS, 3 * MINUTE_MS), 50 * MINUTE_MS, picture, textOf('今天的云，像不像第二集的天空'))
  const [older, unknown] = [talk(3, 2, 9 * DAY_MS, MINUTE_MS), talk(4, 2, 20 * DAY_MS, MINUTE_MS)]
  if (older) older.peer = 'missing'
  if (unknown) unknown.peer = 'unknown'
  talk(5, 8, DAY_MS, 5 * MINUTE_MS)

  // The stranger is the fifteenth neighbour; with a shorter list, or if that is the user, no such
  // thread is written.
  const [stranger] = neighbourhood.slice(14)
  if (!stranger || stranger.userId === userId) return
  const thread = findThread(world, userId, stranger.userId)
  say(
    thread,
    stranger.userId,
    textOf('你好，我在旧书里找到一张电影票，票根上写着你剧里的名字。'),
    now - 5 * 60 * MINUTE_MS,
  )
}
