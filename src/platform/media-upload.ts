import { shellModule, type MediaUploadModule } from './shell'

export type { MediaUploadModule }

/** A phone without it says so, and the app sends videos by itself. */
export function mediaUploadModule(): MediaUploadModule {
  const module = shellModule('lumoMediaUpload')
  if (!module) throw new Error('unsupported_platform')
  return module
}
