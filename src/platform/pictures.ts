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
  const input = document.createElement('input')
  input.type = 'file'
  input.accept = 'image/*'
  input.multiple = count > 1
  input.hidden = true
  if (sources.length === 1 && sources[0] === 'camera') input.setAttribute('capture', 'environment')
  // Outside the document it could be cleared away while the camera is open, and nobody would hear of the picture.
  document.body.append(input)
  try {
    await new Promise((resolve, reject) => {
      input.addEventListener('change', resolve)
      input.addEventListener('cancel', () => reject(new Error('chooseImage:fail cancel')))
      input.click()
    })
    return Array.from(input.files ?? [])
      .filter(isPicture)
      .map(nameFile)
  } finally {
    input.remove()
  }
}

/** Some systems don't know the type of newer kinds of pictures. */
const isPicture = ({ type }: File): boolean => !type || type.startsWith('image/')

/** A "blob:" address says nothing of its file, but uploads need the name; what follows the "#" changes no content. */
const nameFile = (file: File): ChosenPicture => ({
  path: `${URL.createObjectURL(file)}#/${file.name}`,
  size: file.size,
})
