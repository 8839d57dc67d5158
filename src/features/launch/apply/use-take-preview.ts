/*
 * Plays one take at a time. `play` stops whatever is running, prepares the player and starts it;
 * pausing, reaching the end and leaving the scope all lead to `stop`, which clears the state and
 * closes the player. Failures go through `fail`, which stops before it tells the caller.
 */
import { computed, onScopeDispose, shallowReadonly, shallowRef } from 'vue'
import { useVoice } from '@/platform/use-voice'
import { createVoicePlayer } from '@/platform/voice-player'
import type { CeremonyRecording } from './ceremony-recording'

/** Lets an author hear their own sample. */
export function useTakePreview(onFailure: (message: string) => void) {
  const playing = shallowRef<CeremonyRecording | null>(null)
  /** From 0 to 1. */
  const progress = shallowRef(0)
  const player = createVoicePlayer({
    playing: () => undefined,
    progress(timeMs) {
      // 4500 ms of a 9000 ms take give 0.5. The bounds catch times outside the stated duration.
      if (playing.value) progress.value = Math.min(1, Math.max(0, timeMs / playing.value.durationMs))
    },
    paused: stop,
    ended: stop,
    failed: () => fail('试听失败，请重试或重新录制'),
  })
  useVoice(() => playing.value !== null, stop)
  onScopeDispose(stop)

  function stop(): void {
    playing.value = null
    progress.value = 0
    player.close()
  }

  function fail(message: string): void {
    stop()
    onFailure(message)
  }

  async function play(take: CeremonyRecording): Promise<void> {
    stop()
    playing.value = take
    const outcome = await player.prepare(take.savedFilePath, 0)
    // A closed player ends the attempt quietly; every other outcome but `ready` is told as a
    // failure.
    if (outcome === 'closed') return
    try {
      if (outcome !== 'ready') throw new Error(outcome)
      player.play()
    } catch {
      fail('试听失败，请重试或更换音色样本')
    }
  }

  return { isPlaying: computed(() => playing.value !== null), progress: shallowReadonly(progress), play, stop }
}
