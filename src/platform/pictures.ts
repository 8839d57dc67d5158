import { shellModule, type ChosenPicture, type PictureChoice, type PictureDocuments } from './shell'

export type { ChosenPicture, PictureChoice, PictureDocuments }

/** Opens the phone's picker, or the browser's where the shell has none of its own. */
export async function choosePictures(choice: PictureChoice): Promise<ChosenPicture[]> {
  return (shellModule('pictures')?.choose ?? chooseInBrowser)(choice)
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

function chooseInBrowser({ count, sources }: PictureChoice): Promise<ChosenPicture[]> {
  const input = document.createElement('input')
  input.type = 'file'
  input.accept = 'image/*'
  input.multiple = count > 1
  if (sources.length === 1 && sources[0] === 'camera') input.setAttribute('capture', 'environment')
  return new Promise((resolve, reject) => {
    input.addEventListener('change', () => resolve(Array.from(input.files ?? [], nameFile)))
    input.addEventListener('cancel', () => reject(new Error('chooseImage:fail cancel')))
    input.click()
  })
}

/** A "blob:" address says nothing of its file, but uploads need the name; what follows the "#" changes no content. */
function nameFile(file: File): ChosenPicture {
  return { path: `${URL.createObjectURL(file)}#/${encodeURIComponent(file.name)}`, size: file.size }
}
