/*
 * Decides which picker opens, from the phone's platform, the picture source and the build setting.
 * The platform gives a default mode, which the setting can then change.
 */
import type { SystemInformation } from '@/platform/shell'
import { detectAppPlatform } from '@/platform/system-info'

/** "legacy-image" is the picker that every phone has, "system-media" the newer one of Android. */
export type PickerMode = 'legacy-image' | 'system-media'
export type PictureSource = 'album' | 'camera'

/** The build setting LUMO_ANDROID_IMAGE_PICKER; empty means "host". */
const SETTINGS = ['host', 'system-media', 'system-document']

export function defaultImagePickerMode(system: SystemInformation | undefined): PickerMode {
  const isAndroidApp = detectAppPlatform(system) === 'android'
  return isAndroidApp ? 'system-media' : 'legacy-image'
}

export function resolveImagePickerMode(mode: PickerMode, setting: string): PickerMode {
  // With "system-document" the mode stays "system-media"; empty or "host" gives "legacy-image".
  return mode === 'system-media' && (setting || 'host') === 'host' ? 'legacy-image' : mode
}

export function resolveAlbumPickerMode(
  source: PictureSource,
  hasMediaChooser: boolean,
  setting: string,
): PictureSource | 'document' {
  // A camera pick, or a phone without the media chooser, returns here before the setting is looked
  // at.
  if (source !== 'album' || !hasMediaChooser) return source
  if (setting && !SETTINGS.includes(setting)) {
    throw new Error('Invalid LUMO_ANDROID_IMAGE_PICKER; expected system-media, system-document or host')
  }
  return setting === 'system-document' ? 'document' : 'album'
}
