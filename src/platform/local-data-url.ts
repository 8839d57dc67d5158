import { readBlobAsDataUrl } from './blob-data-url'
import { nativeFileModule } from './native-files'

/** A picked file as a "data:" address, which tells its type. Fails when it is missing or empty. */
export async function readLocalDataUrl(path: string): Promise<string> {
  const files = nativeFileModule()
  const content = files ? await readNatively(files, path) : await readInBrowser(path)
  if (typeof content !== 'string' || !content.startsWith('data:')) throw new Error('The file could not be read')
  return withPictureType(content)
}

const OTHER_TYPE = /^data:(?!image\/)[^,]*;base64,/
/** How they begin in base64. */
const PICTURE_BEGINNINGS = [
  ['image/jpeg', /^\/9j\//],
  ['image/png', /^iVBORw0KGgo/],
  ['image/webp', /^UklGR.{6}XRUJQ/],
] as const

/** Phones and browsers tell the type by the file's ending, which what another app hands over may lack. */
function withPictureType(address: string): string {
  const [head] = OTHER_TYPE.exec(address.slice(0, 100)) ?? []
  if (!head) return address
  const beginning = address.slice(head.length, head.length + 16)
  const [type] = PICTURE_BEGINNINGS.find(([, pattern]) => pattern.test(beginning)) ?? []
  return type ? `data:${type};base64,${address.slice(head.length)}` : address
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
