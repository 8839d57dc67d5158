import { openFileInput, pathOfFile } from './choose-file'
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

/** Fails when the picture can't be shown. Nothing of it stays in memory. */
export async function checkPicture(path: string): Promise<void> {
  const picture = new Image()
  picture.src = path
  try {
    await picture.decode()
  } finally {
    picture.removeAttribute('src')
  }
}

/** A browser's picker takes any file, whatever it is asked for. What is no picture is left out. */
export async function choosePicturesInBrowser({ count, sources }: PictureChoice): Promise<ChosenPicture[]> {
  const isForCamera = sources.length === 1 && sources[0] === 'camera'
  const files = await openFileInput({
    accept: 'image/*',
    multiple: count > 1,
    ...(isForCamera && { capture: 'environment' }),
  })
  return files.filter(isPicture).map((file) => ({ path: pathOfFile(file), size: file.size }))
}

/** Some systems don't know the type of newer kinds of pictures. */
const isPicture = ({ type }: File): boolean => !type || type.startsWith('image/')
