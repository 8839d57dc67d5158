import { downloadTemporaryFile } from '@/platform/temporary-file'
import { createVoicePlayer } from '@/platform/voice-player'
import type { CastMaterialPreview } from './review-record'

const DOWNLOAD_LIMIT_MS = 60_000

interface AudioPreviewEvents {
  ready(token: string): void
  failed(token: string): void
  playing(isPlaying: boolean): void
}

/** Lets somebody hear a voice that was sent, and tells when it can be heard. */
export function createCastAudioPreview({ ready, failed, playing }: AudioPreviewEvents) {
  let preview: CastMaterialPreview | null = null
  let binding: AbortController | undefined
  const player = createVoicePlayer({
    playing: () => playing(true),
    paused(_timeMs, by) {
      playing(false)
      // After a phone call the file has to be opened anew.
      if (by === 'interruption') bind(preview)
    },
    progress: () => undefined,
    ended: () => playing(false),
    failed: fail,
  })

  function reset(): void {
    binding?.abort()
    binding = undefined
    player.close()
    playing(false)
  }

  function fail(): void {
    reset()
    if (preview) failed(preview.token)
  }

  function bind(next: CastMaterialPreview | null): void {
    reset()
    preview = next
    if (next?.kind === 'audio') void prepare(next)
  }

  async function prepare({ token, url }: CastMaterialPreview): Promise<void> {
    const own = new AbortController()
    binding = own
    try {
      const file = await downloadTemporaryFile(url, { signal: own.signal, timeoutMs: DOWNLOAD_LIMIT_MS })
      own.signal.addEventListener('abort', file.remove)
      if ((await player.prepare(file.path, 0)) !== 'ready') throw new Error('The voice is broken')
      if (binding === own) ready(token)
    } catch {
      if (binding === own) fail()
    }
  }

  return {
    bind,
    /** Gives false when there is nothing to play, or it can't begin. */
    play(): boolean {
      try {
        player.play()
        return binding !== undefined
      } catch {
        return false
      }
    },
    pause: player.pause,
    dispose: () => bind(null),
  }
}
