/*
 * Uploads recorded sound in the background for the signed-in owner. A request only sets a timer;
 * the run then cancels useless archives, puts expired ones back in line and joins a pass over
 * those that are due. There an archive is uploaded, marked ready, its recording released and its
 * record removed, or its failure is noted with a time for the next try. Timers and passes are
 * shared through archiveWork.
 */
import { isRefusal } from '@/api/api-client-error'
import { isAiConsentReady } from '@/features/account/ai-consent/ai-consent-gate'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { createGuardedVoiceClient } from '../delivery/guarded-voice-client'
import { releaseRecording } from '../outbox/own-recordings'
import { isDiscardableVoiceFailure } from '../outbox/voice-failures'
import { readVoiceOutbox } from '../outbox/voice-outbox-records'
import { asRecord, trimmedText } from '../outbox/voice-readers'
import { archiveWork, soundListeners, type ArchiveRun } from './archive-work'
import { readArchiveSession } from './archive-sessions'
import { uploadVoiceArchive } from './upload-voice-archive'
import {
  cancelVoiceArchive,
  checkpointVoiceArchive,
  getVoiceArchive,
  putVoiceArchive,
  readVoiceArchives,
  removeVoiceArchive,
  VOICE_ARCHIVE_CANCELLED,
  type VoiceArchive,
} from './voice-archives'

const RUN_AGAIN_AFTER_MS = 5000
const ARCHIVES_PER_PASS = 5
const ASK_AGAIN_AFTER_MS = 3000
/**
 * noteFailure caps its breaks here, and goThrough relies on that: a longer wait in retryAt counts
 * as due at once.
 */
const LONGEST_BREAK_MS = 60_000
/** The message is still on its way, or the sound hasn't arrived. */
const PASSING_CODES = ['creation_voice_not_found', 'object_not_found', 'part_upload_rejected']

/** Asks for a run. Recordings that wait are looked at until none is left. */
export function runVoiceArchiveWorker(): void {
  if (!archiveWork.isEnabled || archiveWork.startingRun !== undefined) return
  archiveWork.startingRun = setTimeout(() => {
    archiveWork.startingRun = undefined
    void run()
  })
}

async function run(): Promise<void> {
  clearTimeout(archiveWork.nextRun)
  archiveWork.nextRun = undefined
  const owner = getConsumerLoginIdentity()?.userId
  if (!owner) return
  const isActive = (): boolean =>
    archiveWork.isEnabled && isAiConsentReady() && getConsumerLoginIdentity()?.userId === owner
  const own: ArchiveRun = { owner, isActive, client: createGuardedVoiceClient(isActive) }

  const areCancelled = cancelUselessArchives(owner)
  const areRevived = await reviveExpiredArchives(own)
  await joinPass(own).catch(() => undefined)
  if (!isActive()) return
  const isWorkLeft = !areCancelled || !areRevived || readVoiceArchives(owner).some(({ state }) => state !== 'failed')
  // Another run may have set its timer while this one awaited; only one may stay.
  clearTimeout(archiveWork.nextRun)
  archiveWork.nextRun = isWorkLeft ? setTimeout(runVoiceArchiveWorker, RUN_AGAIN_AFTER_MS) : undefined
}

/** Nobody needs the sound of a message that can only be recorded anew. False: something is left to do. */
function cancelUselessArchives(owner: string): boolean {
  const useless = readVoiceOutbox(owner).filter(isDiscardableVoiceFailure)
  // map cancels them all first; every would stop at the first refusal.
  return !useless.map(({ voiceMessageId }) => cancelVoiceArchive(owner, voiceMessageId)).includes(false)
}

/** The server may have refused a recording only because it came too late. */
async function reviveExpiredArchives({ owner, client, isActive }: ArchiveRun): Promise<boolean> {
  const isRefused = ({ state, failureCode = '' }: VoiceArchive): boolean =>
    state === 'failed' && ['upload_expired', 'voice_archive_rejected'].includes(failureCode)
  let isDone = true
  for (const archive of readVoiceArchives(owner).filter(isRefused)) {
    if (!archive.sessionId) continue
    if (!isActive()) return isDone
    try {
      const session = await readArchiveSession(client, archive.sessionId)
      // Read again: the archive may have been cancelled or hurried during the request, and that
      // must not be overwritten.
      const known = getVoiceArchive(owner, archive.voiceMessageId)
      const isSame = known?.sessionId === archive.sessionId && known.failureCode === archive.failureCode
      if (session.state !== 'expired' || !isSame || known.state !== 'failed') continue
      // The put stands before isDone, so an earlier failure doesn't skip it. With retryAt 0 the
      // archive is due at once, and its upload opens a new session.
      isDone = putVoiceArchive({ ...known, state: 'pending', failureCode: undefined, retryAt: 0 }) && isDone
    } catch {
      isDone = false
    }
  }
  return isDone
}

/** One pass at a time for each owner. */
function joinPass(own: ArchiveRun): Promise<void> {
  const { passes } = archiveWork
  // A run that overlaps gets the pass under way, so an archive isn't sent twice at once.
  const pass = passes.get(own.owner) ?? goThrough(own).finally(() => passes.delete(own.owner))
  passes.set(own.owner, pass)
  return pass
}

async function goThrough(own: ArchiveRun): Promise<void> {
  // No break is so long: the clock has been set back.
  const isTime = (leftMs: number): boolean => leftMs <= 0 || leftMs > LONGEST_BREAK_MS
  // With 30 s left an archive waits; with an hour left, after a clock change, it is due.
  const isDue = ({ state, retryAt }: VoiceArchive): boolean => state !== 'failed' && isTime(retryAt - Date.now())
  for (const archive of readVoiceArchives(own.owner).filter(isDue).slice(0, ARCHIVES_PER_PASS)) {
    if (!own.isActive()) return
    try {
      await finishArchive(own, archive)
    } catch (error) {
      noteFailure(archive, error)
    }
  }
}

async function finishArchive(own: ArchiveRun, archive: VoiceArchive): Promise<void> {
  const { ownerId: owner, voiceMessageId, filePath } = archive
  if (archive.state !== 'ready') {
    const mediaId = await uploadVoiceArchive(own, archive)
    if (!own.isActive()) return
    // The server isn't done yet. That is no failure, so attempts stays and later breaks don't
    // grow.
    if (!mediaId) return checkpointVoiceArchive(archive, { retryAt: Date.now() + ASK_AGAIN_AFTER_MS })
    checkpointVoiceArchive(archive, { state: 'ready', mediaId, failureCode: undefined })
    soundListeners.tell()
  }
  // The record goes last: it holds the path, so a release that fails can be tried again.
  await releaseRecording(owner, filePath)
  removeVoiceArchive(owner, voiceMessageId)
}

function noteFailure(archive: VoiceArchive, error: unknown): void {
  const { serverCode, message } = asRecord(error) ?? {}
  const code = trimmedText(serverCode) || trimmedText(message) || 'voice_archive_failed'
  if (code === VOICE_ARCHIVE_CANCELLED) return
  const { attempts } = archive
  // Breaks double from 2 s: attempts 0 gives 2000 ms, 4 gives 32,000, and from 5 on 64,000 is cut
  // to 60,000. Only a refusal without a passing code sets 'failed'; otherwise the state stays and
  // a later pass tries again.
  checkpointVoiceArchive(archive, {
    ...(isRefusal(error) && !PASSING_CODES.includes(code) && { state: 'failed' }),
    failureCode: code,
    attempts: attempts + 1,
    retryAt: Date.now() + Math.min(LONGEST_BREAK_MS, 2000 * 2 ** Math.min(attempts, 5)),
  })
}
