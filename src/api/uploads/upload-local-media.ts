import {
  runUploadSession,
  type UploadDeclaration,
  type UploadedMedia,
  type UploadSessionOptions,
} from './upload-session'

/** Uploads a picked or recorded file in the name of whoever is signed in. */
export function uploadLocalMedia(
  declaration: UploadDeclaration,
  readBytes?: UploadSessionOptions['readBytes'],
): Promise<UploadedMedia> {
  return runUploadSession({ readBytes })(declaration)
}
