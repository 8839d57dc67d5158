import type { ScreenAwakeModule } from '@/platform/shell'

/** A browser lets go of its own lock whenever the page is hidden, as a phone does. */
export function poseScreenAwake(): ScreenAwakeModule {
  let lock: Promise<WakeLockSentinel | undefined> | undefined
  return {
    keep(isWanted) {
      void lock?.then((held) => held?.release())
      lock = isWanted ? navigator.wakeLock?.request('screen').catch(() => undefined) : undefined
    },
  }
}
