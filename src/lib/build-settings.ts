import type { BuildSettingName } from './build-settings-table'

export const BUILD_SETTINGS: Readonly<Partial<Record<BuildSettingName, string>>> = readSettings()

/** Gives "" for a setting that this build doesn't have. */
export function readBuildSetting(name: BuildSettingName): string {
  return BUILD_SETTINGS[name] ?? ''
}

export function isDevelopmentBuild(): boolean {
  return readBuildSetting('LUMO_BUILD_MODE') === 'development'
}

/** The lab shows a made-up premiere, which nobody may take for a real one. */
export function isPremiereLabEnabled(settings: Partial<Record<BuildSettingName, string>> = BUILD_SETTINGS): boolean {
  const mode = settings.LUMO_BUILD_MODE?.trim().toLowerCase()
  return mode === 'development' || (mode !== 'production' && settings.LUMO_DIAGNOSTICS === '1')
}

/** A released app keeps its session in the phone's secure store or not at all. */
export function isReleaseBuild(): boolean {
  return /release|^production$/i.test(readBuildSetting('LUMO_BUILD_MODE'))
}

// The local service shares the app's record types and runs outside of any build.
function readSettings() {
  try {
    return __BUILD_SETTINGS__
  } catch {
    return {}
  }
}
