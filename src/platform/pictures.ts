import { readPictureHead, type PictureHead } from '@/lib/picture-head'
import { openFileInput, pathOfFile } from './choose-file'
import { readLocalFileBytes } from './local-file-bytes'
import { shellModule, type ChosenPicture, type PictureChoice, type PictureDocuments } from './shell'

export type { ChosenPicture, PictureChoice, PictureDocuments }

/** Opens the phone's picker, or the browser's where the shell has none of its own. */
export async function choosePictures(choice: PictureChoice): Promise<ChosenPicture[]> {
  return (shellModule('pictures')?.choose ?? choosePicturesInBrowser)(choice)
}

/** The newer picker of some phones; absent on others. */
export async function chooseMediaPictures(choice: PictureChoice): Promise<ChosenPicture[]> {
  return (shellModule('pictures')?.chooseMedia ?? choosePictures)(choice)
}

export const openPictureDocuments = () => shellModule('pictures')?.openDocuments

/** To the album of the phone; a browser puts it with the other downloads. */
export async function savePicture(path: string, filename: string): Promise<void> {
  const save = shellModule('pictures')?.saveToAlbum
  if (save) return save(path)
  const link = document.createElement('a')
  link.href = path
  link.download = filename
  link.click()
}

export async function readPictureInfo(path: string): Promise<{ width: number; height: number }> {
  const picture = new Image()
  picture.src = path
  await picture.decode()
  return { width: picture.naturalWidth, height: picture.naturalHeight }
}

/** A camera's notes and small picture come first in a photo. */
const HEAD_BYTES = 262_144

/** Reads only how the file begins, where the phone lets it. */
export async function readPictureFileHead(path: string): Promise<PictureHead> {
  return readPictureHead(await readBeginning(path).catch(() => readLocalFileBytes(path)))
}

async function readBeginning(path: string): Promise<Uint8Array> {
  const { body, ok } = await fetch(path)
  if (!ok || !body) throw new Error('The file could not be read')
  const reader = body.getReader()
  let bytes = new Uint8Array()
  while (bytes.length < HEAD_BYTES) {
    const { value } = await reader.read()
    if (!value) break
    const longer = new Uint8Array(bytes.length + value.length)
    longer.set(bytes)
    longer.set(value, bytes.length)
    bytes = longer
  }
  void reader.cancel()
  return bytes
}

/** A browser's picker may hand over any file, also of kinds that weren't asked for. Phones turn their own formats into these. */
export async function choosePicturesInBrowser({ count, sources }: PictureChoice): Promise<ChosenPicture[]> {
  const isForCamera = sources.length === 1 && sources[0] === 'camera'
  const files = await openFileInput({
    accept: 'image/jpeg,image/png,image/webp',
    multiple: count > 1,
    ...(isForCamera && { capture: 'environment' }),
  })
  return files.map((file) => ({ path: pathOfFile(file), size: file.size }))
}
