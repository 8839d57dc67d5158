import { randomUUID } from 'node:crypto'
import { ASSET_STAGES } from '@/features/create/project/creation-project'
import { Refusal } from '../../replies'
import type { CreationWorld } from '../creation-world'
import { writeChapters } from './asset-contents'
import { storiesOf, type Story, type Writing } from './story-world'

const WRITING_TAKES_MS = 12_000
const STEPS = ['planning', 'writing', 'writing', 'reviewing', 'revising', 'importing'] as const

export function startWriting(creation: CreationWorld, story: Story, creationTask?: Writing['creationTask']): Writing {
  const world = storiesOf(creation)
  const { writings, nextWritingFails: isDoomed } = world
  const running = writings.find((writing) => writing.story === story && !writing.manuscript && !hasFailed(writing))
  if (running) return running
  const startedAtMs = Date.now()
  const writing: Writing = {
    ...{ taskId: randomUUID(), story, startedAtMs, dueAtMs: startedAtMs + WRITING_TAKES_MS * creation.pace },
    ...{ earlierRevisions: 0, isDoomed, ...(creationTask && { creationTask }) },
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
    if (writing.manuscript || writing.isWaitingForPoints || writing.isDoomed || writing.dueAtMs > Date.now()) continue
    writing.manuscript = {
      assetId: `novel-${writing.story.storyId}`,
      chapters: writeChapters(writing.story.telling),
      finishedAt: new Date(writing.dueAtMs).toISOString(),
      ...{ confirmedAt: null, metadataRevision: 1 },
    }
    world.completedWritings += 1
  }
  return [...own].reverse()
}

export const hasFailed = ({ isDoomed, dueAtMs }: Writing): boolean => isDoomed === true && dueAtMs <= Date.now()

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
  const share = (Date.now() - startedAtMs) / Math.max(1, dueAtMs - startedAtMs)
  const step = isWaitingForPoints ? 1 : Math.min(STEPS.length - 1, Math.floor(share * STEPS.length))
  const activity = STEPS[step] ?? 'planning'
  const productStage = activity === 'planning' ? 'planning' : activity === 'importing' ? 'delivering' : 'creating'
  const status = isWaitingForPoints ? 'action_required' : step === 0 ? 'queued' : 'running'
  return { activity, productStage, status, revision: earlierRevisions + step + 1 } as const
}

/** Goes on from the start, as if nothing had happened. */
export function resumeWriting(writing: Writing): void {
  writing.earlierRevisions = progressOf(writing).revision
  delete writing.isWaitingForPoints
  const durationMs = writing.dueAtMs - writing.startedAtMs
  writing.startedAtMs = Date.now()
  writing.dueAtMs = writing.startedAtMs + durationMs
}

export function requireManuscript(creation: CreationWorld, ownerId: string, assetId: string) {
  const writing = settledWritings(creation, ownerId).find(({ manuscript }) => manuscript?.assetId === assetId)
  if (!writing?.manuscript) throw new Refusal(404, 'asset_not_found', '故事不可用或已不存在')
  return { writing, manuscript: writing.manuscript }
}

export const isReadyToWrite = ({ project }: Story): boolean =>
  ASSET_STAGES.every((stage) => project?.assets[stage]?.status === 'confirmed')
