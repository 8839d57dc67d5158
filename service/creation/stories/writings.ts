/*
 * Runs the writing of stories by the clock, without timers: a writing notes when it is due, and
 * its state is worked out when somebody asks. startWriting adds it to the world, and
 * settledWritings turns those that are due into manuscripts, so statusOf and progressOf report
 * completion only after it has run. Failure is decided at the start but shows only at the due
 * time.
 */
import { randomUUID } from 'node:crypto'
import { ASSET_STAGES } from '@/features/create/project/creation-project'
import type { CreationWorld } from '../creation-world'
import { writeChapters } from './asset-contents'
import { newManuscript } from './manuscript'
import { storiesOf, type Story, type Writing } from './story-world'
import { summaryOf } from './telling'

const WRITING_TAKES_MS = 12_000
/**
 * Each step takes a sixth of the time; "writing" stands here twice and so lasts for two of them.
 */
const STEPS = ['planning', 'writing', 'writing', 'reviewing', 'revising', 'importing'] as const

/** The one writing of a story. Only what has failed can be begun again. */
export const writingOf = (creation: CreationWorld, story: Story): Writing | undefined =>
  storiesOf(creation).writings.find((writing) => writing.story === story && !hasFailed(writing))

/** A second order finds what the first has begun. */
export function startWriting(creation: CreationWorld, story: Story, creationTask?: Writing['creationTask']): Writing {
  const world = storiesOf(creation)
  const { writings, nextWritingFails: isDoomed } = world
  const first = writingOf(creation, story)
  // Returns before nextWritingFails is reset, so that a planned failure waits for a writing that
  // really begins.
  if (first) return first
  const startedAtMs = Date.now()
  const writing: Writing = {
    taskId: randomUUID(),
    story,
    startedAtMs,
    dueAtMs: startedAtMs + WRITING_TAKES_MS * creation.pace,
    earlierRevisions: 0,
    isDoomed,
    ...(creationTask && { creationTask }),
  }
  world.nextWritingFails = false
  writings.push(writing)
  return writing
}

/** All writings as they stand by now, the newest first. */
export function settledWritings(creation: CreationWorld, ownerId: string): Writing[] {
  const world = storiesOf(creation)
  const own = world.writings.filter(({ story }) => story.ownerId === ownerId)
  for (const writing of own) {
    // Skips what has its manuscript already, so that none is made twice, and what waits for
    // points, is doomed or isn't due.
    if (writing.manuscript || writing.isWaitingForPoints || writing.isDoomed || writing.dueAtMs > Date.now()) continue
    const { story, dueAtMs, creationTask } = writing
    const { storyId, title, telling } = story
    // The time of finishing is the due time, not the moment of asking, so it doesn't depend on
    // when somebody looks.
    writing.manuscript = newManuscript({
      assetId: `novel-${storyId}`,
      ownerId,
      storyId,
      title,
      intro: summaryOf(telling),
      chapters: writeChapters(telling),
      finishedAt: new Date(dueAtMs).toISOString(),
      ...(creationTask && { creationTaskId: creationTask.id }),
    })
    world.manuscripts.push(writing.manuscript)
    world.completedWritings += 1
  }
  return [...own].reverse()
}

/**
 * Until its due time a doomed writing looks like any running one.
 */
export const hasFailed = ({ isDoomed, dueAtMs }: Writing): boolean => isDoomed === true && dueAtMs <= Date.now()

export function statusOf(writing: Writing): 'running' | 'done' | 'failed' {
  if (writing.manuscript) return 'done'
  return hasFailed(writing) ? 'failed' : 'running'
}

/** From the first plan to the last check. The revision grows with it. */
export function progressOf(writing: Writing) {
  const { startedAtMs, dueAtMs, manuscript, isWaitingForPoints, earlierRevisions } = writing
  if (manuscript) {
    return {
      activity: 'completed',
      productStage: 'completed',
      status: 'completed',
      revision: earlierRevisions + STEPS.length + 1,
    } as const
  }
  // The lower bound of 1 keeps a pace of 0 from dividing by zero. After 5 of 12 seconds the share
  // is about 0.42, times 6 gives step 2, so the activity is "writing" and the revision 3.
  const share = (Date.now() - startedAtMs) / Math.max(1, dueAtMs - startedAtMs)
  // Capped at the last step, since time goes on after the due time while no manuscript has been
  // made.
  const step = isWaitingForPoints ? 1 : Math.min(STEPS.length - 1, Math.floor(share * STEPS.length))
  const activity = STEPS[step] ?? 'planning'
  const productStage = activity === 'planning' ? 'planning' : activity === 'importing' ? 'delivering' : 'creating'
  const running = step === 0 ? 'queued' : 'running'
  const status = isWaitingForPoints ? 'action_required' : hasFailed(writing) ? 'failed' : running
  return { activity, productStage, status, revision: earlierRevisions + step + 1 } as const
}

/** Goes on from the start, as if nothing had happened. */
export function resumeWriting(writing: Writing): void {
  // Must be read before the flag and the times change, as it depends on both. A first wait has
  // revision 2, so the new start counts from 3 and the revision doesn't fall back.
  writing.earlierRevisions = progressOf(writing).revision
  delete writing.isWaitingForPoints
  const durationMs = writing.dueAtMs - writing.startedAtMs
  writing.startedAtMs = Date.now()
  writing.dueAtMs = writing.startedAtMs + durationMs
}

/**
 * A story without a project isn't ready, because a missing status isn't "confirmed".
 */
export const isReadyToWrite = ({ project }: Story): boolean =>
  ASSET_STAGES.every((stage) => project?.assets[stage]?.status === 'confirmed')
