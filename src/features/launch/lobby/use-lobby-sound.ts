import { onScopeDispose, reactive, watch } from 'vue'
import { showToast } from '@/platform/messages'
import { createMixedSound } from '@/platform/mixed-sound'
import { createLobbyMusicPlayer, LOBBY_MUSIC_TRACKS, QUIET_CROWD_PERCENT } from './lobby-music-player'

export type LobbySound = ReturnType<typeof useLobbySound>

interface HallPlace {
  /** While it isn't, the sound pauses; it goes on where somebody had turned it on. */
  isHeard(): boolean
  offersSound: boolean
  /** It doesn't begin by itself then. */
  isPaused?(): boolean
}

/** The sound of the hall. */
export function useLobbySound(
  { isHeard, offersSound, isPaused = () => false }: HallPlace,
  createPlayer = createLobbyMusicPlayer,
) {
  const state = reactive({
    isPlaying: false,
    isWanted: false,
    open: (offersSound ? 'prompt' : null) as 'prompt' | 'panel' | null,
    /** Until the sound begins by itself. */
    promptSeconds: 3,
    crowdPercent: QUIET_CROWD_PERCENT,
    trackTitle: LOBBY_MUSIC_TRACKS[0].title as string,
  })
  const player = createPlayer({
    createSound: createMixedSound,
    onPlaying: (isPlaying) => (state.isPlaying = isPlaying),
    onTrack: (title) => (state.trackTitle = title),
    onError() {
      state.isWanted = false
      if (isHeard()) showToast({ text: '声音暂时无法播放，请重试', durationMs: 1600 })
    },
  })
  onScopeDispose(player.destroy)

  function turnOn(): void {
    state.open = null
    state.isWanted = true
    if (isHeard()) player.start()
  }

  watch(isHeard, (isOn) => {
    if (isOn && state.isWanted) player.start()
    if (isOn) return
    if (state.open === 'panel') state.open = null
    player.pause()
  })
  watch(
    () => state.open === 'prompt' && isHeard() && !isPaused(),
    (isCounting, _, onCleanup) => {
      if (!isCounting) return
      const timer = setInterval(() => {
        state.promptSeconds -= 1
        if (state.promptSeconds <= 0) turnOn()
      }, 1000)
      onCleanup(() => clearInterval(timer))
    },
    { immediate: true },
  )

  return {
    state,
    turnOn,
    turnOff(): void {
      state.isWanted = false
      state.open = null
      player.pause()
    },
    /** Opens the settings of a sound that is heard, and turns on one that isn't. */
    press: () => (state.isPlaying ? void (state.open = 'panel') : turnOn()),
    close: () => void (state.open = null),
    setCrowd(percent: number): void {
      state.crowdPercent = percent
      player.setCrowdVolume(percent)
    },
  }
}
