/*
 * Takes a task from a file on the phone to a film bound to its draft. A fresh upload stages the
 * file and opens a session, a resumed one inspects the staged file and reads its session, and both
 * go on from the session's state. What is learnt on the way is kept on the task, which the shared
 * task list publishes and stores. Each run is wrapped, so that a pause, a cancel or a change of
 * owner ends in a snapshot, and another failure in a rejected promise.
 */
import type { InspectedLocalMedia } from './media-port/media-port'
import { createPartUpload } from './part-upload'
import { checkSession, createSessionSteps, sessionIdOf } from './session-steps'
import { promoUploadErrorCode, PromoUploadFenceError } from './upload-errors'
import {
  inPartOrder,
  mediaType,
  percentOf,
  planUploadParts,
  PROMO_UPLOAD_PART_SIZE_BYTES,
  type PromoUploadPhase,
  type PromoUploadSnapshot,
} from './upload-record'
import {
  classifyUploadSessionState,
  lacksContentMark,
  sessionStateError,
  type ManualPromoUploadSession,
} from './upload-session'
import {
  uploadFileNameOf,
  isBeingCancelled,
  stopWhenPaused,
  type PromoUploadDependencies,
  type PromoUploadTask,
  type UploadRun,
  type UploadTasks,
} from './upload-tasks'
import * as v from 'valibot'
import { sha256Digest } from '@/lib/decode'

type Session = ManualPromoUploadSession

/**
 * The phases in which the phone's own progress may still be shown.
 */
const STAGING: readonly PromoUploadPhase[] = ['staging', 'hashing']

/**
 * The plan is made only for its error: 104_857_601 bytes throw here, before the server hears of
 * the file.
 */
function checkLocalMedia({ sizeBytes, mimeType, sha256 }: InspectedLocalMedia): void {
  planUploadParts(sizeBytes)
  if (!v.is(mediaType, mimeType)) throw new Error('promo_upload_mime_invalid')
  if (!v.is(sha256Digest, sha256)) throw new Error('promo_upload_hash_invalid')
}

export type UploadRuns = ReturnType<typeof createUploadRuns>

/** Brings a file to the server: from its beginning, or from where it was left. */
export function createUploadRuns(dependencies: PromoUploadDependencies, tasks: UploadTasks) {
  const { native, controlPlane } = dependencies
  const { ensureGrants, upload } = createPartUpload(dependencies, tasks)
  const { confirmPart, finalize, awaitVerification } = createSessionSteps(dependencies)

  async function stage({ task, check }: UploadRun): Promise<void> {
    const { taskId, sourceUri, originalFilename } = task.input
    tasks.setPhase(task, 'staging')
    // A task that was staged before keeps its file, so a second start doesn't read the source
    // again.
    task.prepared ??= await native.prepareLocalMedia({
      taskId,
      sourceUri,
      originalFilename,
      onProgress({ phase, completedBytes, totalBytes }) {
        // A phone may still tell of it when the upload has been paused or cancelled.
        if (phase === 'uploading' || !STAGING.includes(task.snapshot.phase)) return
        // This percentage is about reading the file. The next phase counts confirmed parts
        // instead, so 100 here can be followed by 0.
        tasks.publish(task, {
          phase,
          completedBytes,
          totalBytes,
          progressPercent: percentOf(completedBytes, totalBytes),
        })
      },
    })
    // The staged file is on the task by now, so a run that ends here still leaves its id behind
    // for whoever clears up.
    check()
    checkLocalMedia(task.prepared)
    stopWhenPaused(task)
  }

  /** What the server gives is kept before anything else, so that a cancel can take it away again. */
  async function openSession({ task, check }: UploadRun): Promise<Session> {
    const { novelVersionId, parameters, contentSource } = task.input
    const { prepared } = task
    if (!prepared || !contentSource) throw new Error('promo_upload_local_media_missing')
    // A draft from an earlier try is used again. Without this, each new start after a failure
    // would leave one more draft on the server.
    if (!task.assetId) {
      const draft = await controlPlane.createManualPromo(novelVersionId, parameters)
      task.assetId = draft.assetId
      task.expectedRevision = draft.renderRevision
      check()
    }
    const session = await controlPlane.createUploadSession(task.assetId, {
      filename: uploadFileNameOf(task),
      sizeBytes: prepared.sizeBytes,
      mimeType: prepared.mimeType,
      sha256: prepared.sha256,
      partSizeBytes: PROMO_UPLOAD_PART_SIZE_BYTES,
      contentSource,
      expectedRevision: task.expectedRevision,
    })
    task.uploadSessionId = session.uploadSessionId
    check()
    checkSession(task, session)
    return session
  }

  async function sendParts(run: UploadRun, { parts }: Session): Promise<void> {
    const { task, check } = run
    // Without a prepared file the size is 0, which the plan refuses, so nothing is sent.
    const planned = planUploadParts(task.prepared?.sizeBytes ?? 0)
    const grants = new Map(parts.map((grant) => [grant.partNumber, grant]))
    check()
    tasks.setPhase(task, 'ready_to_upload')
    // For a fresh upload this is the first record. It holds the session's id, which a restart
    // needs to find the session again.
    await tasks.persist(run, 'ready_to_upload')
    // With 12 MiB and part 1 confirmed, parts 2 and 3 are left.
    const missing = planned.filter(({ partNumber }) => !task.confirmedParts.has(partNumber))
    await ensureGrants(run, grants, missing)
    stopWhenPaused(task)
    tasks.setPhase(task, 'uploading')
    for (const part of missing) {
      const { partNumber } = part
      // The server's answer to an earlier part may have listed this one too, so the set is asked
      // again at each turn.
      if (task.confirmedParts.has(partNumber)) continue
      const { etag, sha256 } = await upload(run, part, grants)
      // A pause that comes before the confirmation leaves the part out of the set, and it is sent
      // again later.
      stopWhenPaused(task)
      // One quote is taken off each end, so "abc" with its quotes becomes abc.
      const confirmed = { partNumber, etag: etag.trim().replace(/^"|"$/g, ''), sha256 }
      const session = await confirmPart(run, confirmed)
      // The server's list comes last, so its word on a part replaces what the phone has just
      // worked out.
      for (const one of [confirmed, ...session.confirmedParts]) task.confirmedParts.set(one.partNumber, one)
      grants.delete(partNumber)
      // Counted from the whole set and not added up: parts 1 and 2 of 12 MiB make 10_485_760
      // bytes, which is 83 percent.
      const completedBytes = tasks.confirmedSize(task)
      const progressPercent = percentOf(completedBytes, task.snapshot.totalBytes)
      tasks.publish(task, { completedBytes, progressPercent })
      // Stored after each part, so a restart loses no more than the part under way.
      await tasks.persist(run, 'uploading')
    }
    // Catches a pause that came while the last part was being stored, before the session is
    // finalized.
    stopWhenPaused(task)
  }

  async function bind(run: UploadRun, { mediaId, confirmedParts }: Session): Promise<PromoUploadSnapshot> {
    const { task, check } = run
    check()
    // Kept before the binding is tried, so that the task knows the film even if the call below
    // fails.
    task.mediaId = mediaId
    if (!mediaId || !task.assetId || !task.uploadSessionId) throw new Error('promo_upload_media_missing')
    const { uploadSessionId, expectedRevision } = task
    await controlPlane.confirmManualFinalCut(task.assetId, {
      uploadSessionId,
      mediaId,
      mediaGeneration: 1,
      expectedRevision,
    })
    check()
    // The server's list replaces the phone's, so the completed phase counts the parts that the
    // session names.
    task.confirmedParts = new Map(confirmedParts.map((part) => [part.partNumber, part]))
    await tasks.persist(run, 'completed').catch((error: unknown) => {
      // The server has the film, also when the phone has no room to note it.
      if (error instanceof PromoUploadFenceError) throw error
    })
    tasks.setPhase(task, 'completed')
    // Put off to a later turn, so the run can hand over its result without waiting for the file to
    // be deleted. The cleaning catches its own errors.
    setTimeout(() => void cleanUp(task))
    return { ...task.snapshot }
  }

  /** Goes on from wherever the server is. */
  async function proceed(run: UploadRun, session: Session): Promise<PromoUploadSnapshot> {
    const { task } = run
    // A session that is already finalizing or verifying skips the sending and is only waited for.
    // A completed one is bound at once.
    const next = classifyUploadSessionState(session)
    if (next === 'bind') return bind(run, session)
    if (next === 'terminal' || next === 'unknown') throw sessionStateError(session)
    let uploaded = session
    if (next === 'upload') {
      await sendParts(run, session)
      tasks.setPhase(task, 'finalizing')
      uploaded = await finalize(run, inPartOrder([...task.confirmedParts.values()]))
    }
    tasks.setPhase(task, 'verifying')
    return bind(run, await awaitVerification(run, uploaded))
  }

  async function start(run: UploadRun): Promise<PromoUploadSnapshot> {
    // Asked before staging, so that a missing answer doesn't cost a long read of the file.
    if (!run.task.input.contentSource) throw new Error('promo_upload_content_source_required')
    run.check()
    await stage(run)
    return proceed(run, await openSession(run))
  }

  /** The staged file is still the one that was begun with. */
  async function inspect({ task, check }: UploadRun): Promise<void> {
    // The record's file comes first, as a task made from a record has nothing prepared yet.
    const { record } = task
    const stagedFileId = record?.stagedFileId ?? task.prepared?.stagedFileId
    if (!stagedFileId) throw new Error('promo_upload_session_missing')
    const media = await native.inspectPreparedLocalMedia(stagedFileId)
    check()
    task.prepared = media
    checkLocalMedia(media)
    // With no record there is nothing to compare with. The file has still passed the general
    // checks.
    if (!record) return
    if (media.sizeBytes !== record.sizeBytes || media.mimeType !== record.mimeType) {
      throw new Error('promo_upload_local_media_mismatch')
    }
    if (media.sha256 !== record.sha256) throw new Error('promo_upload_local_hash_mismatch')
  }

  async function readSession({ task, check }: UploadRun): Promise<Session> {
    const id = sessionIdOf(task)
    let session = await controlPlane.getSession(id)
    // The answer to the retry takes the failed session's place, so the upload is judged by the new
    // state and not given up.
    if (lacksContentMark(session)) session = await controlPlane.retryContentMarking(id)
    check()
    checkSession(task, session)
    return session
  }

  /** The server has given the upload up: that is told, and nobody's mistake. */
  async function giveUp(run: UploadRun, errorCode: string): Promise<PromoUploadSnapshot> {
    // Resolves with the failed snapshot, while an error thrown in a run rejects.
    tasks.setPhase(run.task, 'failed', errorCode)
    if (run.task.record) await tasks.persist(run, 'failed')
    return { ...run.task.snapshot }
  }

  async function resume(run: UploadRun): Promise<PromoUploadSnapshot> {
    const { task } = run
    // A finished task is not bound a second time.
    if (task.snapshot.phase === 'completed') return { ...task.snapshot }
    task.uploadSessionId = task.record?.uploadSessionId ?? task.uploadSessionId
    // Nothing was opened on the server, so it begins anew, with the staged file and the draft if
    // the task has them.
    if (!task.uploadSessionId) return start(run)
    await inspect(run)
    const session = await readSession(run)
    const next = classifyUploadSessionState(session)
    if (next !== 'bind' && !session.declaration.contentSource) throw new Error('promo_upload_content_source_required')
    // Only what the server confirms counts: a part that just the phone has noted is sent again.
    task.confirmedParts = new Map(session.confirmedParts.map((part) => [part.partNumber, part]))
    if (next === 'terminal' || next === 'unknown') return giveUp(run, sessionStateError(session).message)
    return proceed(run, session)
  }

  /** Without it the task only comes back a little further behind. */
  async function note(task: PromoUploadTask, state: 'paused' | 'failed'): Promise<void> {
    // A record can't be built without a prepared file and a draft. Without an earlier record none
    // is begun here.
    if (task.record && task.prepared && task.assetId) await tasks.persistAnyway(task, state).catch(() => undefined)
  }

  async function settle(run: UploadRun, work: Promise<PromoUploadSnapshot>): Promise<PromoUploadSnapshot> {
    const { task } = run
    try {
      // The await is needed: a bare return would let a rejection pass by the catch.
      return await work
    } catch (error) {
      // What fails for somebody else's sign-in says nothing about the upload.
      const isUnwanted = error instanceof PromoUploadFenceError || isBeingCancelled(task) || !tasks.isOwned(task)
      // The phase stays as it was, so a task whose owner has changed may still say uploading.
      if (isUnwanted) return { ...task.snapshot }
      // Once a pause is wanted, whatever broke the run counts as the pause, also a failed request.
      if (!task.pauseRequested) return fail(task, error)
      tasks.setPhase(task, 'paused')
      await note(task, 'paused')
      return { ...task.snapshot }
    }
  }

  async function fail(task: PromoUploadTask, error: unknown): Promise<never> {
    const code = promoUploadErrorCode(error)
    tasks.setPhase(task, 'failed', code)
    await note(task, 'failed')
    // The caller gets the error as it was thrown. Its message may differ from the code in the
    // snapshot.
    throw error instanceof Error ? error : new Error(code)
  }

  /** One at a time for each task. */
  async function begin(task: PromoUploadTask, work: typeof start): Promise<PromoUploadSnapshot> {
    // The run remembers the cancel count of this moment, so a later cancel ends it.
    const run = tasks.beginRun(task)
    // It is listed before its first step, so that it can be paused from then on.
    const running = settle(run, Promise.resolve(run).then(work))
    tasks.runs.set(task.taskId, running)
    try {
      return await running
    } finally {
      // The entry may belong to a newer run by now, and that one has to stay listed.
      if (tasks.runs.get(task.taskId) === running) tasks.runs.delete(task.taskId)
      // The wish to pause was for this run. Left standing, it would stop the next one at its first
      // look.
      task.pauseRequested = false
    }
  }

  async function deleteStaged(stagedFileId: string): Promise<void> {
    // A file that is gone already counts as deleted.
    await native.deletePreparedLocalMedia(stagedFileId).catch((error: unknown) => {
      if (promoUploadErrorCode(error) !== 'staged_file_missing') throw error
    })
  }

  /** A finished file is kept as long as somebody plays it. */
  async function cleanUp(task: PromoUploadTask): Promise<void> {
    const { prepared, previewLeases } = task
    // Leaves the file alone while it is being played, while another cleaning is under way, or when
    // the task isn't the signed-in person's.
    if (task.isCleaningUp || previewLeases > 0 || !prepared || !tasks.isOwned(task)) return
    task.isCleaningUp = true
    try {
      // The file goes before the record. If deleting fails, the record is still there to lead to
      // it.
      await deleteStaged(prepared.stagedFileId)
      await tasks.forget(task)
    } catch {
      // The next restore tries again.
      task.isCleaningUp = false
    }
  }

  return {
    start: (task: PromoUploadTask) => begin(task, start),
    resume: (task: PromoUploadTask) => begin(task, resume),
    deleteStaged,
    cleanUp,
    note,
  }
}
