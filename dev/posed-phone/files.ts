import type { FileModule } from '@/platform/shell'
import { KEPT_FILES, KEPT_FOLDER, TEMPORARY_FOLDER } from '../media-places'

/** Files live in the browser's cache storage; the media worker answers for their paths. */
export function poseFiles(): FileModule {
  const folder = caches.open(KEPT_FILES)

  const find = async (path: string): Promise<Response> => {
    const file = await (await folder).match(path)
    if (!file) throw new Error(`No file at ${path}`)
    return file
  }

  return {
    async download(url) {
      const response = await fetch(url, { credentials: 'omit' })
      const temporaryPath = `${TEMPORARY_FOLDER}${crypto.randomUUID()}`
      if (response.ok) await (await folder).put(temporaryPath, response.clone())
      return { status: response.status, temporaryPath }
    },
    async keep(temporaryPath) {
      const path = temporaryPath.replace(TEMPORARY_FOLDER, KEPT_FOLDER)
      await (await folder).put(path, await find(temporaryPath))
      await (await folder).delete(temporaryPath)
      return path
    },
    size: async (path) => (await (await find(path)).blob()).size,
    remove: async (path) => void (await (await folder).delete(path)),
  }
}

/** What an earlier run downloaded and didn't keep. */
export async function removeTemporaryFiles(): Promise<void> {
  const folder = await caches.open(KEPT_FILES)
  const files = await folder.keys()
  const isTemporary = ({ url }: Request): boolean => new URL(url).pathname.startsWith(TEMPORARY_FOLDER)
  await Promise.all(files.filter(isTemporary).map((file) => folder.delete(file)))
}
