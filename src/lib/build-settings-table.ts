/**
 * Every setting that a build can be given through its environment, with the value it has when nothing is said.
 * Vite reads this table too, so it imports nothing.
 */
const BUILD_SETTING_DEFAULTS = {
  /** "api" is the only mode. */
  LUMO_RUNTIME_MODE: 'api',
  /** Origin of the service that the app talks to. Required; "" means the page's own origin (web build only). */
  LUMO_API_BASE_URL: 'https://api.tavlo.example',
  LUMO_API_BASE_URL_LOCAL: 'http://192.168.1.10:8000',
  /** The test environment's service. The local servers put themselves here, so that invitation links work. */
  LUMO_API_BASE_URL_TEST: 'https://api.test.tavlo.example',
  LUMO_API_BASE_URL_PROD: 'https://api.tavlo.example',
  /** A bare https origin. Used when the service belongs to no known environment. */
  LUMO_PUBLIC_SHARE_ORIGIN: 'https://share.tavlo.example',
  /** Names the legal documents in force, which lie beside it. An https address that ends in "manifest.json". */
  LUMO_LEGAL_MANIFEST_URL: 'https://www.tavlo.example/legal/mobile/manifest.json',
  /** How many milliseconds reads may be behind writes, where the platform answers them from copies. Reads then wait as long. */
  LUMO_READ_LAG_MS: '0',
  /** "host" is the system's own picture chooser; "system-media" and "system-document" are the others. */
  LUMO_ANDROID_IMAGE_PICKER: 'host',
  LUMO_ANDROID_HOME_NATIVE_COMMENT_INPUT: '1',
  LUMO_ANDROID_HOME_NATIVE_DANMAKU_COMPOSER: '1',
  LUMO_ANDROID_PLAYER_NATIVE_COMMENT_INPUT: '1',
  LUMO_ANDROID_PLAYER_NATIVE_DANMAKU_COMPOSER: '1',
  LUMO_BUILD_TARGET: 'prod',
  LUMO_HOME_AD_PROBE: '0',
  /** "off" switches the page cache off. */
  LUMO_PAGE_CACHE: '',
  /** The second service lane exists only when this is set. */
  REVIEW_API_ORIGIN: '',
  /** The payment sandbox's service; "" when there is none. */
  LUMO_PAYMENT_SANDBOX_ORIGIN: '',
  /** "1" shows run-time errors in a dialog and writes measuring lines to the log. */
  LUMO_DIAGNOSTICS: '',
  /** The build that those lines come from, as a JSON record. */
  LUMO_DIAGNOSTICS_BUILD_IDENTITY: '',
  /** "off", "0" and "off" keep the neighbours of a playing video from being prepared; one of them is enough. */
  LUMO_PRELOAD_POLICY: '',
  LUMO_NEXT_VIDEO_PREPARE: '',
  LUMO_MEDIA_PREFIX_PREFETCH: '',
  /** How much of the next video the home feed loads ahead. */
  LUMO_NEXT_VIDEO_PRELOAD_SECONDS: '5',
  /** "1" lets a development web build play and read whole works. A released build never does. */
  LUMO_H5_FULL_PLAYER: '',
  LUMO_H5_FULL_READER: '',
  /** "1" opens the player probe at launch. It needs LUMO_DIAGNOSTICS, too. */
  LUMO_STAGE0_AUTORUN: '',
  /** The two clips of the player probe; "" means public ones. */
  LUMO_STAGE0_CLIP_A_URL: '',
  LUMO_STAGE0_CLIP_B_URL: '',
  /** The commit that the build was made of. Git tells it when nothing is said. */
  LUMO_BUILD_SHA: '',
  LUMO_STITCH_SPIKE: '',
  /** Test services that take their time over the assets of promo videos: origins, parted by commas. */
  LUMO_PROMO_SLOW_ORIGINS: '',
  /** "false" brings back the first version of the asset library, which can only be looked at. */
  LUMO_LIBRARY_V2: '',
  /** The build mode that the app's own rules read; it is not Vite's mode, which only names the build. */
  LUMO_BUILD_MODE: 'production',
} as const satisfies Record<string, string>

export type BuildSettingName = keyof typeof BUILD_SETTING_DEFAULTS

/** The table with the values that the environment gives. */
export function buildSettingsFrom(environment: Record<string, string | undefined>): Record<BuildSettingName, string> {
  const names = Object.keys(BUILD_SETTING_DEFAULTS) as BuildSettingName[]
  return Object.fromEntries(names.map((name) => [name, environment[name] ?? BUILD_SETTING_DEFAULTS[name]])) as Record<
    BuildSettingName,
    string
  >
}
