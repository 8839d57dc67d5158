/*
 * Shows a signed-in person their manuscripts and the writing tasks behind them, and lets them
 * adopt a manuscript or resume a halted task. Writings and manuscripts are looked up by the
 * account's user id, and the describe functions turn them into the shapes that clients read. The
 * same manuscript has several views: a card in the inbox, a draft to edit, a confirmation and a
 * production version. They treat a release that has gone offline differently, so a change to one
 * view doesn't carry over to the others.
 */
import { Refusal, success } from '../../replies'
import type { Routes } from '../../router'
import { inCreation, ROOT, type CreationCall } from '../creation-call'
import { requirePoints } from '../creation-points'
import type { Manuscript } from './manuscript'
import { manuscriptsOf, requireManuscript } from './manuscripts'
import { storiesOf, type Writing } from './story-world'
import { hasFailed, progressOf, resumeWriting, settledWritings } from './writings'

/**
 * The release and cover fields are null when there is nothing to show. describeVersions is spread
 * in so that version ids agree with those in the confirmation.
 */
function describeStory(manuscript: Manuscript) {
  const { assetId, storyId, title, intro, authorName, tags, chapters, cover, release } = manuscript
  const { confirmedAt, draftSequence, metadataRevision, reviewState, reviewReason, isPartial } = manuscript
  const { creationTaskId, finishedAt } = manuscript
  return {
    kind: 'story',
    assetId,
    storyId,
    title,
    summary: intro,
    authorName,
    tags,
    createdAt: finishedAt,
    draftSequence,
    metadataRevision,
    chapterCount: chapters.length,
    creationTaskId,
    confirmationState: confirmedAt ? 'confirmed' : 'unconfirmed',
    reviewState,
    reviewReason,
    ...describeVersions(manuscript),
    productionVersionId: release?.isOnline ? release.versionId : null,
    coverRef: cover?.mediaId ?? null,
    coverMediaId: cover?.mediaId ?? null,
    coverUrl: cover?.url ?? null,
    manuscriptReview: isPartial ? 'partial' : 'final',
  }
}

/**
 * A release names the version even when it is offline, whereas releaseId and publishedVersionId
 * need it online. Without a release, a confirmed asset "a" at metadata revision 3 gives "a-v3",
 * and an unconfirmed one passes on its empty confirmedAt.
 */
export const describeVersions = ({ assetId, confirmedAt, metadataRevision, release }: Manuscript) => ({
  versionId: release?.versionId ?? (confirmedAt && `${assetId}-v${metadataRevision}`),
  releaseId: release?.isOnline ? release.releaseId : null,
  publishedVersionId: release?.isOnline ? release.versionId : null,
})

export function describeTask(writing: Writing) {
  const { story, taskId, startedAtMs, creationTask, manuscript, isWaitingForPoints } = writing
  const progress = progressOf(writing)
  // Waiting for points counts as halted just like a failure, so both are told as "failed";
  // canResume below tells them apart.
  const isHalted = isWaitingForPoints === true || hasFailed(writing)
  const stage = isHalted ? 'failed' : 'generating'
  // A halted task keeps its start time, so it doesn't look freshly updated on each request. A
  // running one reports the present moment.
  const updatedAtMs = isHalted ? startedAtMs : Date.now()
  const times = { createdAt: new Date(startedAtMs).toISOString(), updatedAt: new Date(updatedAtMs).toISOString() }
  const plain = { kind: 'generation', storyId: story.storyId, taskId, assetId: manuscript?.assetId ?? null, ...times }
  const running = progress.status === 'queued' ? 'queued' : 'generating'
  const state = isHalted ? 'failed' : running
  // A writing without a creation task gets this short form, with no progress, title or resume
  // fields.
  if (!creationTask) return { ...plain, state, stage }
  // The order of the spreads matters: state and stage come after progress, so they win over fields
  // of the same name in it.
  return {
    ...plain,
    ...progress,
    state,
    stage,
    creationTaskId: creationTask.id,
    startRequestId: creationTask.startRequestId,
    publicChatId: creationTask.publicChatId,
    foregroundStatus: 'ready',
    title: story.title,
    canPreview: Boolean(manuscript),
    canAdopt: Boolean(manuscript),
    canResume: isWaitingForPoints === true,
    ...(isWaitingForPoints && { errorCode: 'creation_points_required' }),
  }
}

function answerInbox({ creation, account, url }: CreationCall): Response {
  const writings = settledWritings(creation, account.userId)
  // What has failed is over once its story was ordered again.
  const isNewest = (writing: Writing): boolean => writings.find(({ story }) => story === writing.story) === writing
  // Of several writings of one story only the first in the list counts. If that one has its
  // manuscript, an older failed one isn't listed either.
  const tasks = writings.filter((writing) => !writing.manuscript && isNewest(writing)).map(describeTask)
  const stories = manuscriptsOf(creation, account.userId).map(describeStory)
  const start = Number(url.searchParams.get('cursor') ?? 0)
  // With 45 stories, a cursor of 20 and a limit of 20, items 20 to 39 are sent and the next cursor
  // is "40". From there the end is 60, past the last story, so the cursor becomes null.
  const end = start + Number(url.searchParams.get('limit') ?? 20)
  // Paging applies to the stories alone: tasks and completed ids are sent whole with every page.
  // Finished writings without a creation task add no id, but still count for the completion
  // cursor.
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

/**
 * Searches only the writings of the signed-in person, so another person's task id ends in the same
 * 404 as an unknown one.
 */
function requireTask({ creation, account, params }: CreationCall): Writing {
  const id = decodeURIComponent(params.creationTaskId ?? '')
  const writing = settledWritings(creation, account.userId).find(({ creationTask }) => creationTask?.id === id)
  if (!writing) throw new Refusal(404, 'creation_task_not_found', '任务不存在')
  return writing
}

export function describeConfirmation(manuscript: Manuscript) {
  const { assetId, confirmedAt, metadataRevision, reviewState, reviewReason, release } = manuscript
  // A release that was taken offline is refused, while a manuscript that was never released
  // passes.
  if (release && !release.isOnline) throw new Refusal(404, 'release_delisted', '故事已下架')
  return {
    assetId,
    metadataRevision,
    confirmedAt,
    state: confirmedAt ? 'confirmed' : 'unconfirmed',
    ...describeVersions(manuscript),
    reviewState,
    reviewReason,
  }
}

/** Films are made from what its teller has adopted. */
function describeProduction({ assetId, confirmedAt, metadataRevision, release }: Manuscript) {
  const adopted = confirmedAt && `${assetId}-v${metadataRevision}`
  const released = release?.isOnline ? release.versionId : null
  // Once there is a release it alone decides: offline gives null and doesn't fall back to the
  // adopted version.
  return { assetId, productionVersionId: release ? released : adopted }
}

/** A story for its teller to edit. */
export function describeDraft(manuscript: Manuscript) {
  const { assetId, storyId, chapters, draftSequence, metadataRevision, sourceKind, releasePreset } = manuscript
  const { title, authorName, tags, intro, cover, coverCandidate, submission, reviewState } = manuscript
  // Chapter ids count from 1, so the first chapter of asset "a" is "a-c1". A submission is told as
  // open only while the review is running.
  return {
    assetId,
    draftSequence,
    metadataRevision,
    assetSourceKind: sourceKind,
    chapterIds: chapters.map((_chapter, index) => `${assetId}-c${index + 1}`),
    visibility: releasePreset === 'private' ? 'private_draft' : 'public_candidate',
    metadata: { storyId, title, authorName, tags, intro, release_preset: releasePreset },
    coverUrl: cover?.url ?? null,
    coverMediaId: cover?.mediaId ?? null,
    coverSource: cover?.source ?? null,
    coverCandidateUrl: coverCandidate?.url ?? null,
    coverCandidateMediaId: coverCandidate?.mediaId ?? null,
    coverCandidateSource: coverCandidate?.source ?? null,
    openSubmission:
      submission && reviewState === 'reviewing'
        ? { submissionId: submission.submissionId, versionId: `${assetId}-v${metadataRevision}`, state: 'queued' }
        : null,
  }
}

/** For requests about one story of the signed-in person. */
export const inManuscript = (answer: (call: CreationCall, manuscript: Manuscript) => Response | Promise<Response>) =>
  inCreation((call) => {
    // The route calls it novelId, but the value is looked up as the manuscript's asset id.
    // requireManuscript runs before the handler, which therefore always receives a manuscript.
    const assetId = decodeURIComponent(call.params.novelId ?? '')
    return answer(call, requireManuscript(call.creation, call.account.userId, assetId))
  })

const RESUME_POINTS = 300

/** A task that goes on already is told again: the first answer may have been lost. */
function answerResume(call: CreationCall): Response {
  const writing = requireTask(call)
  if (writing.isWaitingForPoints) {
    // The client must have seen the present revision; this is checked before the points, so an
    // outdated request learns of the conflict first.
    if (call.body.expectedRevision !== progressOf(writing).revision) throw new Refusal(409, 'version_conflict')
    // Has to come before resumeWriting, so that a refusal for lack of points leaves the task
    // waiting.
    requirePoints(call.creation, call.account.userId, {
      requiredPoints: RESUME_POINTS,
      comparison: 'gte',
      mode: 'resume',
    })
    resumeWriting(writing)
  }
  return success(describeTask(writing))
}

export const inboxRoutes: Routes = {
  [`GET ${ROOT}/story-inbox`]: inCreation(answerInbox),
  [`GET ${ROOT}/creation-tasks/:creationTaskId`]: inCreation((call) => success(describeTask(requireTask(call)))),
  [`POST ${ROOT}/creation-tasks/:creationTaskId/resume`]: inCreation(answerResume),
  'GET /api/v1/novels/:novelId': inManuscript((_call, manuscript) => success(describeDraft(manuscript))),
  'GET /api/v1/novels/:novelId/confirmation': inManuscript(({ url }, manuscript) => {
    const isForProduction = url.searchParams.get('view') === 'production'
    return success(isForProduction ? describeProduction(manuscript) : describeConfirmation(manuscript))
  }),
  'POST /api/v1/novels/:novelId/confirmation': inManuscript(({ body }, manuscript) => {
    // What is confirmed must be the draft that the client last saw; an edit in between leads to a
    // conflict.
    if (body.expectedDraftSequence !== manuscript.draftSequence) throw new Refusal(409, 'version_conflict')
    // Confirming again keeps the first time.
    manuscript.confirmedAt ??= new Date().toISOString()
    return success(describeConfirmation(manuscript))
  }),
}
