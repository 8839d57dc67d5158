/*
 * Plays one address at a time, with a new player for each. Starting another, the end, a failure,
 * the voice callback and the end of the scope all go through `stop`, which destroys the player and
 * empties `playing`.
 */
import { onScopeDispose, shallowRef } from 'vue'
import { createAudioPlayer, type AudioPlayer } from '@/platform/audio-player'
import { useVoice } from '@/platform/use-voice'

/** Lets somebody hear one speech at a time. */
export function useSpeechPreview(failed: () => void) {
  /** The address of what is heard. */
  const playing = shallowRef('')
  let player: AudioPlayer | undefined
  useVoice(() => playing.value !== '', stop)
  onScopeDispose(stop)

  function stop(): void {
    player?.destroy()
    player = undefined
    playing.value = ''
  }

  function play(url: string): void {
    stop()
    // A blank address still silences what was playing.
    if (!url.trim()) return
    playing.value = url
    player = createAudioPlayer({
      url,
      listener(event) {
        if (event === 'failed') {
          // Stops first, so that `playing` is already empty when `failed` runs.
          stop()
          failed()
        } else if (event === 'ended' || event === 'stopped') stop()
      },
    })
    player?.play()
  }

  return { playing, play, stop }
}
