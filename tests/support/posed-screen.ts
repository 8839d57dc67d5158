import type { NumberedSurfaceCommand } from '@/components/consume/surface-commands'
import { commandsSince } from '@/components/consume/surface-commands'
import type { VideoSurface } from '@/components/consume/video-surface'
import { monotonicNowMs } from '@/platform/clock'
import { createPosedFilm } from './posed-film'

interface Shown {
  surface: VideoSurface
  lastSequence: number | undefined
  isSeeking: boolean
  state: string
}

/** Shows the surfaces of a player as a phone would, without pictures, and tells what happens to them. */
export function createPosedScreen(delays: { startMs: number; seekMs: number }, endSecond: () => number) {
  const film = createPosedFilm(monotonicNowMs, delays)
  let shown: Shown | null = null
  let sought = 0
  let savesPower = false

  function show(surface: VideoSurface | null): void {
    film.stop()
    shown = surface && { surface, lastSequence: undefined, isSeeking: false, state: 'preparing' }
    if (!surface) return
    film.begin(surface.surfaceId, surface.sourceOptions?.startAtSeconds ?? 0)
    surface.handlers.ready()
    if (!savesPower) return
    film.stop()
    surface.handlers.error({ detail: { errCode: 'html5_play_rejected' } })
  }

  function obey({ surfaceId, positionSeconds, sequence }: NumberedSurfaceCommand, own: Shown): void {
    own.lastSequence = sequence
    if (surfaceId !== own.surface.surfaceId || positionSeconds === undefined) return
    if (savesPower) film.begin(surfaceId, positionSeconds)
    else film.seek(positionSeconds)
    own.isSeeking = true
    sought += 1
  }

  function tell(own: Shown): void {
    const { handlers } = own.surface
    const { state, positionSeconds: currentTime } = film.look(endSecond())
    const detail = { currentTime, duration: 0 }
    if (state !== 'playing' && own.state === 'playing') handlers.waiting(currentTime)
    if (state === 'playing' && own.isSeeking) handlers.seeked({ detail })
    if (state === 'playing') {
      own.isSeeking = false
      if (own.state !== 'playing') handlers.play()
      handlers.framePresented(currentTime)
      handlers.timeUpdate({ detail })
    }
    own.state = state
  }

  return {
    stall: film.stall,
    /** How often it had to leave its place. */
    sought: () => sought,
    /** From now on a film begins only where somebody has touched the screen. */
    savePower: () => void (savesPower = true),
    /** Its signed address has ended. */
    fail: () => shown?.surface.handlers.error({ detail: { errCode: 'html5_network' } }),
    step(surface: VideoSurface | null, command: NumberedSurfaceCommand | null): void {
      if (surface?.surfaceId !== shown?.surface.surfaceId) show(surface)
      if (!shown) return
      for (const next of command ? commandsSince(command, shown.lastSequence) : []) obey(next, shown)
      tell(shown)
    },
    /** The second that can be seen now; null without a moving picture. */
    second: (): number | null => (shown?.state === 'playing' ? film.look(endSecond()).positionSeconds : null),
  }
}
