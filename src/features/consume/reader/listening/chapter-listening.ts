/*
 * Runs the listening as a small state machine: `goTo` loads a place, `begin` prepares the player
 * and turns the page if needed, and the player's callbacks move the mark and lead on to the next
 * segment. `target` remembers where to resume, `audio` owns the file in use, and `run` tells late
 * work that it no longer counts. Work that has waited checks its signal before it touches this
 * state, and a load that isn't taken over is released.
 */
import { ref, shallowRef } from 'vue'
import { createVoicePlayer } from '@/platform/voice-player'
import type { ReaderSpeechMark } from '../reader-text-records'
import {
  loadListenAudio,
  releaseLoad,
  startMsOf,
  targetAfter,
  type FindNextChapter,
  type ListenAudio,
  type ListenLoad,
  type ListenTarget,
} from './listen-loading'
import type { ListenChapterRef, ListeningStatus } from './listening-records'

interface ChapterListeningOptions {
  /** Null: there is no chapter left to listen to. Fails when the next one can't be listened to. */
  nextChapter: FindNextChapter
  /**
   * Called when the status is already `retry`, so `resume` works from then on.
   */
  notifyFailure(): void
}

/** Reads a story aloud, segment by segment, and tells what is being spoken. */
export function createChapterListening({ nextChapter, notifyFailure }: ChapterListeningOptions) {
  const status = ref<ListeningStatus>('idle')
  const speech = shallowRef<ReaderSpeechMark | null>(null)
  const player = createVoicePlayer({ playing, paused, progress, ended, failed: fail })
  /** Work of an earlier run no longer counts. */
  let run = new AbortController()
  let target: ListenTarget | undefined
  let audio: ListenAudio | undefined
  let timeMs = 0
  /** What comes after `audio`, loaded while that one plays. */
  let ahead: Promise<ListenLoad> | undefined

  // The new controller is set at once, so later loads belong to the new run. A load ahead may
  // still deliver a file, which is removed when it arrives.
  function endRun(): void {
    run.abort()
    run = new AbortController()
    void takeAhead()?.then(releaseLoad)
    player.close()
    dropAudio()
  }

  function dropAudio(): void {
    audio?.file.remove()
    audio = undefined
  }

  function takeAhead(): Promise<ListenLoad> | undefined {
    const taken = ahead
    ahead = undefined
    return taken
  }

  const load = (wanted: ListenTarget): Promise<ListenLoad> => loadListenAudio(wanted, nextChapter, run.signal)

  async function goTo(wanted: ListenTarget): Promise<void> {
    // Taken before the first wait, because `run` may have been replaced by the time the load is
    // done.
    const { signal } = run
    target = wanted
    status.value = 'loading'
    const wasAhead = takeAhead()
    let loaded = await (wasAhead ?? load(wanted))
    // What was loaded ahead may have failed long ago.
    if (wasAhead && loaded === 'failed' && !signal.aborted) loaded = await load(wanted)
    if (signal.aborted) return releaseLoad(loaded)
    if (loaded === 'failed') return fail()
    if (loaded === 'over') return cancel()
    const startMs = startMsOf(loaded)
    if (startMs !== undefined) return begin(loaded, startMs, signal)
    // No cue ends after the wanted offset, so nothing is left to speak here and the search goes on
    // behind this segment.
    releaseLoad(loaded)
    return goTo(targetAfter(loaded))
  }

  async function begin(loaded: ListenAudio, startMs: number, signal: AbortSignal): Promise<void> {
    const isReady = (await player.prepare(loaded.file.path, startMs)) === 'ready'
    if (signal.aborted || !isReady) {
      if (!signal.aborted) fail()
      return releaseLoad(loaded)
    }
    // Names the chapter that was found instead of asking for the one after, so a retry doesn't
    // look for it again.
    target = { ...loaded.target, resumeMs: startMs }
    // The page turns only once the sound is ready, so a failed preparation leaves the old chapter
    // on screen.
    const isOnScreen = !loaded.commit || (await loaded.commit())
    if (signal.aborted || !isOnScreen) {
      if (!signal.aborted) cancel()
      return releaseLoad(loaded)
    }
    audio = loaded
    timeMs = startMs
    play()
  }

  function play(): void {
    try {
      player.play()
    } catch {
      fail()
    }
  }

  function playing(atMs: number): void {
    if (!audio) return
    // Paused while the player was still about to begin.
    if (status.value === 'paused') return player.pause()
    status.value = 'playing'
    follow(audio, atMs)
    // This runs again after each pause, but the next segment is loaded just once.
    ahead ??= load(targetAfter(audio))
  }

  function progress(atMs: number): void {
    if (audio && status.value === 'playing') follow(audio, atMs)
  }

  function follow({ target: { chapter, offset }, segment: { cues } }: ListenAudio, atMs: number): void {
    timeMs = atMs
    // With cues at 0 and 5000 ms, 5200 picks the second. Before the first cue begins, the first
    // one is used.
    const cue = cues.filter(({ startMs }) => startMs <= atMs).at(-1) ?? cues[0]
    if (!cue) return
    const { sentenceStart: start, sentenceEnd: end } = cue
    // Listening that began at offset 3 of a cue from 0 to 5 is anchored at 3, not at 0.
    mark({ key: chapter.key, anchor: Math.max(offset, cue.startOffset), start, end, follow: true })
  }

  /** The text is searched for every new mark, so there is none without a difference. */
  function mark(next: ReaderSpeechMark): void {
    const { value: now } = speech
    const isSame =
      now?.key === next.key &&
      now.anchor === next.anchor &&
      now.start === next.start &&
      now.end === next.end &&
      now.follow === next.follow
    if (!isSame) speech.value = next
  }

  /** The mark stays, and the reader may look elsewhere. */
  function stopFollowing(): void {
    if (speech.value) mark({ ...speech.value, follow: false })
  }

  function paused(atMs: number, by: 'user' | 'system' | 'interruption'): void {
    // `pause` sets the status before it tells the player, so a `user` event that finds another
    // status comes too late.
    if (by === 'user' && status.value !== 'paused') return
    if (audio) timeMs = atMs
    // This drops `audio` first, so `pause` below doesn't call the player that was just closed.
    if (by === 'interruption') stopAt(timeMs)
    if (by !== 'user') pause()
  }

  /** Goes on from there with a new player. */
  function stopAt(resumeMs: number): void {
    if (audio && target) target = { ...target, resumeMs }
    endRun()
  }

  function ended(): void {
    if (!audio) return
    const next = targetAfter(audio)
    player.close()
    dropAudio()
    // Nothing starts during a pause; `resume` then goes on with the next segment.
    if (status.value === 'paused') target = next
    else void goTo(next)
  }

  function fail(): void {
    stopAt(timeMs)
    status.value = 'retry'
    stopFollowing()
    notifyFailure()
  }

  function pause(): void {
    if (status.value !== 'playing' && status.value !== 'loading') return
    status.value = 'paused'
    stopFollowing()
    // Nothing is playable yet, so the work under way is dropped, while `target` stays for
    // `resume`.
    if (!audio) return endRun()
    try {
      player.pause()
    } catch {
      fail()
    }
  }

  function cancel(): void {
    endRun()
    target = undefined
    status.value = 'idle'
    speech.value = null
  }

  return {
    status,
    speech,
    start(chapter: ListenChapterRef, offset: number): void {
      cancel()
      void goTo({ chapter, offset })
    },
    pause,
    resume(): void {
      if (!target || (status.value !== 'paused' && status.value !== 'retry')) return
      if (!audio) return void goTo(target)
      // Has to leave `paused` before playing, or `playing` would pause the player again.
      status.value = 'loading'
      play()
    },
    cancel,
  }
}
