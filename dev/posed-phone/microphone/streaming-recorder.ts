/*
 * Poses a recorder that is polled while it runs. The caller starts a take, drains it repeatedly
 * for numbered pieces of sound, and gets the remaining pieces with the finished file on stopping;
 * these answers are JSON strings. A finished recording goes into a map, which serves reads at
 * once, and into the file store. After a reload the map is empty until loadRecordings has filled
 * it from there.
 */
import { sha256Hex } from '@/lib/sha256'
import { encodeBase64 } from '@/lib/encoding'
import type { StreamingRecorderModule } from '@/platform/shell'
import { forgetRecording, keepRecording, readFilesBelow } from '../files'
import type { Pose } from '../pose'
import { startTake, type PosedTake } from './take'

/** Followed by the owner and the take. */
const FOLDER = '/data/user/0/app.tavlo/no_backup/lumo-voice-outbox/'

/** The recorder answers at once, so what is kept must be at hand. */
const recordings = new Map<string, Uint8Array<ArrayBuffer>>()

/** What earlier runs have recorded. */
export async function loadRecordings(): Promise<void> {
  for (const [path, file] of await readFilesBelow(FOLDER)) recordings.set(path, file)
}

interface OwnTake {
  ownerId: string
  /**
   * The number of the last piece handed out; the first piece gets 1.
   */
  sequence: number
  take: PosedTake
}

export function poseStreamingRecorder(pose: Pose): StreamingRecorderModule {
  const takes = new Map<string, OwnTake>()

  function find(takeId: string): OwnTake {
    const own = takes.get(takeId)
    if (!own) throw new Error(`There is no take ${takeId}`)
    return own
  }

  // Reading uses the take up: pieces are handed out once and the peak starts afresh. If one call
  // gives pieces 1 to 3, the next begins with 4.
  function describe(takeId: string, own: OwnTake): object {
    const frames = own.take.drain().map((pcm) => {
      own.sequence += 1
      return { sequence: own.sequence, base64: encodeBase64(new Uint8Array(pcm.buffer)) }
    })
    // The error appears in snapshots once 1.5 seconds have passed, while the take itself goes on.
    const isBroken = pose.recorder === 'breaks' && Date.now() - own.take.startedAt > 1500
    return {
      takeId,
      ownerId: own.ownerId,
      frames,
      amplitude: own.take.takePeak() / 32_767,
      overflow: pose.recorder === 'overflows',
      stopped: false,
      ...(isBroken && { error: 'interrupted' }),
    }
  }

  return {
    startRecording(ownerId, takeId) {
      if (pose.recorder === 'refuses') throw new Error('The microphone is taken')
      takes.set(takeId, { ownerId, sequence: 0, take: startTake(pose) })
      return JSON.stringify({ uploadRanges: false })
    },
    drainRecording: (takeId) => JSON.stringify(describe(takeId, find(takeId))),
    stopRecording(takeId) {
      const own = find(takeId)
      const { file, pcmBytes, durationMs } = own.take.end()
      // Ending a take keeps the pieces that weren't drained yet, so this last snapshot still
      // carries them.
      const snapshot = describe(takeId, own)
      takes.delete(takeId)
      if (pose.recorder === 'no-file') return JSON.stringify({ ...snapshot, stopped: true })
      const filePath = `${FOLDER}${own.ownerId}/${takeId}.wav`
      recordings.set(filePath, file)
      keepRecording(filePath, file)
      const sha256 = sha256Hex(file)
      // With a start at 1000 and a first piece at 1180 this is 180. If nothing was heard, it is
      // the time until now.
      const firstFrameElapsedMs = (own.take.firstPieceAt() ?? Date.now()) - own.take.startedAt
      const ending = { stopped: true, filePath, sha256, fileSha256: sha256, pcmBytes, durationMs, firstFrameElapsedMs }
      // The ending is spread last, so that its stopped flag replaces the false one of the
      // snapshot.
      return JSON.stringify({ ...snapshot, ...ending })
    },
    cancelRecording(takeId) {
      // An unknown take is ignored here, whereas draining or stopping one throws.
      takes.get(takeId)?.take.end()
      takes.delete(takeId)
    },
    // The slash after the owner matters: without it, owner `a1` would also own the recordings of
    // `a12`.
    ownsRecording: (ownerId, path) => path.startsWith(`${FOLDER}${ownerId}/`) && recordings.has(path),
    readRecordingBase64: (_ownerId, path) => encodeBase64(read(path)),
    // A range beyond the end is cut short: from a file of 100 bytes, 20 bytes at offset 90 give
    // 10.
    readRecordingRangeBase64: (_ownerId, path, offset, length) =>
      encodeBase64(read(path).slice(offset, offset + length)),
    deleteRecording(_ownerId, path) {
      recordings.delete(path)
      forgetRecording(path)
    },
  }
}

function read(path: string): Uint8Array<ArrayBuffer> {
  const file = recordings.get(path)
  if (!file) throw new Error(`There is no recording at ${path}`)
  return file
}
