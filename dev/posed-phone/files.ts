/*
 * Poses a phone's file system on the browser's cache storage, with an absolute path as the key of
 * each file. Downloads, kept files and files opened as objects share the same few helpers for
 * finding, writing, moving and removing. Recordings are written without their caller waiting, so a
 * shared set of pending writes is settled before a file is looked up. The posed system decides
 * which of the optional direct reads are offered.
 */
import type { FileModule, NativeFile, NativeFileModule } from '@/platform/shell'
import { encodeBase64 } from '@/lib/encoding'
import { createUuid } from '@/platform/random'
import { KEPT_FILES, KEPT_FOLDER, TEMPORARY_FOLDER } from '../media-places'
import type { Pose } from './pose'

/**
 * Files live in the browser's cache storage, so they survive a reload; the media worker answers for their paths.
 * Pickers also hand out "blob:" addresses, which are read where they are.
 */
const folder = (): Promise<Cache> => caches.open(KEPT_FILES)

/** `_doc/a.wav`, `/_doc/a.wav`, `file:///_doc/a.wav` and the whole address are one file. */
const placeOf = (address: string): string => new URL(address, location.origin).pathname

const writing = new Set<Promise<void>>()

/** Recorders answer before their file is written. A read waits for it. */
export function keepRecording(path: string, file: Uint8Array<ArrayBuffer>): void {
  // The clean-up runs only after this statement is done, so it can name the promise assigned here.
  // It takes the write out of the set after a failure too.
  const written = write(path, new Response(file)).finally(() => writing.delete(written))
  writing.add(written)
}

export const forgetRecording = (path: string): void => void remove(path)

export async function readFilesBelow(folderPath: string): Promise<[path: string, file: Uint8Array<ArrayBuffer>][]> {
  // Cache keys are percent-encoded addresses, so they are decoded before they are compared with a
  // plain folder path.
  const paths = (await (await folder()).keys()).map(({ url }) => decodeURI(new URL(url).pathname))
  const wanted = paths.filter((path) => path.startsWith(folderPath))
  return Promise.all(wanted.map(async (path) => [path, new Uint8Array(await (await find(path)).arrayBuffer())]))
}

async function find(address: string): Promise<Response> {
  // A failed write doesn't fail the read here; its file is simply not found below.
  await Promise.allSettled(writing)
  // An address the browser can no longer fetch ends as undefined, like a path missing from the
  // cache, so both give the same error with code 14.
  const file = address.startsWith('blob:')
    ? await fetch(address).catch(() => undefined)
    : await (await folder()).match(placeOf(address))
  if (!file) throw Object.assign(new Error(`No file at ${address}`), { code: 14 })
  return file
}

async function write(address: string, file: Response): Promise<void> {
  await (await folder()).put(placeOf(address), file)
}

async function remove(address: string): Promise<void> {
  await (await folder()).delete(placeOf(address))
}

async function move(from: string, to: string): Promise<void> {
  // A missing source throws here, before anything is written or removed.
  await write(to, await find(from))
  await remove(from)
}

export function poseFiles({ system }: Pose): FileModule {
  return {
    async download(url, signal, headers) {
      const response = await fetch(url, { credentials: 'omit', signal, headers })
      const temporaryPath = `${TEMPORARY_FOLDER}${createUuid()}`
      // Only a successful answer is stored. Otherwise the path is returned with no file behind it,
      // and the status tells the caller so.
      if (response.ok) await write(temporaryPath, response.clone())
      return { status: response.status, temporaryPath }
    },
    async keep(temporaryPath) {
      const path = temporaryPath.replace(TEMPORARY_FOLDER, KEPT_FOLDER)
      await move(temporaryPath, path)
      return path
    },
    size: async (path) => (await (await find(path)).blob()).size,
    remove,
    saved: async () => (await (await folder()).keys()).map(({ url }) => new URL(url).pathname.slice(1)),
    // One system reads any file in one call, the others only through their file interface below.
    read: system === 'harmony' ? async (path) => new Uint8Array(await (await find(path)).arrayBuffer()) : undefined,
  }
}

export function poseNativeFiles(pose: Pose): NativeFileModule {
  const readBase64 = async (path: string): Promise<string> =>
    encodeBase64(new Uint8Array(await (await find(path)).arrayBuffer()))
  return {
    open,
    async copy(address, folderPath, name) {
      // The folders `_doc` and `_doc/` both lead to `_doc/a.wav`.
      const path = `${folderPath.replace(/\/$/, '')}/${name}`
      // Comes before the lookup, so a full disk is reported even when the source is missing.
      if (pose.disk === 'full') throw Object.assign(new Error('No space left on device'), { code: 12 })
      await write(path, await find(address))
      return open(path)
    },
    async rename(address, name) {
      // Swaps only what follows the last slash: `/_doc/a.wav` renamed to `b.wav` becomes
      // `/_doc/b.wav`.
      const path = placeOf(address).replace(/[^/]*$/, name)
      await move(address, path)
      return open(path)
    },
    async remove(address) {
      // Deleting a missing cache entry raises no error, so this lookup is what makes the removal
      // of an unknown file fail.
      await find(address)
      await remove(address)
    },
    toLocalUrl: (path) => (path.startsWith('blob:') ? path : location.origin + placeOf(path)),
    toAbsolutePath: (path) => (path.startsWith('blob:') ? '' : placeOf(path)),
    readBase64: pose.system === 'android' ? readBase64 : undefined,
  }
}

async function open(address: string): Promise<NativeFile> {
  // The contents are taken once, so the size and later reads agree even if the file is replaced or
  // removed afterwards.
  const blob = await (await find(address)).blob()
  const fullPath = placeOf(address)
  return {
    fullPath,
    localUrl: location.origin + fullPath,
    size: blob.size,
    read: (form) => (form === 'bytes' ? blob.arrayBuffer() : readAsDataUrl(blob)),
  }
}

/**
 * FileReaderSync exists only in workers. The id is sent back with the text so that the page can
 * match the answer to its request.
 */
const READER = `onmessage = ({ data: [id, blob] }) => postMessage([id, new FileReaderSync().readAsDataURL(blob)])`
let reader: Worker | undefined
let reads = 0

/** Beside the page, as a phone's own system reads: minutes of sound would hold it up. */
function readAsDataUrl(blob: Blob): Promise<unknown> {
  const worker = (reader ??= new Worker(URL.createObjectURL(new Blob([READER]))))
  // All reads share one worker, and each listener hears every answer. With reads 1 and 2 under
  // way, the answer for 2 is passed over by the listener of 1.
  const own = (reads += 1)
  return new Promise((resolve, reject) => {
    const onAnswer = ({ data: [id, text] }: MessageEvent<[number, string]>): void => {
      if (id !== own) return
      worker.removeEventListener('message', onAnswer)
      resolve(text)
    }
    worker.addEventListener('message', onAnswer)
    worker.addEventListener('error', reject, { once: true })
    worker.postMessage([own, blob])
  })
}

/** What an earlier run downloaded and didn't keep. */
export async function removeTemporaryFiles(): Promise<void> {
  const files = await (await folder()).keys()
  const isTemporary = ({ url }: Request): boolean => new URL(url).pathname.startsWith(TEMPORARY_FOLDER)
  await Promise.all(files.filter(isTemporary).map(async ({ url }) => remove(url)))
}
