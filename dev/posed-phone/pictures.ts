import { chooseAnyFileInBrowser } from '@/platform/choose-file'
import {
  choosePicturesInBrowser,
  readPictureFileHead,
  type ChosenPicture,
  type PictureChoice,
} from '@/platform/pictures'
import type { DocumentModule, PictureModule } from '@/platform/shell'
import { coverApp } from './cover-app'
import type { Pose } from './pose'

/**
 * The album is this computer: pictures are chosen with the browser's picker. What the app has saved there can be read
 * from `window.posedPhone.album`.
 */
export function posePictures(pose: Pose): Partial<PictureModule> {
  const choose = (choice: PictureChoice) => coverApp(() => choosePicturesInBrowser(choice))
  return {
    choose,
    chooseMedia: choose,
    saveToAlbum: async (path) => void pose.album.push(await copyOf(path)),
    openDocuments: pose.system === 'android' ? openDocuments : undefined,
  }
}

/** An album keeps its own pictures: the app may remove the file right away. */
async function copyOf(path: string): Promise<string> {
  return path.startsWith('blob:') ? URL.createObjectURL(await (await fetch(path)).blob()) : path
}

/** The files of this computer, in place of the phone's. */
export const poseDocuments = (): DocumentModule => ({
  choose: (extensions) => coverApp(() => chooseAnyFileInBrowser(extensions)),
})

/** Android's way to any file that another app offers. What it hands over can be read until it is given back. */
const openDocuments: PictureModule['openDocuments'] = ({ count, maxBytes }, onResult) => {
  let files: ChosenPicture[] = []
  const answer = async (): Promise<object> => {
    files = await coverApp(() => choosePicturesInBrowser({ count, sources: ['album'], quality: 'original' }))
    if (files.length > count) return { error: 'count' }
    if (files.some(({ size = 0 }) => size > maxBytes)) return { error: 'size' }
    const heads = await Promise.all(files.map(({ path }) => readPictureFileHead(path)))
    if (heads.some(({ format }) => format === 'other')) return { error: 'type' }
    return { files: files.map(({ path, size }) => ({ tempFilePath: path, size })) }
  }
  void answer()
    .catch(() => ({ error: 'cancel' }))
    .then((result) => onResult(JSON.stringify(result)))
  return { cancel: () => files.forEach(({ path }) => giveBack(path)), discard: giveBack }
}

const giveBack = (path: string): void => URL.revokeObjectURL(path.replace(/#.*/, ''))
