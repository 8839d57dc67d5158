import { readBuildSetting } from '@/lib/build-settings'
import { pause } from '@/lib/pause'
import { monotonicNowMs } from '@/platform/clock'

/**
 * How far the copies may be behind from which some platforms answer reads. A read that follows a change waits for them, so no
 * feature needs to tell older answers from newer ones.
 */
export const copies = { lagMs: Number(readBuildSetting('LUMO_READ_LAG_MS')) || 0, lastChangeMs: -Infinity }

/** What is changed all the time. No read waits for these. A star stands for an id. */
const CHANGED_ALL_THE_TIME = [
  'likes|reading-progress|consumption|releases/*/(chapters|episodes|videos)|minor-mode/viewing',
  'ad-events|events|playback-analytics|creation/metrics|creation/chats/*/read-aloud|upload-sessions/*/parts',
  'premieres/*/(live-events|danmaku|signatures|poster-share-events)|watch-parties/*/(events|commands)',
]
const isChangedAllTheTime = new RegExp(
  `/api/v\\d+/(${CHANGED_ALL_THE_TIME.join('|').replaceAll('*', '[^/?]+')})(?![^/:?])`,
)

/** A POST that only asks, as for a price or for pictures. */
const onlyAsks = /[/-](query|preview|quote)(?![^?])/

/** Call it when the server has taken a write, or may have. The request client does so by itself. */
export function noteOwnChange(path: string): void {
  const isChange = !isChangedAllTheTime.test(path) && !onlyAsks.test(path)
  if (copies.lagMs > 0 && isChange) copies.lastChangeMs = monotonicNowMs()
}

/** Ends when every copy knows of the last change. Nothing: they do so now. */
export function waitForOwnChanges(): Promise<void> | undefined {
  const sinceMs = monotonicNowMs() - copies.lastChangeMs
  return sinceMs >= 0 && sinceMs < copies.lagMs ? pause(copies.lagMs - sinceMs) : undefined
}
