import { mediaUploadModule } from '@/platform/media-upload'
import type { NativeMediaUploadPort } from './media-port'
import { createNativeMediaUploadPort, isUnsupportedPlatformError } from './native-port'
import { createRuntimeMediaUploadPort } from './runtime-port'

function choosePort(): NativeMediaUploadPort {
  try {
    return createNativeMediaUploadPort(mediaUploadModule())
  } catch (error) {
    if (isUnsupportedPlatformError(error)) return createRuntimeMediaUploadPort()
    throw error
  }
}

let chosen: NativeMediaUploadPort | undefined

/** The port of this phone, chosen with the first call. When that fails, the next call tries again. */
export const getNativeMediaUploadPort = (): NativeMediaUploadPort => (chosen ??= choosePort())

/** The same, which asks nothing of the phone before it is needed. */
export function createLazyNativeMediaUploadPort(find = getNativeMediaUploadPort): NativeMediaUploadPort {
  return {
    getMediaUploadCapabilities: () => ({
      platform: 'unsupported',
      prepareLocalMedia: false,
      uploadFileRange: false,
      persistentStaging: false,
    }),
    prepareLocalMedia: async (media) => find().prepareLocalMedia(media),
    inspectPreparedLocalMedia: async (id) => find().inspectPreparedLocalMedia(id),
    uploadPreparedRange: async (range) => find().uploadPreparedRange(range),
    cancelNativeMediaTask: async (id) => find().cancelNativeMediaTask(id),
    deletePreparedLocalMedia: async (id) => find().deletePreparedLocalMedia(id),
  }
}
