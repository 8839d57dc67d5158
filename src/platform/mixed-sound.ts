export type MixedSoundEvent = 'playing' | 'progress' | 'stopped' | 'ended' | 'failed'

/** One sound among others, each as loud as it is told to be. */
export interface MixedSound {
  play(url?: string): void
  pause(): void
  /** From 0 to 1, reached after that time. */
  setVolume(volume: number, overMs?: number): void
  /** Unknown until the file has begun to arrive. */
  remainingMs(): number | undefined
  /** Nothing is heard of it afterwards. */
  destroy(): void
}

let mixer: AudioContext | undefined
const sounding = new Set<HTMLAudioElement>()

/**
 * The volume is set behind the element, since iPhones ignore the element's own. Where a browser wants a touch first, the sound
 * begins with the next one.
 */
export function createMixedSound(listener: (event: MixedSoundEvent) => void, isLoop = false): MixedSound {
  const context = (mixer ??= new AudioContext())
  const audio = new Audio()
  const gain = context.createGain()
  const events = new AbortController()
  const { signal } = events
  let isWanted = false
  audio.loop = isLoop
  context.createMediaElementSource(audio).connect(gain).connect(context.destination)

  const on = (type: keyof HTMLMediaElementEventMap, act: () => void): void =>
    audio.addEventListener(type, act, { signal })
  on('playing', () => listener('playing'))
  on('timeupdate', () => !audio.paused && listener('progress'))
  on('ended', () => listener('ended'))
  on('error', () => listener('failed'))
  // Asked for by nobody: a call, or another app.
  on('pause', () => isWanted && audio.paused && !audio.ended && listener('stopped'))
  // A click, not what comes before it: a button that is tapped for sound still finds it silent.
  for (const type of ['click', 'keydown']) {
    document.addEventListener(type, () => isWanted && audio.paused && begin(), { capture: true, signal })
  }

  function begin(): void {
    sounding.add(audio)
    void context.resume()
    audio.play().catch((error: unknown) => {
      const reason = error instanceof DOMException ? error.name : ''
      if (reason !== 'AbortError' && reason !== 'NotAllowedError' && !signal.aborted) listener('failed')
    })
  }

  function pause(): void {
    isWanted = false
    audio.pause()
    sounding.delete(audio)
    if (sounding.size === 0) void context.suspend()
  }

  return {
    play(url): void {
      isWanted = true
      if (url) audio.src = url
      begin()
    },
    pause,
    setVolume(volume, overMs = 0): void {
      const now = context.currentTime
      const from = gain.gain.value
      gain.gain.cancelScheduledValues(now)
      gain.gain.setValueAtTime(overMs ? from : volume, now)
      if (overMs) gain.gain.linearRampToValueAtTime(volume, now + overMs / 1000)
    },
    remainingMs: () => (Number.isFinite(audio.duration) ? (audio.duration - audio.currentTime) * 1000 : undefined),
    destroy(): void {
      events.abort()
      pause()
      gain.disconnect()
      audio.removeAttribute('src')
      audio.load()
    },
  }
}
