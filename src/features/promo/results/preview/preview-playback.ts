/*
 * Keeps the playback state of one video and steers it through an adapter. Commands go out through
 * the adapter, and its events come back to take(), which turns them into changes of the state.
 * Each start gets a new generation number, and events with another number are ignored, so a
 * replaced video can't alter the state of its successor. The wish to play is kept apart from what
 * the video reports, because a start waits a tick before it plays.
 */
import { nextTick, onScopeDispose, readonly, shallowRef, watch } from 'vue'
import type { SurfaceEvent } from '@/components/consume/player-types'
import { START_REFUSED } from '@/components/consume/video-error-code'
import { createVideoSurfaceBinding } from '@/components/consume/video-surface-binding'

/**
 * Shared by each start, so it is never changed in place. A change replaces the whole object, which
 * is also what a shallowRef needs to notice it.
 */
const BEGINNING = {
  isPlaying: false,
  isEnded: false,
  hasFailed: false,
  hasFirstFrame: false,
  positionSeconds: 0,
  /** 0 while unknown. */
  durationSeconds: 0,
}

export type PreviewPlayback = Readonly<typeof BEGINNING>

/** What a tap on the video does now. */
export function toggleLabel({ hasFailed, isEnded, isPlaying }: PreviewPlayback): string {
  // The order matters: a failure outranks the end, and the end outranks playing, in line with what
  // toggle() does.
  if (hasFailed) return '重试播放'
  if (isEnded) return '重新播放'
  return isPlaying ? '暂停视频' : '播放视频'
}

/** Plays one video from its beginning, and each new source likewise. Call it in a component's setup. */
export function usePreviewPlayback(source: () => string, { startsByItself = true } = {}) {
  const { adapter, surface, command } = createVideoSurfaceBinding('promo-owner-video')
  const playback = shallowRef(BEGINNING)
  /** Where the finger is on the progress bar. */
  const scrubSeconds = shallowRef<number>()
  let generation = 0
  let wantsToPlay = startsByItself

  const change = (changes: Partial<typeof BEGINNING>): void => void (playback.value = { ...playback.value, ...changes })

  async function start(isWanted = true): Promise<void> {
    const own = ++generation
    playback.value = BEGINNING
    scrubSeconds.value = undefined
    wantsToPlay = isWanted
    const binding = { mediaId: 'promo-owner-preview', sourceUrl: source(), mediaGeneration: own }
    adapter.bind({ ...binding, generation: own })
    await nextTick()
    // During the tick another source may have come, the scope may have ended or pause() may have
    // been called. The first two change the generation and the last clears the wish, so none of
    // them is followed by a late play.
    if (own === generation && wantsToPlay) adapter.play()
  }

  function stop(changes: Partial<typeof BEGINNING>): void {
    // Clears the wish as well, or a start that is still waiting for its tick would play after all.
    wantsToPlay = false
    change({ isPlaying: false, ...changes })
  }

  /** Also what was told to play and is still loading. */
  function pause(): void {
    stop({})
    adapter.pause()
  }

  function take(event: SurfaceEvent): void {
    if (event.generation !== generation) return
    switch (event.type) {
      case 'playing':
        return change({ isPlaying: true, isEnded: false })
      case 'paused':
        return change({ isPlaying: false })
      case 'ended':
        // The last progress may fall short of the end, such as 29.8 of 30, so the position is set
        // to the full length.
        return stop({ isEnded: true, positionSeconds: playback.value.durationSeconds })
      case 'progress': {
        // An event without a length keeps the one known before. While none is known the length is
        // 0, and the position below stays at 0 too.
        const durationSeconds = event.durationSeconds || playback.value.durationSeconds
        return change({ durationSeconds, positionSeconds: Math.min(event.positionSeconds, durationSeconds) })
      }
      case 'first-frame':
        return change({ hasFirstFrame: true })
      case 'failed':
        // A refused start is no failure: it leaves the video paused where it was, and the next tap
        // plays it without a new binding.
        return stop({ hasFailed: event.code !== START_REFUSED })
      case 'ready':
      case 'buffering':
      case 'seeked':
        return
    }
  }

  adapter.subscribe(take)
  // Runs at once for the first source, after take() has subscribed. A later source falls back to
  // startsByItself, even if the video before was playing.
  watch(source, () => void start(startsByItself), { immediate: true })
  onScopeDispose(() => {
    // Makes a start that is still waiting for its tick outdated, so it doesn't play on a disposed
    // adapter.
    generation += 1
    adapter.dispose()
  })

  return {
    surface,
    command,
    playback: readonly(playback),
    scrubSeconds: readonly(scrubSeconds),
    pause,
    toggle(): void {
      const { hasFailed, isPlaying, isEnded, positionSeconds, durationSeconds } = playback.value
      // Binds the source again and begins at 0. The tap itself is the wish to play, also where
      // startsByItself is false.
      if (hasFailed) return void start()
      if (isPlaying) return pause()
      wantsToPlay = true
      // The position is compared too, since progress can reach the length before the end is
      // reported. At 30 of 30 a plain play would have nothing left to show.
      if (isEnded || (durationSeconds > 0 && positionSeconds >= durationSeconds)) adapter.seek(0, true)
      else adapter.play()
    },
    scrub: (seconds: number) => void (scrubSeconds.value = seconds),
    seek(positionSeconds: number): void {
      // Cleared even if the seek is turned down below, so the bar goes back to the real position
      // when the finger lifts.
      scrubSeconds.value = undefined
      const { durationSeconds, hasFailed } = playback.value
      if (!surface.value || durationSeconds === 0 || hasFailed) return
      // Shown at once, without waiting for the video to report it. A seek to 30 of 30 counts as
      // ended, so the next toggle begins at 0.
      change({ positionSeconds, isEnded: positionSeconds >= durationSeconds })
      adapter.seek(positionSeconds)
    },
  }
}
