import { shellModule } from './shell'

export interface TemporaryFile {
  path: string
  remove(): void
}

/** Downloads a file that is there until it is removed. Fails as soon as the signal says so; what comes later is removed. */
export async function downloadTemporaryFile(url: string, signal?: AbortSignal): Promise<TemporaryFile> {
  signal?.throwIfAborted()
  return new Promise((resolve, reject) => {
    signal?.addEventListener('abort', () => reject(new Error('The download was given up')), { once: true })
    download(url, signal).then((file) => {
      if (!signal?.aborted) return resolve(file)
      file.remove()
    }, reject)
  })
}

async function download(url: string, signal?: AbortSignal): Promise<TemporaryFile> {
  const files = shellModule('files')
  if (!files) return downloadToMemory(url, signal)
  const { status, temporaryPath: path } = await files.download(url, signal)
  const remove = (): void => {
    // Whatever can't be removed now is removed by the system.
    if (path) files.remove(path).catch(() => undefined)
  }
  if (status === 200 && path) return { path, remove }
  remove()
  throw new Error(`The file answered ${status}`)
}

async function downloadToMemory(url: string, signal?: AbortSignal): Promise<TemporaryFile> {
  const response = await fetch(url, { credentials: 'omit', signal })
  if (response.status !== 200) throw new Error(`The file answered ${response.status}`)
  const path = URL.createObjectURL(await response.blob())
  return { path, remove: () => URL.revokeObjectURL(path) }
}
