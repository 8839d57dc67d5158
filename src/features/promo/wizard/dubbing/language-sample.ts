/*
 * Plays language samples through a single player, so starting one stops the one before. The id of
 * the language is held while its sample loads or plays, and is empty at rest; pausing, ending,
 * failing and leaving the scope all reset it.
 */
import { onScopeDispose, shallowRef } from 'vue'
import { wakeReaderAudio } from '@/platform/reader-audio'
import { useVoice } from '@/platform/use-voice'
import { createVoicePlayer } from '@/platform/voice-player'
import type { PromoDubLanguage } from './dub-language-choices'

/** Plays the sample of one language at a time. */
export function useLanguageSample(failed: () => void) {
  const playing = shallowRef('')
  const player = createVoicePlayer({
    playing: () => undefined,
    progress: () => undefined,
    paused: stop,
    ended: stop,
    failed: fail,
  })
  useVoice(() => playing.value !== '', stop)
  onScopeDispose(stop)

  function stop(): void {
    playing.value = ''
    player.close()
  }

  function fail(): void {
    stop()
    failed()
  }

  async function play({ id, audio }: PromoDubLanguage): Promise<void> {
    stop()
    wakeReaderAudio()
    playing.value = id
    const outcome = await player.prepare(`/static/promo-creation/voice/${audio}`, 0)
    // Closed during the wait: the shared id may already name the next language, so this call must
    // leave it alone.
    if (outcome === 'closed') return
    if (outcome !== 'ready') return fail()
    try {
      player.play()
    } catch {
      fail()
    }
  }

  return { playing, play, stop }
}
