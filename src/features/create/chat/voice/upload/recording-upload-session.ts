/*
 * Sends a voice recording to the server in parts while it is still being made, and turns it into a
 * media id once it has ended. `update` stores the newest snapshot and starts a drive, which opens
 * the session and sends the parts that are already full. After the stop, the drive also sends the
 * rest, seals, finalizes and polls until the media has its id. Drives run one at a time and share
 * `latest`, `session` and `failure`. `finish` needs an earlier `update` with a stopped snapshot
 * and throws without one.
 */
import { failureFacts } from '@/api/api-client-error'
import { pause } from '@/lib/pause'
import { ageMs } from '@/platform/clock'
import { VOICE_INTERRUPTED } from '../delivery/guarded-voice-client'
import { createCheckpointedRetry, RETRY_EXHAUSTED, type RetryCheckpoint, type RetryState } from './checkpointed-retry'
import { createRecordingParts, type RecordingPartsOptions } from './recording-parts'
import { createRecordingCalls, type RecordingCallOptions, type RecordingSession } from './recording-session'
import { createUploadMetrics, type UploadMetrics } from './upload-metrics'

/** A recording as far as it has come. Its file has a header before the sound. */
export interface RecordingSnapshot {
  filePath: string
  /**
   * Counts the sound alone; `fileBytesOf` adds the header to get the size of the file.
   */
  pcmBytes: number
  /** The file is final. */
  stopped: boolean
  /** Of the whole final file. */
  fileSha256?: string
}

export interface RecordingUploadOptions
  extends Pick<RecordingCallOptions, 'recordingId' | 'client'>, Pick<RecordingPartsOptions, 'readRange' | 'putPart'> {
  /** When the recording ended, where that was before now. */
  stoppedAt?: number
  /** Where tries are counted. Without it, they are forgotten with this upload. */
  retry?: RetryCheckpoint
  isActive?(): boolean
  sleep?(durationMs: number): Promise<void>
  onMetrics?(metrics: UploadMetrics): void
  cancelSession?(): Promise<unknown>
}

export interface RecordingUpload {
  /** Uploads what is new, while the recording goes on. */
  update(snapshot: RecordingSnapshot): void
  /** Gives the media that the recording has become. */
  finish(): Promise<string>
  cancel(): void
}

const RECORDING_UPLOAD_UNSUPPORTED = 'recording_upload_unsupported'

export const HEADER_BYTES = 44
const FINISH_WITHIN_MS = 60_000
const MAX_STATUS_READS = 60
const STATUS_EVERY_MS = 500
/**
 * Used for the metric at the stop when no declaration has come yet; parts are cut by the declared
 * size.
 */
const PART_BYTES_UNTIL_KNOWN = 131_072
const FINISH_WINDOW = 'finish-window'
const fileBytesOf = ({ pcmBytes }: RecordingSnapshot): number => pcmBytes + HEADER_BYTES

/** Brings one recording to the server in parts. What is done once isn't done again, also after a restart. */
export function createRecordingUploadSession(options: RecordingUploadOptions): RecordingUpload {
  const { recordingId, sleep = pause, isActive = () => true } = options
  const checkpoint = options.retry ?? createMemoryCheckpoint()
  const metrics = createUploadMetrics(options.onMetrics)
  let latest: RecordingSnapshot | undefined
  let session: RecordingSession | undefined
  let failure: Error | undefined
  let isCancelled = false
  let stoppedAt = options.stoppedAt
  // The drive in progress, which `drive` hands to whoever asks meanwhile.
  let running: Promise<void> | undefined

  const isWanted = (): boolean => !isCancelled && isActive()
  const isStopped = (): boolean => latest?.stopped === true
  const mediaId = (): string | undefined => (session?.state === 'completed' && session.mediaId) || undefined

  function assertActive(): void {
    if (!isWanted()) throw new Error(VOICE_INTERRUPTED)
  }

  /** From the end of the recording on, everything together has a minute. */
  function remainingMs(): number {
    if (!isStopped()) return Infinity
    const states = checkpoint.read()
    // A stored start wins, so a checkpoint that outlives a restart continues the same minute
    // instead of opening a new one. An age of 45,000 ms leaves 15,000.
    const startedAt = states[FINISH_WINDOW]?.startedAt ?? stoppedAt ?? Date.now()
    // The other states are carried over, because `write` takes the whole record.
    if (!states[FINISH_WINDOW]) checkpoint.write({ ...states, [FINISH_WINDOW]: { attempts: 0, startedAt } })
    return FINISH_WITHIN_MS - ageMs(startedAt)
  }

  // Gives `Infinity` before the stop. It doesn't return zero or less: a window that has run out
  // throws instead.
  function requestTimeMs(): number {
    assertActive()
    const leftMs = remainingMs()
    if (leftMs <= 0) throw new Error(RETRY_EXHAUSTED)
    return leftMs
  }

  const calls = createRecordingCalls({ recordingId, client: options.client, requestTimeMs })
  const retry = createCheckpointedRetry({
    checkpoint,
    isActive: isWanted,
    remainingMs,
    sleep,
    onRetry: () => void (metrics.counts.retryAttempts += 1),
  })
  const { readRange, putPart } = options
  const parts = createRecordingParts({ calls, metrics, retry, readRange, putPart, isStopped, assertActive })

  function adopt(reply: RecordingSession): void {
    if (reply.uploadSessionId !== recordingId) throw new Error('voice_upload_identity_invalid')
    // A reply without a declaration keeps the earlier one, since later drives still need its part
    // size.
    session = reply.declaration ? reply : { ...reply, declaration: session?.declaration }
    parts.adopt(reply)
    // The reply is stored before these errors are thrown. They arise outside `retry`, so they
    // aren't tried again but end the drive.
    if (reply.state === 'expired') throw new Error('upload_expired')
    if (['failed', 'aborted'].includes(reply.state)) throw new Error(reply.failureReason || 'voice_upload_failed')
  }

  /** The first part holds the header, which is only right at the end; the last one still grows. */
  async function follow(partBytes: number): Promise<void> {
    for (let partNumber = 2; ; partNumber += 1) {
      const growing = latest
      // `latest` is read anew in each round, as `update` may replace it while a part is being
      // sent. With parts of 131,072 bytes and a file of 400,000, the quotient rounds down to 3:
      // parts 2 and 3 go now, and the rest waits for `complete`.
      if (!growing || growing.stopped || partNumber > Math.floor(fileBytesOf(growing) / partBytes)) return
      await parts.upload(partNumber, growing.filePath, fileBytesOf(growing), partBytes)
    }
  }

  async function complete(final: RecordingSnapshot, partBytes: number): Promise<void> {
    const { filePath, fileSha256: sha256 } = final
    if (!sha256) throw new Error('voice_upload_digest_missing')
    const sizeBytes = fileBytesOf(final)
    // A session that is already `verifying` or `completed` is past its parts, so the upload goes
    // straight to reading the status.
    if (session?.state !== 'verifying' && session?.state !== 'completed') {
      // Starts with part 1, which `follow` leaves out, and rounds up to include a short last part:
      // 400,000 bytes in parts of 131,072 make 4.
      for (let partNumber = 1; partNumber <= Math.ceil(sizeBytes / partBytes); partNumber += 1) {
        await parts.upload(partNumber, filePath, sizeBytes, partBytes)
      }
      await retry('seal', (_attempt, timeLeftMs) => calls.seal({ sizeBytes, sha256 }, timeLeftMs()))
      adopt(await retry('finalize', finalize))
    }
    // Stops as soon as there is a media id. Sixty waits of 500 ms add up to 30 seconds at most,
    // and each wait shrinks to the time that is left.
    for (let reads = 0; reads < MAX_STATUS_READS && !mediaId(); reads += 1) {
      await sleep(Math.min(STATUS_EVERY_MS, Math.max(0, remainingMs())))
      adopt(await retry('status', (_attempt, timeLeftMs) => calls.read(timeLeftMs())))
    }
    if (!mediaId()) throw new Error('media_verification_timeout')
  }

  async function finalize(attempt: number, timeLeftMs: () => number): Promise<RecordingSession> {
    // An earlier try may have reached the server although its reply was lost, so the state is read
    // first. A session still `uploading` is finalized again; one in another state is returned for
    // `adopt` to judge.
    const known = attempt > 0 ? await calls.read(timeLeftMs()) : undefined
    return known && known.state !== 'uploading' ? known : calls.finalize(parts.list(), timeLeftMs())
  }

  async function goOn(): Promise<void> {
    if (!latest) return
    // `session` outlives the drive, so later drives don't begin again.
    if (!session) adopt(await retry('begin', (_attempt, timeLeftMs) => calls.begin(timeLeftMs())).catch(failToBegin))
    if (mediaId()) return
    const partBytes = partBytesOf(session)
    await follow(partBytes)
    // Asked after `follow`, because the recording may have ended while parts were being sent.
    if (latest.stopped) await complete(latest, partBytes)
  }

  function fail(error: unknown): void {
    // Not cleared again: from here on `update` starts no drive and `finish` throws this error, so
    // a new try needs a new upload. Thrown values that aren't an `Error` are wrapped and kept as
    // the cause.
    failure = error instanceof Error ? error : new Error('voice_upload_failed', { cause: error })
    metrics.report(failure.message === RECORDING_UPLOAD_UNSUPPORTED ? 'unsupported' : 'failed')
  }

  function assertNoFailure(): void {
    if (failure) throw failure
  }

  /** One at a time. It never rejects; what went wrong stands in `failure`. */
  function drive(): Promise<void> {
    // Snapshots that arrive during a drive just replace `latest`. Clearing `running` at the end
    // lets the next call start a fresh drive.
    running ??= goOn()
      .catch(fail)
      .finally(() => (running = undefined))
    return running
  }

  function noteStop(): void {
    const partBytes = session?.declaration?.partSizeBytes ?? PART_BYTES_UNTIL_KNOWN
    // Three listed parts of 131,072 bytes count as 393,216. This has to come before `stoppedAt` is
    // filled in, or the stop would look like one from before this upload and give null.
    metrics.noteStop(stoppedAt === undefined ? parts.list().length * partBytes : null)
    stoppedAt ??= Date.now()
  }

  return {
    update(snapshot) {
      if (isCancelled || mediaId()) return
      // Worked out before `latest` is replaced, because `isStopped` reads it.
      const hasJustStopped = snapshot.stopped && !isStopped()
      latest = snapshot
      metrics.moments.originalBytes = fileBytesOf(snapshot)
      if (hasJustStopped) noteStop()
      if (!failure) void drive()
    },
    async finish() {
      assertNoFailure()
      if (!isStopped()) throw new Error('voice_upload_not_finalized')
      await drive()
      // The drive that was joined may have begun before the end of the recording.
      if (!mediaId() && !failure) await drive()
      assertNoFailure()
      const id = mediaId()
      if (!id) throw new Error('media_verification_timeout')
      metrics.report('ready')
      return id
    },
    cancel() {
      // Makes `isWanted` false, so a running drive fails at its next check. That error isn't
      // reported as `failed`, since `cancelled` has closed the metrics by then.
      isCancelled = true
      metrics.report('cancelled')
      const { cancelSession = calls.abort } = options
      void cancelSession().catch(() => undefined)
    },
  }
}

function partBytesOf(session: RecordingSession | undefined): number {
  const { partSizeBytes = 0 } = session?.declaration ?? {}
  // A missing declaration becomes 0 and is refused here, which also keeps the divisions in
  // `follow` and `complete` away from zero.
  const isAllowed = Number.isInteger(partSizeBytes) && partSizeBytes >= 102_400 && partSizeBytes <= 524_288
  if (!isAllowed) throw new Error('voice_upload_declaration_invalid')
  return partSizeBytes
}

/** Older servers take recordings only as a whole. */
function failToBegin(error: unknown): never {
  const { status, serverCode = 'not_found' } = failureFacts(error)
  // A 404 without a server code counts as `not_found`; a 404 with another code is thrown on
  // unchanged. `fail` knows the new error by its message and reports `unsupported`.
  if (status !== 404 || serverCode !== 'not_found') throw error
  throw new Error(RECORDING_UPLOAD_UNSUPPORTED, { cause: error })
}

function createMemoryCheckpoint(): RetryCheckpoint {
  let states: Record<string, RetryState> = {}
  return { read: () => states, write: (next) => void (states = next), waitUntilOnline: async () => undefined }
}
