import { Refusal, success } from '../../replies'
import type { Routes } from '../../router'
import { inCreation, ROOT, type CreationCall } from '../creation-call'
import { storiesOf, type Manuscript, type Writing } from './story-world'
import { progressOf, requireManuscript, settledWritings } from './writings'

function describeStory({ story, creationTask }: Writing, manuscript: Manuscript) {
  const { telling, storyId, title } = story
  return {
    ...{ kind: 'story', assetId: manuscript.assetId, storyId, title },
    confirmationState: manuscript.confirmedAt ? 'confirmed' : 'unconfirmed',
    ...{ draftSequence: 1, metadataRevision: manuscript.metadataRevision, chapterCount: manuscript.chapters.length },
    summary: `${telling.when}的${telling.where}，${telling.who}把没说出口的话，都放进了${telling.thing}里。`,
    ...{ authorName: '', tags: ['亲情', '回忆'], createdAt: manuscript.finishedAt },
    ...{ reviewState: 'unsubmitted', reviewReason: null, releaseId: null, versionId: null, publishedVersionId: null },
    ...{ coverRef: null, coverMediaId: null, coverUrl: null, manuscriptReview: 'final' },
    ...(creationTask && { creationTaskId: creationTask.id }),
  }
}

export function describeTask(writing: Writing) {
  const { story, taskId, startedAtMs, creationTask, manuscript, isWaitingForPoints } = writing
  const progress = progressOf(writing)
  const stage = isWaitingForPoints ? 'failed' : 'generating'
  const times = { createdAt: new Date(startedAtMs).toISOString(), updatedAt: new Date().toISOString() }
  const plain = { kind: 'generation', storyId: story.storyId, taskId, assetId: manuscript?.assetId ?? null, ...times }
  const state = progress.status === 'queued' ? 'queued' : 'generating'
  if (!creationTask) return { ...plain, state, stage }
  return {
    ...plain,
    ...progress,
    ...{ state: isWaitingForPoints ? 'failed' : state, stage },
    ...{ creationTaskId: creationTask.id, startRequestId: creationTask.startRequestId },
    ...{ publicChatId: creationTask.publicChatId, foregroundStatus: 'ready', title: story.title },
    ...{ canPreview: Boolean(manuscript), canAdopt: Boolean(manuscript), canResume: isWaitingForPoints === true },
    ...(isWaitingForPoints && { errorCode: 'creation_points_required' }),
  }
}

function answerInbox({ creation, account, url }: CreationCall): Response {
  const writings = settledWritings(creation, account.userId)
  const open = writings.filter(({ manuscript }) => !manuscript)
  const stories = writings.flatMap((writing) =>
    writing.manuscript ? [describeStory(writing, writing.manuscript)] : [],
  )
  const start = Number(url.searchParams.get('cursor') ?? 0)
  const end = start + Number(url.searchParams.get('limit') ?? 20)
  const finished = writings.filter(({ manuscript }) => manuscript)
  return success({
    items: stories.slice(start, end),
    activeTasks: open.filter(({ isWaitingForPoints }) => !isWaitingForPoints).map(describeTask),
    attentionTasks: open.filter(({ isWaitingForPoints }) => isWaitingForPoints).map(describeTask),
    completedCreationTaskIds: finished.flatMap(({ creationTask }) => creationTask?.id ?? []),
    nextCursor: end < stories.length ? String(end) : null,
    completionCursor: finished.length > 0 ? `completed-${storiesOf(creation).completedWritings}` : null,
  })
}

function requireTask({ creation, account, params }: CreationCall): Writing {
  const id = decodeURIComponent(params.creationTaskId ?? '')
  const writing = settledWritings(creation, account.userId).find(({ creationTask }) => creationTask?.id === id)
  if (!writing) throw new Refusal(404, 'creation_task_not_found', '任务不存在')
  return writing
}

const describeConfirmation = ({ assetId, confirmedAt, metadataRevision }: Manuscript) => ({
  ...{ assetId, metadataRevision, confirmedAt, state: confirmedAt ? 'confirmed' : 'unconfirmed' },
  ...{ versionId: confirmedAt && `${assetId}-v1`, releaseId: null, publishedVersionId: null },
  ...{ reviewState: 'unsubmitted', reviewReason: null },
})

const inManuscript = (answer: (call: CreationCall, manuscript: Manuscript) => Response) =>
  inCreation((call) => {
    const assetId = decodeURIComponent(call.params.novelId ?? '')
    return answer(call, requireManuscript(call.creation, call.account.userId, assetId).manuscript)
  })

export const inboxRoutes: Routes = {
  [`GET ${ROOT}/story-inbox`]: inCreation(answerInbox),
  [`GET ${ROOT}/creation-tasks/:creationTaskId`]: inCreation((call) => success(describeTask(requireTask(call)))),
  [`POST ${ROOT}/creation-tasks/:creationTaskId/resume`]: inCreation((call) => {
    const writing = requireTask(call)
    if (writing.isWaitingForPoints) {
      delete writing.isWaitingForPoints
      const durationMs = writing.dueAtMs - writing.startedAtMs
      writing.startedAtMs = Date.now()
      writing.dueAtMs = writing.startedAtMs + durationMs
    }
    return success(describeTask(writing))
  }),
  'GET /api/v1/novels/:novelId/confirmation': inManuscript((_call, manuscript) =>
    success(describeConfirmation(manuscript)),
  ),
  'POST /api/v1/novels/:novelId/confirmation': inManuscript(({ body }, manuscript) => {
    if (body.expectedDraftSequence !== 1) throw new Refusal(409, 'version_conflict')
    manuscript.confirmedAt ??= new Date().toISOString()
    return success(describeConfirmation(manuscript))
  }),
}
