import { readBlobAsDataUrl } from './blob-data-url'
import { nativeFileModule } from './native-files'

/** A picked file as a "data:" address, which tells its type. Fails when it is missing or empty. */
export async function readLocalDataUrl(path: string): Promise<string> {
  const files = nativeFileModule()
  const content = files ? await readNatively(files, path) : await readInBrowser(path)
  if (typeof content !== 'string' || !content.startsWith('data:')) throw new Error('The file could not be read')
  return content
}

async function readNatively(files: NonNullable<ReturnType<typeof nativeFileModule>>, path: string): Promise<unknown> {
  const file = await files.open(path)
  return file.size > 0 ? file.read('data-url') : undefined
}

async function readInBrowser(path: string): Promise<unknown> {
  const response = await fetch(path)
  const file = await response.blob()
  if (!response.ok || file.size === 0) return undefined
  return readBlobAsDataUrl(file)
}
