import {
  ensurePhotoSavePermission,
  promptPhotoSavePermissionIfBlocked,
} from '@/components/permission/permission-prompts'
import { savePicture } from '@/platform/pictures'
import { sharePicture } from '@/platform/share'
import { downloadTemporaryFile } from '@/platform/temporary-file'
import type { RedCarpetMediaPort } from './souvenirs'

const DOWNLOAD_MS = 30_000

export const createRedCarpetMediaPort = (): RedCarpetMediaPort => ({
  recoverBlockedSave: promptPhotoSavePermissionIfBlocked,
  confirm: (isCurrent) => ensurePhotoSavePermission('image-save-red-carpet', isCurrent),
  download: async (url) => (await downloadTemporaryFile(url, { timeoutMs: DOWNLOAD_MS })).path,
  share: sharePicture,
  save: (file) => savePicture(file, 'Tavlo.jpg'),
})
