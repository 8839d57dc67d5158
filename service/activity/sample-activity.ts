/*
 * Makes the activity that one sample viewer starts with: places in works, marks, and comments that
 * others don't see. All works, also those that are gone, are put into one mixed order, and a
 * work's index in it decides its place, its time and whether it is marked. Adding a work to the
 * catalogue can therefore shift all of these.
 */
import { dramas } from '../catalogue/dramas'
import { earlierDramas } from '../catalogue/earlier-dramas'
import { finishedDramas } from '../catalogue/finished-dramas'
import { privateStory, stories } from '../catalogue/stories'
import { createDeck, createRandom } from '../chance'
import { findSamplePerson } from '../people'
import type { KeptComment, ReadingProgress } from '../kept-activity'

/** Somebody who watches a lot, and talks about it. */
const VIEWER = findSamplePerson('heqingshan')?.userId ?? ''
const MINUTE_MS = 60_000

const delisted = finishedDramas.filter(({ stage }) => stage === 'delisted').map(({ drama }) => drama.releaseId)
/** Works that were there once. */
const GONE = ['gone-1', 'gone-2', 'gone-3', 'gone-4', ...delisted, privateStory.releaseId]
/**
 * The episode and chapter counts set the range for the places made up in placeIn.
 */
const watched = new Map([...dramas, ...earlierDramas].map(({ releaseId, episodeCount }) => [releaseId, episodeCount]))
const read = new Map(stories.map(({ releaseId, chapterCount }) => [releaseId, chapterCount]))

/** In the same mixed order after every restart. */
const mixed: readonly string[] = (() => {
  const all = [...watched.keys(), ...read.keys(), ...GONE]
  // Another seed would give works another index, and with it other places, times and marks.
  const next = createDeck(all, createRandom(7))
  return all.map(next)
})()

/** Older readers told only the number of the chapter. */
function placeIn(releaseId: string, index: number): Pick<ReadingProgress, 'componentId' | 'lastPosition'> {
  const chapters = read.get(releaseId)
  // Here the position is a chapter number from 1: index 5 in a story of 4 chapters gives 2.
  if (chapters && index % 2) return { componentId: 'novel', lastPosition: 1 + (index % chapters) }
  // Here the position lies between 0 and 10000 within one chapter. Index 8 in a story of 5
  // chapters gives chapter 4 and 10960 % 10001 = 959.
  if (chapters) return { componentId: `${releaseId}-c${1 + (index % chapters)}`, lastPosition: (index * 1370) % 10_001 }
  // An id that neither map knows counts as having one episode, so it gets e1. Positions run from 3
  // to 91.
  return {
    componentId: `${releaseId}-e${1 + (index % (watched.get(releaseId) ?? 1))}`,
    lastPosition: 3 + (index % 9) * 11,
  }
}

/** Several works on each of the last days. */
export const sampleProgress = (): Map<string, ReadingProgress> =>
  new Map(
    mixed.map((releaseId, index) => {
      const place = placeIn(releaseId, index)
      // Index 0 lies 25 minutes back, index 8 lies 25 + 1520 + 17 = 1562. Neighbours are at least
      // 190 - 6 × 17 = 88 minutes apart, so a higher index is older.
      const updatedAt = new Date(Date.now() - (25 + index * 190 + (index % 7) * 17) * MINUTE_MS).toISOString()
      // Revisions fall along with the times, as the history compares both. The oldest has 1, just
      // above the 0 that stands for a history never cleared.
      const numbers = { clientSequence: 0, revision: mixed.length - index }
      return [
        [VIEWER, releaseId, place.componentId].join(' '),
        { userId: VIEWER, releaseId, ...place, updatedAt, ...numbers },
      ]
    }),
  )

/** Of so many works, one is liked or kept. */
export const sampleMarks = (every: number): Set<string> =>
  new Set(mixed.filter((_, index) => index % every === 0).map((releaseId) => `${VIEWER} ${releaseId}`))

/**
 * One comment for each work at most, since its id is built from the release id alone.
 */
const UNSEEN: Readonly<Record<string, Pick<KeptComment, 'state' | 'kind' | 'body'>[]>> = {
  'drama-umbrella': [{ state: 'deleted', kind: 'basic', body: '' }],
  'drama-night-train': [{ state: 'hidden', kind: 'drama_review', body: '加微信看全集' }],
}

/** Comments that only their authors can still see. */
export const unseenComments = (releaseId: string): KeptComment[] =>
  (UNSEEN[releaseId] ?? []).map((comment) => ({
    ...comment,
    commentId: `cm-unseen-${releaseId}`,
    releaseId,
    authorId: VIEWER,
    rating: comment.kind === 'drama_review' ? 4 : null,
    createdAt: '2026-12-20T04:05:00.000Z',
  }))
