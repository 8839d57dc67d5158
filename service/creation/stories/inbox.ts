import { Refusal, success } from '../../replies'
import type { Routes } from '../../router'
import { inCreation, ROOT, type CreationCall } from '../creation-call'
import { requirePoints } from '../creation-points'
import { storiesOf, type Manuscript, type Story, type Writing } from './story-world'
import { hasFailed, progressOf, requireManuscript, resumeWriting, settledWritings } from './writings'

const STORY_TAGS = ['亲情', '回忆']
const summaryOf = ({ telling: { when, where, who, thing } }: Story): string =>
  `${when}的${where}，${who}把没说出口的话，都放进了${thing}里。`

function describeStory({ story, creationTask }: Writing, manuscript: Manuscript) {
  const { storyId, title } = story
  return {
    ...{ kind: 'story', assetId: manuscript.assetId, storyId, title },
    confirmationState: manuscript.confirmedAt ? 'confirmed' : 'unconfirmed',
    ...{ draftSequence: 1, metadataRevision: manuscript.metadataRevision, chapterCount: manuscript.chapters.length },
    summary: summaryOf(story),
    ...{ authorName: '', tags: STORY_TAGS, createdAt: manuscript.finishedAt },
    ...{ reviewState: 'unsubmitted', reviewReason: null, releaseId: null, versionId: null, publishedVersionId: null },
    ...{ coverRef: null, coverMediaId: null, coverUrl: null, manuscriptReview: 'final' },
    ...(creationTask && { creationTaskId: creationTask.id }),
  }
}

export function describeTask(writing: Writing) {
  const { story, taskId, startedAtMs, creationTask, manuscript, isWaitingForPoints } = writing
  const progress = progressOf(writing)
  const isHalted = isWaitingForPoints === true || hasFailed(writing)
  const stage = isHalted ? 'failed' : 'generating'
  const times = { createdAt: new Date(startedAtMs).toISOString(), updatedAt: new Date().toISOString() }
  const plain = { kind: 'generation', storyId: story.storyId, taskId, assetId: manuscript?.assetId ?? null, ...times }
  const running = progress.status === 'queued' ? 'queued' : 'generating'
  const state = isHalted ? 'failed' : running
  if (!creationTask) return { ...plain, state, stage }
  return {
    ...plain,
    ...progress,
    ...{ state, stage },
    ...{ creationTaskId: creationTask.id, startRequestId: creationTask.startRequestId },
    ...{ publicChatId: creationTask.publicChatId, foregroundStatus: 'ready', title: story.title },
    ...{ canPreview: Boolean(manuscript), canAdopt: Boolean(manuscript), canResume: isWaitingForPoints === true },
    ...(isWaitingForPoints && { errorCode: 'creation_points_required' }),
  }
}

function answerInbox({ creation, account, url }: CreationCall): Response {
  const writings = settledWritings(creation, account.userId)
  const tasks = writings.filter(({ manuscript }) => !manuscript).map(describeTask)
  const stories = writings.flatMap((writing) =>
    writing.manuscript ? [describeStory(writing, writing.manuscript)] : [],
  )
  const start = Number(url.searchParams.get('cursor') ?? 0)
  const end = start + Number(url.searchParams.get('limit') ?? 20)
  const finished = writings.filter(({ manuscript }) => manuscript)
  return success({
    items: stories.slice(start, end),
    activeTasks: tasks.filter(({ state }) => state !== 'failed'),
    attentionTasks: tasks.filter(({ state }) => state === 'failed'),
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

/** A story for its teller to edit. */
const describeDraft = ({ assetId, chapters, metadataRevision }: Manuscript, { story }: Writing) => ({
  ...{ assetId, draftSequence: 1, metadataRevision, chapterIds: chapters.map((_chapter, index) => String(index + 1)) },
  metadata: { storyId: story.storyId, title: story.title, authorName: '', tags: STORY_TAGS, intro: summaryOf(story) },
})

const inManuscript = (answer: (call: CreationCall, manuscript: Manuscript, writing: Writing) => Response) =>
  inCreation((call) => {
    const assetId = decodeURIComponent(call.params.novelId ?? '')
    const { manuscript, writing } = requireManuscript(call.creation, call.account.userId, assetId)
    return answer(call, manuscript, writing)
  })

const RESUME_POINTS = 300

/** A task that goes on already is told again: the first answer may have been lost. */
function answerResume(call: CreationCall): Response {
  const writing = requireTask(call)
  if (writing.isWaitingForPoints) {
    if (call.body.expectedRevision !== progressOf(writing).revision) throw new Refusal(409, 'version_conflict')
    requirePoints(call.creation, { requiredPoints: RESUME_POINTS, comparison: 'gte', mode: 'resume' })
    resumeWriting(writing)
  }
  return success(describeTask(writing))
}

export const inboxRoutes: Routes = {
  [`GET ${ROOT}/story-inbox`]: inCreation(answerInbox),
  [`GET ${ROOT}/creation-tasks/:creationTaskId`]: inCreation((call) => success(describeTask(requireTask(call)))),
  [`POST ${ROOT}/creation-tasks/:creationTaskId/resume`]: inCreation(answerResume),
  'GET /api/v1/novels/:novelId': inManuscript((_call, manuscript, writing) =>
    success(describeDraft(manuscript, writing)),
  ),
  'GET /api/v1/novels/:novelId/confirmation': inManuscript((_call, manuscript) =>
    success(describeConfirmation(manuscript)),
  ),
  'POST /api/v1/novels/:novelId/confirmation': inManuscript(({ body }, manuscript) => {
    if (body.expectedDraftSequence !== 1) throw new Refusal(409, 'version_conflict')
    manuscript.confirmedAt ??= new Date().toISOString()
    return success(describeConfirmation(manuscript))
  }),
}
