/*
 * Ties one audio player to url(): whenever the address changes, the old player is destroyed and a
 * new one is made, or none for an empty address. The listener copies what the player reports into
 * the three refs. stop only rewinds and keeps the player, while close gives it up.
 */
import { shallowReadonly, shallowRef, watch } from 'vue'
import { createAudioPlayer, type AudioPlayer, type AudioPlayerEvent } from '@/platform/audio-player'
import { showToastText } from '@/platform/messages'
import { localPathOf } from '@/platform/reader-audio'
import { useVoice } from '@/platform/use-voice'

/** Plays one sound, from wherever one wants. Times are in seconds. */
export function useVoicePlayer(url: () => string) {
  const isPlaying = shallowRef(false)
  const position = shallowRef(0)
  const duration = shallowRef(0)
  let player: AudioPlayer | undefined
  // A sound is loaded before anybody asks for it. Until toggle() was called, a failure stays
  // without a toast.
  let isWanted = false

  function listener(event: AudioPlayerEvent): void {
    // An event that comes before the new player is assigned, or after close(), has nothing to read
    // from.
    if (!player) return
    if (event === 'playing') isPlaying.value = true
    if (event === 'paused' || event === 'stopped' || event === 'ended' || event === 'failed') isPlaying.value = false
    if (event === 'failed' && isWanted) showToastText('声音暂时无法播放')
    duration.value = player.durationSeconds()
    // A sound that has ended goes back to the start instead of standing at its end.
    position.value = event === 'ended' ? 0 : player.positionSeconds()
  }

  function stop(): void {
    isPlaying.value = false
    position.value = 0
    player?.pause()
    player?.seek(0)
  }

  function close(): void {
    stop()
    player?.destroy()
    player = undefined
    duration.value = 0
    isWanted = false
  }

  /** Tells how long it is before anybody asks to hear it. */
  function open(): void {
    close()
    if (url()) player = createAudioPlayer({ url: localPathOf(url()), listener })
  }

  watch(url, open, { flush: 'sync' })
  useVoice(() => isPlaying.value, stop)

  return {
    isPlaying: shallowReadonly(isPlaying),
    position: shallowReadonly(position),
    duration: shallowReadonly(duration),
    stop,
    close,
    // Doesn't touch isPlaying: the listener changes it once the player reports.
    toggle(): void {
      isWanted = true
      if (isPlaying.value) player?.pause()
      else player?.play()
    },
    seek(seconds: number): void {
      player?.seek(seconds)
      // Moves at once instead of waiting for the player's next event.
      if (player) position.value = seconds
    },
  }
}
