import { vi } from 'vitest'
import type { ReaderAudioEvent, ReaderAudioListener } from '@/platform/shell'

/** A phone on which every download works, and plays it as the test says. */
export function poseSpeakingPhone() {
  let hear: ReaderAudioListener = () => undefined
  const phone = {
    /** What was played, and from which second: "a 0". */
    played: [] as string[],
    /** Temporary files that are still there. */
    kept: new Set<string>(),
    downloads: 0,
    /** What the next downloads are answered with; 200 when nothing is said. */
    statuses: [] as number[],
    /** A player that has stopped working can't be closed either. */
    plays: true,
    say: (event: ReaderAudioEvent, timeMs = 0): void => hear(event, timeMs),
  }
  const files = {
    async download(url: string) {
      phone.downloads += 1
      const status = phone.statuses.shift() ?? 200
      if (status === 200) phone.kept.add(nameOf(url))
      return { status, temporaryPath: nameOf(url) }
    },
    remove: async (path: string) => void phone.kept.delete(path),
  }
  const player = {
    prepareReaderAudio(_id: string, path: string, startMs: number, listener: ReaderAudioListener) {
      hear = listener
      phone.played.push(`${path.slice(1)} ${startMs / 1000}`)
      listener('ready', startMs)
    },
    playReaderAudio: () => void (phone.plays && hear('playing', 0)),
    pauseReaderAudio: () => hear('paused', 0),
    closeReaderAudio(): void {
      hear = () => undefined
      if (!phone.plays) throw new Error('player_lost')
    },
  }
  vi.stubGlobal('tavloShell', {
    ready: Promise.resolve(),
    modules: { files, lumoPremiereCeremonyNative: player },
  })
  return phone
}

/** "https://media.test/a?1" is the file "/a". */
const nameOf = (url: string): string => new URL(url).pathname
