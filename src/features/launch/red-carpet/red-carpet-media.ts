/*
 * Gives the souvenirs their way to the phone: asking for the save permission, downloading and
 * sharing through the app's poster port, and saving under a fixed file name.
 */
import {
  ensurePhotoSavePermission,
  promptPhotoSavePermissionIfBlocked,
} from '@/components/permission/permission-prompts'
import { savePicture } from '@/platform/pictures'
import { createAppPosterPort } from '../post-event/poster-port'
import type { RedCarpetMediaPort } from './souvenirs'

/**
 * Taken once on loading, so all ports share these two functions.
 */
const { download, share } = createAppPosterPort()

export const createRedCarpetMediaPort = (): RedCarpetMediaPort => ({
  recoverBlockedSave: promptPhotoSavePermissionIfBlocked,
  confirm: (isCurrent) => ensurePhotoSavePermission('image-save-red-carpet', isCurrent),
  download: (url) => download(url, {}),
  share,
  save: (file) => savePicture(file, 'Tavlo.jpg'),
})
