import { createVoicePlayer } from '@/platform/voice-player'
import type { CastMaterialPreview } from './review-record'

interface AudioPreviewEvents {
  ready(token: string): void
  failed(token: string): void
  playing(isPlaying: boolean): void
}

/** Lets somebody hear a voice that was sent, and tells when it can be heard. */
export function createCastAudioPreview({ ready, failed, playing }: AudioPreviewEvents, create = createVoicePlayer) {
  let player: ReturnType<typeof createVoicePlayer> | undefined
  let preview: CastMaterialPreview | null = null

  function reset(): void {
    const previous = player
    player = undefined
    playing(false)
    previous?.close()
  }

  function bind(next: CastMaterialPreview | null): void {
    reset()
    preview = next
    if (next?.kind === 'audio') void prepare(next)
  }

  async function prepare({ token, url }: CastMaterialPreview): Promise<void> {
    const isOwn = (): boolean => player === own
    const fail = (): void => {
      if (!isOwn()) return
      reset()
      failed(token)
    }
    const own = create({
      playing: () => isOwn() && playing(true),
      paused(_timeMs, by) {
        if (!isOwn()) return
        playing(false)
        // After a phone call the file has to be opened anew.
        if (by === 'interruption') bind(preview)
      },
      progress: () => undefined,
      ended: () => isOwn() && playing(false),
      failed: fail,
    })
    player = own
    if ((await own.prepare(url, 0)) !== 'ready') fail()
    else if (isOwn()) ready(token)
  }

  return {
    bind,
    play(): boolean {
      try {
        player?.play()
        return player !== undefined
      } catch {
        return false
      }
    },
    pause(): void {
      player?.pause()
    },
    dispose: () => bind(null),
  }
}
