import { onTestFinished } from 'vitest'
import type { EpisodeEntryVideoModule } from '@/platform/shell'

/** Seconds of the episode's minute. */
const toldAt = (type: string, seconds: number, extra: unknown): unknown[] => [
  type,
  seconds * 1000,
  60_000,
  (seconds + 5) * 1000,
  extra,
]

/** The phone's own player of episodes, as the test scripts it. Needs a shell in `window.tavloShell`. */
export function poseEntryPlayer() {
  let events: unknown[][] = []
  const posed = {
    /** What it was told to do, such as "play from 12". */
    orders: [] as string[],
    dropped: [] as string[],
    /** What it answers when it is asked for news; its events otherwise. */
    answer: null as (() => string | undefined) | null,
    tell(type: string, seconds = 0, extra?: unknown): void {
      events.push(toldAt(type, seconds, extra))
    },
  }
  const lumoEpisodeEntryVideo: EpisodeEntryVideoModule = {
    warmEntryVideo: async () => true,
    stageEntryVideoHost: () => {},
    attachEntryVideo: () => {},
    async pollEntryVideo() {
      if (posed.answer) return posed.answer()
      const news = JSON.stringify(events)
      events = []
      return news
    },
    setEntryVideoFit: () => {},
    setEntryVideoFastPlayback: (_token, isFast) => void posed.orders.push(isFast ? 'fast' : 'usual speed'),
    layoutEntryVideo: () => {},
    commandEntryVideo: (_token, command, positionMs) =>
      void posed.orders.push(positionMs < 0 ? command : `${command} from ${positionMs / 1000}`),
    dropEntryVideo: (token) => void posed.dropped.push(token),
  }
  const shell = window.tavloShell
  window.tavloShell = { ready: Promise.resolve(), modules: { ...shell?.modules, lumoEpisodeEntryVideo } }
  onTestFinished(() => {
    if (shell) window.tavloShell = shell
    else delete window.tavloShell
  })
  return posed
}
