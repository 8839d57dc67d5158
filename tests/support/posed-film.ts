/** A player without pictures. Its starts and seeks take their time, and a growing stream holds it back. */
export function createPosedFilm(now: () => number, delays: { startMs: number; seekMs: number }) {
  let film: { key: string; position: number; readyAtMs: number; movedAtMs: number; hasPicture: boolean } | null = null

  return {
    begin: (key: string, position: number) =>
      void (film = { key, position, readyAtMs: now() + delays.startMs, movedAtMs: now(), hasPicture: false }),
    seek(position: number): void {
      if (film) film = { ...film, position, readyAtMs: now() + delays.seekMs }
    },
    stall(ms: number): void {
      if (film) film.readyAtMs = Math.max(film.readyAtMs, now() + ms)
    },
    stop: () => void (film = null),
    /** Lets the time pass that has gone by; `endSecond` is the last one that can be loaded. */
    look(endSecond: number) {
      if (!film) return { key: null, state: 'idle', positionSeconds: 0, firstFrameObserved: false, reportedAtMs: 0 }
      const fromMs = Math.max(film.movedAtMs, film.readyAtMs)
      const wished = film.position + Math.max(0, now() - fromMs) / 1000
      film.movedAtMs = now()
      const isReady = now() >= film.readyAtMs
      const isHeldBack = wished > endSecond
      if (isReady) film.position = Math.max(Math.min(wished, endSecond), Math.min(film.position, endSecond))
      const isPlaying = isReady && !isHeldBack
      film.hasPicture ||= isPlaying
      const state = isPlaying ? 'playing' : film.hasPicture ? 'buffering' : 'preparing'
      const { key, position: positionSeconds, hasPicture: firstFrameObserved } = film
      return { key, state, positionSeconds, firstFrameObserved, reportedAtMs: 0 }
    },
  }
}
