import type { PictureModule } from '@/platform/shell'
import type { Pose } from './pose'

/** Pictures are chosen with the browser's own picker. What went to the album can be read from `window.posedPhone.album`. */
export const posePictures = (pose: Pose): Partial<PictureModule> => ({
  saveToAlbum: async (path) => void pose.album.push(path),
})
