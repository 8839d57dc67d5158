import { uploadPart } from '@/api/uploads/upload-part'
import { assertAiConsent } from '@/features/account/ai-consent/ai-consent'
import { inOwnBuffer } from '@/lib/bytes'
import { sha256HexOfFile } from '@/lib/sha256'
import { VOICE_INTERRUPTED } from '../delivery/guarded-voice-client'
import { readOwnRecording } from '../outbox/own-recordings'
import { asRecord } from '../outbox/voice-readers'
import { archiveWork, type ArchiveRun } from './archive-work'
import {
  attachArchive,
  finalizeArchiveSession,
  openArchiveSession,
  readArchiveSession,
  type ArchiveSession,
} from './archive-sessions'
import { checkpointVoiceArchive, type VoiceArchive } from './voice-archives'

/** The server has looked at the sound, and doesn't take it. */
const rejected = (reason: string | undefined): Error =>
  Object.assign(new Error(reason || 'voice_archive_rejected'), { status: 422 })

/** Takes a recording as far as it goes now, and gives its media once the message has it. */
export async function uploadVoiceArchive(run: ArchiveRun, archive: VoiceArchive): Promise<string | undefined> {
  const known = await findSession(run, archive)
  const { state, mediaId, failureReason } = known?.state === 'uploading' || !known ? await send(run, archive) : known
  if (['failed', 'expired', 'aborted'].includes(state)) throw rejected(failureReason)
  if (state !== 'completed' || !mediaId) {
    checkpointVoiceArchive(archive, { state: 'verifying' })
    return undefined
  }
  const attached = await attachArchive(run.client, archive, mediaId)
  if (attached.archiveState === 'failed') throw rejected(attached.archiveFailureCode)
  return attached.archiveState === 'ready' && attached.mediaId === mediaId ? mediaId : undefined
}

/** The upload that an earlier pass has begun. Its bytes may have arrived although nobody heard of it. */
async function findSession({ client }: ArchiveRun, { sessionId }: VoiceArchive): Promise<ArchiveSession | undefined> {
  if (!sessionId) return undefined
  const session = await readArchiveSession(client, sessionId)
  const latest = session.state === 'uploading' ? await finalizeAgain(client, session) : session
  return latest?.state === 'expired' ? undefined : latest
}

async function finalizeAgain(
  client: ArchiveRun['client'],
  session: ArchiveSession,
): Promise<ArchiveSession | undefined> {
  try {
    return await finalizeArchiveSession(client, session.uploadSessionId)
  } catch (error) {
    const code = asRecord(error)?.serverCode
    if (code === 'upload_expired') return undefined
    if (code === 'object_not_found') return session
    throw error
  }
}

async function send(run: ArchiveRun, archive: VoiceArchive): Promise<ArchiveSession> {
  const bytes = inOwnBuffer(await readOwnRecording(run.owner, archive.filePath))
  // Reading minutes of sound has kept a slow phone busy; its user comes first.
  await new Promise((resolve) => setTimeout(resolve))
  const file = { sizeBytes: bytes.length, sha256: await sha256HexOfFile(bytes) }
  const session = await openArchiveSession(run.client, archive, file)
  checkpointVoiceArchive(archive, { sessionId: session.uploadSessionId })
  if (!session.upload) return session
  if (!run.isActive()) throw new Error(VOICE_INTERRUPTED)
  const failure = await transfer(run.owner, session.upload, bytes)
  try {
    return await finalizeArchiveSession(run.client, session.uploadSessionId)
  } catch (error) {
    throw failure ?? error
  }
}

/** Gives what went wrong. The bytes may have arrived all the same, so that isn't the last word. */
async function transfer(
  owner: string,
  { uploadUrl, headers }: NonNullable<ArchiveSession['upload']>,
  bytes: Uint8Array,
): Promise<unknown> {
  const { transfers } = archiveWork
  const own = new AbortController()
  transfers.set(owner, own)
  try {
    assertAiConsent()
    await uploadPart({ uploadUrl, headers, bytes, signal: own.signal })
    return undefined
  } catch (error) {
    return error
  } finally {
    if (transfers.get(owner) === own) transfers.delete(owner)
  }
}
