import {
  runUploadSession,
  type UploadDeclaration,
  type UploadedMedia,
  type UploadSessionOptions,
} from './upload-session'

/** Uploads a picked or recorded file for the signed-in person. */
export function uploadLocalMedia(
  declaration: UploadDeclaration,
  readBytes?: UploadSessionOptions['readBytes'],
): Promise<UploadedMedia> {
  return runUploadSession({ readBytes })(declaration)
}
