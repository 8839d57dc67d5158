/*
 * Keeps where each user stopped, with one entry for each user, release and component. Two numbers
 * order the entries: the phone's sequence decides whether a report is newer than the known one for
 * the same component, and the service's revision tells which entry of a release was written last.
 * Reading a release returns the entry with the highest revision.
 */
import * as v from 'valibot'
import { progressBodySchema } from '@/features/consume/player/progress-body'
import { Refusal, success } from './replies'
import { signedIn, type Routes } from './router'
import type { ReadingProgress } from './kept-activity'
import type { World } from './world'

/** Where somebody stopped in a drama or a story. */
const findProgress = ({ readingProgress }: World, userId: string, releaseId: string) =>
  [...readingProgress.values()]
    .filter((progress) => progress.userId === userId && progress.releaseId === releaseId)
    .reduce<ReadingProgress | undefined>(
      (latest, progress) => (latest && latest.revision > progress.revision ? latest : progress),
      undefined,
    )

export const readingProgressRoutes: Routes = {
  /** Reports may overtake each other; an older one changes nothing. */
  'POST /api/v1/reading-progress': signedIn(({ world, account, body }) => {
    const report = v.safeParse(progressBodySchema, body)
    if (!report.success) throw new Refusal(400, 'validation_error', report.issues[0].message)
    const {
      release_id: releaseId,
      component_id: componentId,
      position,
      client_sequence: clientSequence,
    } = report.output
    const { userId } = account
    // The component is part of the key, so a report for one episode or chapter is not held back by
    // the sequence of another.
    const key = [userId, releaseId, componentId].join(' ')
    const known = world.readingProgress.get(key)
    // An equal sequence counts as old, so a report sent twice gets the same revision. With
    // sequence 5 known, 4 and 5 change nothing and 6 is taken.
    if (known && known.clientSequence >= clientSequence) return success({ data: { revision: known.revision } })
    // One more than the highest revision of all users, so the newest entry has the highest. The 0
    // makes the first revision 1 while the map is empty.
    const revision = 1 + Math.max(0, ...Array.from(world.readingProgress.values(), (progress) => progress.revision))
    const updatedAt = new Date().toISOString()
    const progress = { userId, releaseId, componentId, lastPosition: position, updatedAt, clientSequence, revision }
    world.readingProgress.set(key, progress)
    return success({ data: { revision } })
  }),

  'GET /api/v1/reading-progress': signedIn(({ world, account, url }) => {
    const progress = findProgress(world, account.userId, url.searchParams.get('release_id') ?? '')
    // Having no progress is a normal answer, not a 404.
    if (!progress) return success({ data: null })
    const { releaseId, componentId, lastPosition, updatedAt, clientSequence } = progress
    return success({ data: { releaseId, componentId, lastPosition, updatedAt, clientSequence } })
  }),
}

/** Where everybody stopped since the start. Sample places were never told by a phone, and have no number. */
export const readingProgressTools: Routes = {
  'GET /dev/reading-progress': ({ world }) =>
    success([...world.readingProgress.values()].filter(({ clientSequence }) => clientSequence > 0)),
}
