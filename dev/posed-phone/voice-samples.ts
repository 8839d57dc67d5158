/*
 * Keeps voice recordings on top of the file module that it is given. A picked file and a finished
 * recording both end in `keep`, which copies them into the account's folder and writes the
 * duration into the file name. `factsOf` reads duration and extension back from that name, so a
 * stored sound is never decoded again. The name that `keep` builds and the pattern in `factsOf`
 * must therefore change together.
 */
import { openFileInput, pathOfFile } from '@/platform/choose-file'
import type { NativeFile, NativeFileModule, VoiceSampleModule } from '@/platform/shell'
import { createUuid } from '@/platform/random'
import { coverApp } from './cover-app'

const LONGEST_MS = 30_000
const MIME_TYPES: Partial<Record<string, string>> = { mp3: 'audio/mpeg', m4a: 'audio/mp4' }

/** A folder for each account. A file's name says how long it takes, so that it is told the same each time. */
export function poseVoiceSamples(files: NativeFileModule): VoiceSampleModule {
  async function keep(path: string, accountId: string, extension: string, durationMs: number): Promise<object> {
    // Encoding keeps an account id one folder deep: a slash in it becomes %2F.
    const folder = `_doc/voice-samples/${encodeURIComponent(accountId)}`
    // 12345.6 ms of an mp3 ends the name in "-12346.mp3", from which `factsOf` tells 12346 and
    // mp3. Without the rounding, its digits-only pattern would miss the part before the point.
    const name = `${createUuid()}-${Math.round(durationMs)}.${extension}`
    const file = await files.copy(path, folder, name).catch(() => {
      throw new Error('ceremony_recording_store_failed')
    })
    return factsOf(file)
  }

  return {
    async pickRecording(accountId) {
      const [file] = await coverApp(() => openFileInput({ accept: '.mp3,.m4a' }).catch(() => []))
      if (!file) return null
      const durationMs = await measure(await file.arrayBuffer())
      // Checked before `keep`, so a file that is too long leaves no copy behind. Exactly 30 000 ms
      // still passes.
      if (durationMs > LONGEST_MS) throw new Error('The file takes longer than 30 s')
      return keep(pathOfFile(file), accountId, extensionOf(file.name), durationMs)
    },
    async saveRecording(temporaryPath, accountId, durationMs) {
      const isPicked = temporaryPath.startsWith('blob:')
      // A recorder's file is no MP3, whose name it may have.
      const extension = isPicked ? extensionOf(temporaryPath) : 'm4a'
      return keep(temporaryPath, accountId, extension, durationMs ?? (await measureFile(files, temporaryPath)))
    },
    statRecording: async (path) => factsOf(await find(files, path)),
    async deleteRecording(path) {
      // Opening it first makes a missing recording fail with the same message as in
      // `statRecording`.
      await find(files, path)
      await files.remove(path)
    },
  }
}

/**
 * The greedy pattern cuts up to the last dot: "a.b.MP3" gives "mp3". A name without a dot comes
 * back whole, in lower case.
 */
const extensionOf = (name: string): string => name.replace(/.*\./, '').toLowerCase()

function factsOf({ fullPath, size }: NativeFile): object {
  const [, durationMs, fileExtension = ''] = /-(\d+)\.(\w+)$/.exec(fullPath) ?? []
  return {
    savedFilePath: fullPath,
    durationMs: Number(durationMs),
    sizeBytes: size,
    fileExtension,
    mimeType: MIME_TYPES[fileExtension],
  }
}

async function find(files: NativeFileModule, path: string): Promise<NativeFile> {
  return files.open(path).catch(() => {
    throw new Error('recording not found')
  })
}

async function measureFile(files: NativeFileModule, path: string): Promise<number> {
  const file = await files.open(path)
  return measure((await file.read('bytes')) as ArrayBuffer)
}

async function measure(bytes: ArrayBuffer): Promise<number> {
  // The context only decodes and renders nothing, so one channel and one frame are enough. The
  // duration comes in seconds.
  const sound = await new OfflineAudioContext(1, 1, 16_000).decodeAudioData(bytes)
  return sound.duration * 1000
}
