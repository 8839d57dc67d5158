/*
 * Maps a media id to a picture file on the device and falls back to the picture's address whenever
 * the file can't be had. A small record in storage, one per id, names the file, its size and the
 * time of the download. A request first waits for the one-time choice of surplus covers, then
 * looks for record and file, and downloads only if either is missing. Requests for one id share a
 * single promise, and the removal of surplus covers joins in, so a cover isn't looked up and
 * cleared away at once. Storage and file errors are turned into "no cover" on the way.
 */
import { httpUrlOrNull } from '@/lib/http-url'
import { isObjectRecord } from '@/lib/object-record'
import { settleWithin } from '@/lib/settle-within'
import { checkPicture } from './check-picture'
import { whenIdle } from './idle'
import { shellModule, type FileModule } from './shell'
import { createStorageKeyLister, type StorageKeyLister } from './storage'

export const COVER_KEY_PREFIX = 'lumo.media.cover.'

/** The cover is then loaded from its address. A connection that has stalled is free again for others. */
const DOWNLOAD_LIMIT_MS = 60_000

/** So many stay: what somebody looked at years ago has to make room. */
const MOST_COVERS = 2000

/** Cover pictures, downloaded once and kept as files. No operation throws or rejects. */
export interface CoverFileCache {
  /** Where to load the cover from: its file, else its address, else null. */
  resolveSrc(mediaId: string | null | undefined, url: string | null | undefined): Promise<string | null>
  /** The cover's file when there is one already. */
  readShareCover(mediaId: string): Promise<string | null>
  remove(mediaId: string): Promise<void>
  listBytes(): Promise<number>
  clearAll(): Promise<void>
}

export interface DownloadedFile {
  path: string
  /** 0 when unknown. */
  bytes: number
}

export interface CoverFileCacheOptions {
  adapter?: StorageKeyLister
  downloadFile?: (url: string, signal: AbortSignal) => Promise<DownloadedFile>
  fileExists?: (path: string) => Promise<boolean>
  fileBytes?: (path: string) => Promise<number>
  removeFile?: (path: string) => Promise<void>
  now?: () => number
}

/**
 * The id is stored again inside the record so that it can be compared with the one asked for. The
 * time decides which covers are the oldest.
 */
interface CoverRecord extends DownloadedFile {
  mediaId: string
  fetchedAt: number
}

export function createCoverFileCache(options: CoverFileCacheOptions = {}): CoverFileCache {
  const { adapter = createStorageKeyLister(), now = Date.now } = options
  const { downloadFile = downloadCoverFile, removeFile = removeKeptFile } = options
  const { fileBytes = keptFileBytes, fileExists = keptFileExists } = options
  const inFlight = new Map<string, Promise<string | null>>()
  /** The oldest of too many. Chosen once, before any cover is looked for: none that is shown may disappear. */
  const surplus = new Set<string>()
  // Set by the first request and never reset, so each cache chooses its surplus once and later
  // requests wait for the same promise.
  let choosing: Promise<void> | undefined

  const readRecord = async (mediaId: string): Promise<CoverRecord | null> =>
    decodeCoverRecord(await adapter.read(COVER_KEY_PREFIX + mediaId).catch(() => null))

  async function findFile(mediaId: string): Promise<CoverRecord | null> {
    // This has to come before the first await: from here on removeSurplus skips the cover, even if
    // it was next in line.
    surplus.delete(mediaId)
    const record = await readRecord(mediaId)
    return record && (await fileExists(record.path).catch(() => false)) ? record : null
  }

  async function download(mediaId: string, url: string): Promise<string> {
    const ending = new AbortController()
    const downloaded = downloadFile(url, ending.signal)
    // At the limit the callback both aborts the download and supplies the error, which
    // findOrDownload turns into null.
    const { path, bytes } = await settleWithin(downloaded, DOWNLOAD_LIMIT_MS, () => {
      ending.abort()
      return new Error('cover_download_timeout')
    })
    if (!path.trim()) throw new Error('cover_download_path_missing')
    const record: CoverRecord = { mediaId, path, fetchedAt: now(), bytes: usableBytes(bytes) }
    // If the record can't be written, the path is still good for this request. The next one finds
    // no record and downloads again.
    await adapter.write(COVER_KEY_PREFIX + mediaId, record).catch(() => undefined)
    return path
  }

  async function findOrDownload(mediaId: string, url: string | null): Promise<string | null> {
    const kept = await findFile(mediaId)
    return kept?.path ?? (url && download(mediaId, url).catch(() => null))
  }

  async function remove(mediaId: string): Promise<void> {
    const id = mediaId.trim()
    if (!id) return
    // The record is read first because it alone knows the path. Its key is removed even when it
    // can't be decoded or the file can't be deleted.
    const record = await readRecord(id)
    if (record) await removeFile(record.path).catch(() => undefined)
    await adapter.remove(COVER_KEY_PREFIX + id).catch(() => undefined)
  }

  const listIds = async (): Promise<string[]> => {
    // A listing that fails counts as empty: the size is then 0, and nothing is cleared or chosen
    // as surplus.
    const keys = await adapter.listKeys().catch(() => [])
    return keys.filter((key) => key.startsWith(COVER_KEY_PREFIX)).map((key) => key.slice(COVER_KEY_PREFIX.length))
  }

  async function chooseSurplus(): Promise<void> {
    const ids = await listIds()
    if (ids.length <= MOST_COVERS) return
    // A record that can't be read gets the age 0, so it sorts last and is among the first to go.
    const readAge = async (id: string) => ({ id, fetchedAt: (await readRecord(id))?.fetchedAt ?? 0 })
    const covers = await Promise.all(ids.map(readAge))
    covers.sort((one, other) => other.fetchedAt - one.fetchedAt)
    // With 2003 covers sorted from new to old, the slice from 2000 leaves the three oldest.
    for (const { id } of covers.slice(MOST_COVERS)) surplus.add(id)
    // Not awaited: a request waits for the choice, not for the slow removal.
    void removeSurplus()
  }

  async function removeSurplus(): Promise<void> {
    for (const id of surplus) {
      await new Promise<void>((resolve) => void whenIdle(resolve))
      // The delete gives false when findFile has spared the cover during the idle wait. Otherwise
      // the removal is shared, and a request that meets it gets null and uses the address.
      if (surplus.delete(id)) await share(id, () => remove(id).then(() => null))
    }
  }

  /** Whoever looks for a cover while it is on its way, or removed, gets the same answer. */
  function share(id: string, resolve: () => Promise<string | null>): Promise<string | null> {
    // The entry goes once the promise settles, whether it succeeds or fails, so a later request
    // starts afresh. The callback can't run before the entry is set below.
    const resolution = inFlight.get(id) ?? resolve().finally(() => inFlight.delete(id))
    inFlight.set(id, resolution)
    return resolution
  }

  async function bytesOf(mediaId: string): Promise<number> {
    const record = await readRecord(mediaId)
    // A recorded size of 0 means unknown, so the file itself is asked. If that fails too, the
    // cover counts as 0.
    return record ? record.bytes || usableBytes(await fileBytes(record.path).catch(() => 0)) : 0
  }

  return {
    async resolveSrc(mediaId, url) {
      const id = mediaId?.trim()
      const remote = httpUrlOrNull(url)
      if (!id) return remote
      // The choice must be complete before findFile runs. A cover looked up earlier could still be
      // added to the surplus afterwards and vanish while it is shown.
      await (choosing ??= chooseSurplus())
      return (await share(id, () => findOrDownload(id, remote))) ?? remote
    },
    async readShareCover(mediaId) {
      const record = await findFile(mediaId)
      // A record decoded without an id has '' here and so doesn't match a real id, though
      // resolveSrc would still use its file.
      return record?.mediaId === mediaId ? record.path : null
    },
    remove,
    async listBytes() {
      const sizes = await Promise.all((await listIds()).map(bytesOf))
      return sizes.reduce((sum, bytes) => sum + bytes, 0)
    },
    async clearAll() {
      await Promise.all((await listIds()).map(remove))
    },
  }
}

export function decodeCoverRecord(value: unknown): CoverRecord | null {
  if (!isObjectRecord(value) || typeof value.path !== 'string' || !value.path.trim()) return null
  if (typeof value.fetchedAt !== 'number' || !Number.isFinite(value.fetchedAt)) return null
  const mediaId = typeof value.mediaId === 'string' ? value.mediaId : ''
  return { mediaId, path: value.path, fetchedAt: value.fetchedAt, bytes: usableBytes(value.bytes) }
}

function usableBytes(bytes: unknown): number {
  // NaN, Infinity, negative numbers and anything that isn't a number become 0, the sign for an
  // unknown size.
  return typeof bytes === 'number' && Number.isFinite(bytes) && bytes > 0 ? bytes : 0
}

// A browser keeps no files: there every download fails, and covers are loaded from their address.

function files(): FileModule {
  const module = shellModule('files')
  if (!module) throw new Error('files_unavailable')
  return module
}

async function downloadCoverFile(url: string, signal: AbortSignal): Promise<DownloadedFile> {
  const { status, temporaryPath } = await files().download(url, signal)
  // A file that comes too late stays temporary.
  signal.throwIfAborted()
  if (status !== 200 || !temporaryPath) throw new Error('cover_download_failed')
  // A page that protects or replaces the server may come in its place, and would be kept for good.
  await checkPicture(temporaryPath)
  try {
    const path = await files().keep(temporaryPath)
    return { path, bytes: await keptFileBytes(path) }
  } catch {
    // When keeping fails, the temporary file serves as the cover. Once it is gone, findFile no
    // longer accepts the record and the cover is downloaded again.
    return { path: temporaryPath, bytes: 0 }
  }
}

const keptFileBytes = async (path: string): Promise<number> =>
  files()
    .size(path)
    .catch(() => 0)
const removeKeptFile = async (path: string): Promise<void> => files().remove(path)

async function keptFileExists(path: string): Promise<boolean> {
  // Only success counts, not the number: a missing file is expected to reject, which findFile
  // takes for "not there".
  await files().size(path)
  return true
}

let coverFileCache: CoverFileCache | undefined

export function getCoverFileCache(): CoverFileCache {
  // One instance for the whole app, because requests can share downloads and surplus only within
  // the same cache.
  coverFileCache ??= createCoverFileCache()
  return coverFileCache
}

export const resolveCachedCoverSrc: CoverFileCache['resolveSrc'] = (mediaId, url) =>
  getCoverFileCache().resolveSrc(mediaId, url)
export const removeCachedCover: CoverFileCache['remove'] = (mediaId) => getCoverFileCache().remove(mediaId)
export const clearCoverCache: CoverFileCache['clearAll'] = () => getCoverFileCache().clearAll()
