import { ensurePhotoSavePermission } from '@/components/permission/permission-prompts'
import { settleWithin } from '@/lib/settle-within'
import { releaseDrawnFile } from '@/platform/canvas'
import { pageOrigin } from '@/platform/page-origin'
import { savePicture } from '@/platform/pictures'
import { sharePicture, sharePictureInBrowser } from '@/platform/share'
import { downloadTemporaryFile, DownloadRefused } from '@/platform/temporary-file'
import { NATIVE_ANSWER_MS } from '../native-answers'

export type PosterHeaders = Readonly<Record<string, string>>

/** What this build can do with a picture. */
export interface PosterPort {
  platform: 'app' | 'browser'
  /** Stands for a service that has no address of its own. */
  serviceOrigin: string
  /** Gives the local file. */
  download(url: string, headers: PosterHeaders): Promise<string>
  /** What a page shows of that file. */
  source(file: string): string
  release(source: string): void
  share(file: string): Promise<void>
  /** "permission-handled": the user was told how to allow it, and nothing was saved. */
  save(file: string, isCurrent: () => boolean): Promise<'saved' | 'permission-handled'>
}

export class PosterDownloadError extends Error {
  constructor(readonly status: number) {
    super('poster_download_failed')
  }
}

const DOWNLOAD_MS = 30_000
const FILE_NAME = 'Tavlo.jpg'

async function download(url: string, headers: PosterHeaders): Promise<string> {
  try {
    return (await downloadTemporaryFile(url, { timeoutMs: DOWNLOAD_MS, headers })).path
  } catch (error) {
    throw error instanceof DownloadRefused ? new PosterDownloadError(error.status) : error
  }
}

function source(file: string): string {
  if (!file) throw new Error('poster_file_unavailable')
  return file
}

export const createAppPosterPort = (): PosterPort => ({
  platform: 'app',
  serviceOrigin: '',
  download,
  source,
  // Another app may still be reading the file. The system removes it.
  release: () => undefined,
  share: sharePicture,
  async save(file, isCurrent) {
    const answer = await ensurePhotoSavePermission('image-save-poster', isCurrent)
    if (answer === 'permission-handled') return answer
    if (!answer) throw new Error('cancel')
    if (!isCurrent()) throw new Error('poster_session_changed')
    await settleWithin(savePicture(source(file), FILE_NAME), NATIVE_ANSWER_MS, () => new Error('save_outcome_unknown'))
    return 'saved'
  },
})

const createBrowserPosterPort = (): PosterPort => ({
  platform: 'browser',
  serviceOrigin: pageOrigin(),
  download,
  source,
  release: releaseDrawnFile,
  share: (file) => sharePictureInBrowser(file, FILE_NAME),
  async save(file) {
    await savePicture(source(file), FILE_NAME)
    return 'saved'
  },
})

export const defaultPosterPort = (): PosterPort => (__PHONE__ ? createAppPosterPort() : createBrowserPosterPort())
