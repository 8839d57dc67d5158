/// <reference types="vite/client" />

/** True in the phone build, false in the web build. Use the bare name, so that the other build's code is left out. */
declare const __PHONE__: boolean

/** True in builds that try out an ad in the home feed. Use the bare name, so that other builds hold nothing of it. */
declare const __HOME_AD_PROBE__: boolean

/** True in released builds. Use the bare name before parts that only developers see, so that a release holds nothing of it. */
declare const __PRODUCTION__: boolean

/** The build settings as they were when this build was made. Read them through `lib/build-settings`. */
declare const __BUILD_SETTINGS__: Record<string, string>

declare module '@ungap/structured-clone' {
  const clone: typeof structuredClone
  export default clone
}
