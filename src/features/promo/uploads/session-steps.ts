/*
 * Carries an upload session from confirmed parts through finalizing to a verified file. Confirming
 * and finalizing change something on the server, so both go through one helper that reads the
 * session again when an answer is lost, before it repeats anything. Waiting for verification only
 * reads. Each step returns the newest session, and the run is checked after each wait for the
 * server.
 */
import type { ManualPromoControlPlane } from './manual-promo-control-plane'
import { isRetryableControlPlaneError, PromoUploadFenceError } from './upload-errors'
import { PROMO_UPLOAD_PART_SIZE_BYTES, planUploadParts, type ConfirmedUploadPart } from './upload-record'
import { classifyUploadSessionState, sessionFailure, type ManualPromoUploadSession } from './upload-session'
import { uploadFileNameOf, type PromoUploadDependencies, type PromoUploadTask, type UploadRun } from './upload-tasks'

type Session = ManualPromoUploadSession

const VERIFICATION_READS = 40
const VERIFICATION_PAUSE_MS = 1500

export function sessionIdOf({ uploadSessionId }: PromoUploadTask): string {
  if (!uploadSessionId) throw new Error('promo_upload_session_missing')
  return uploadSessionId
}

/** The session is for this very file, and for the person who uploads it. */
export function checkSession(task: PromoUploadTask, { ownerUserId, declaration }: Session): void {
  // The owner is compared only when the session names one, and the content source below only when
  // the input has one. The other fields must match.
  if (ownerUserId && ownerUserId !== task.ownerUserId) throw new Error('promo_upload_owner_mismatch')
  const { prepared, input } = task
  if (!prepared) throw new Error('promo_upload_local_media_missing')
  const isSame =
    (!input.contentSource || input.contentSource === declaration.contentSource) &&
    declaration.filename === uploadFileNameOf(task) &&
    declaration.sizeBytes === prepared.sizeBytes &&
    declaration.mimeType === prepared.mimeType &&
    declaration.sha256 === prepared.sha256 &&
    declaration.partSizeBytes === PROMO_UPLOAD_PART_SIZE_BYTES &&
    declaration.partCount === planUploadParts(prepared.sizeBytes).length
  if (!isSame) throw new Error('promo_upload_declaration_mismatch')
}

/**
 * Does something at most twice. When its answer is lost, `isDone` tells by the session as it is then, and throws when there is
 * no use in trying again.
 */
async function doOnce(
  { task, check }: UploadRun,
  controlPlane: ManualPromoControlPlane,
  act: () => Promise<Session>,
  isDone: (session: Session, isLast: boolean) => boolean,
): Promise<Session> {
  // The first round runs with isLast false, the second with true. That makes at most two acts,
  // each followed by a read of the session if its answer is lost. If that read fails, its error
  // goes straight to the caller.
  for (let isLast = false; ; isLast = true) {
    try {
      const session = await act()
      check()
      return session
    } catch (error) {
      // A refusal that can't be retried is final, so the session isn't read for it.
      if (error instanceof PromoUploadFenceError || !isRetryableControlPlaneError(error)) throw error
      const session = await controlPlane.getSession(sessionIdOf(task))
      check()
      // If the first confirmation arrived but its answer was lost, the session already has the
      // part and is returned without a second act.
      if (isDone(session, isLast)) return session
      if (isLast) throw error
    }
  }
}

function hasPart({ confirmedParts }: Session, { partNumber, etag, sha256 }: ConfirmedUploadPart): boolean {
  const known = confirmedParts.find((part) => part.partNumber === partNumber)
  // The same number with another etag or hash means that the server holds different bytes. That
  // throws, since a plain false would lead to another confirmation.
  if (known && (known.etag !== etag || known.sha256 !== sha256)) throw new Error('promo_upload_confirm_mismatch')
  return known !== undefined
}

export function createSessionSteps({ controlPlane, sleep }: Pick<PromoUploadDependencies, 'controlPlane' | 'sleep'>) {
  return {
    /** Tells the server that it has a part. */
    confirmPart: (run: UploadRun, part: ConfirmedUploadPart): Promise<Session> =>
      doOnce(
        run,
        controlPlane,
        async () => {
          const session = await controlPlane.confirmPart(sessionIdOf(run.task), part)
          if (!hasPart(session, part)) throw new Error('promo_upload_confirm_mismatch')
          return session
        },
        (session, isLast) => {
          if (hasPart(session, part)) return true
          // After the first try, a session that takes no more parts makes a second one pointless,
          // so its own failure is thrown. After the last try, false lets the helper throw the
          // error of the request.
          if (!isLast && classifyUploadSessionState(session) !== 'upload') throw sessionFailure(session)
          return false
        },
      ),

    /** Has the parts put together. */
    finalize: (run: UploadRun, parts: readonly ConfirmedUploadPart[]): Promise<Session> =>
      doOnce(
        run,
        controlPlane,
        () => controlPlane.finalizeSession(sessionIdOf(run.task), parts),
        (session) => {
          const next = classifyUploadSessionState(session)
          // A mediaId counts as proof that the parts were put together, whatever the state. A
          // terminal session still fails later, in awaitVerification.
          if (next === 'poll' || next === 'bind' || session.mediaId) return true
          if (next !== 'upload') throw sessionFailure(session)
          return false
        },
      ),

    /** Waits until the server has looked at the whole file. */
    async awaitVerification({ task, check }: UploadRun, first: Session): Promise<Session> {
      let session = first
      for (let read = 1; ; read += 1) {
        const next = classifyUploadSessionState(session)
        if (next === 'terminal' || next === 'unknown') throw sessionFailure(session)
        // A session that is ready to bind but has no mediaId yet is read again like one in
        // progress.
        if (next === 'bind' && session.mediaId) return session
        // The session handed in counts as the first read. So there are at most 39 pauses of 1.5
        // seconds, 58.5 seconds in all besides the requests, before this gives up.
        if (read === VERIFICATION_READS) throw new Error('promo_upload_verification_timeout')
        await sleep(VERIFICATION_PAUSE_MS)
        check()
        session = await controlPlane.getSession(sessionIdOf(task))
        check()
      }
    },
  }
}
