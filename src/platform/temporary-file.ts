import { shellModule } from './shell'

export interface TemporaryFile {
  path: string
  remove(): void
}

interface DownloadOptions {
  signal?: AbortSignal
  timeoutMs?: number
  headers?: Readonly<Record<string, string>>
}

/** The server has answered, but not with the file. */
export class DownloadRefused extends Error {
  constructor(readonly status: number) {
    super(`The file answered ${status}`)
  }
}

/** Downloads a file that is there until it is removed. Fails as soon as the signal says so; what comes later is removed. */
export async function downloadTemporaryFile(
  url: string,
  { signal, timeoutMs, headers }: DownloadOptions = {},
): Promise<TemporaryFile> {
  signal?.throwIfAborted()
  const ending = new AbortController()
  let timer: ReturnType<typeof setTimeout> | undefined
  return new Promise((resolve, reject) => {
    const giveUp = (reason: string): void => {
      clearTimeout(timer)
      reject(new Error(reason))
      ending.abort()
    }
    signal?.addEventListener('abort', () => giveUp('The download was given up'), { once: true })
    if (timeoutMs) timer = setTimeout(giveUp, timeoutMs, 'Download timeout')
    download(url, ending.signal, headers)
      .then((file) => (ending.signal.aborted ? file.remove() : resolve(file)), reject)
      .finally(() => clearTimeout(timer))
  })
}

async function download(url: string, signal: AbortSignal, headers: DownloadOptions['headers']): Promise<TemporaryFile> {
  const files = shellModule('files')
  if (!files) return downloadToMemory(url, { signal, headers })
  const { status, temporaryPath: path } = await files.download(url, signal, headers)
  const remove = (): void => {
    // A file that can't be removed now is removed by the system.
    if (path) files.remove(path).catch(() => undefined)
  }
  if (isSuccess(status) && path) return { path, remove }
  remove()
  throw new DownloadRefused(status)
}

async function downloadToMemory(url: string, options: RequestInit): Promise<TemporaryFile> {
  const ask = (cache: RequestCache) => fetch(url, { credentials: 'omit', cache, ...options })
  // Some hosts let a page read a picture only if it says who it is. An `<img>` doesn't, and the browser keeps what that got.
  const response = await ask('default').catch(() => ask('reload'))
  if (!isSuccess(response.status)) throw new DownloadRefused(response.status)
  const path = URL.createObjectURL(await response.blob())
  return { path, remove: () => URL.revokeObjectURL(path) }
}

const isSuccess = (status: number): boolean => status >= 200 && status < 300
