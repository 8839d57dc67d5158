/*
 * Turns a wish to listen into playback in two steps. `listen` raises `positionRequest`, the text
 * answers through `startAt` with the place where it stands, and only then does the chapter
 * listening begin. Pausing on hide and cancelling put the request back to 0, so an answer that
 * comes afterwards starts nothing. Hiding the page or the app, selecting text and the voice hook
 * can pause what plays, while leaving the page cancels it.
 */
import { computed, onScopeDispose, ref } from 'vue'
import { useCalmValue } from '@/components/use-calm-value'
import { hasConsumerSession, navigateToLogin } from '@/features/account/session-guard'
import { onAppVisibility } from '@/platform/app-visibility'
import { showToast } from '@/platform/messages'
import { onHide, onUnload } from '@/platform/page-host'
import { wakeReaderAudio } from '@/platform/reader-audio'
import { useVoice } from '@/platform/use-voice'
import type { ChaptersOnScreen } from '../page/chapters-on-screen'
import type { ReaderCore } from '../page/reader-core'
import type { ListeningPosition } from '../reader-text-records'
import { createChapterListening } from './chapter-listening'
import { createNextListenChapter } from './next-listen-chapter'

interface Neighbours {
  core: ReaderCore
  chapters: ChaptersOnScreen
  isSample: () => boolean
  chapterKey: () => string
  /** The reader has chosen the place on screen. */
  endPlacing(): void
  /** The address of the page as it stands, to which a sign-in leads back. */
  loginReturnUrl(ratio: number): string
}

/** Reads a published story aloud, from the place on screen. */
export function useReaderListening(neighbours: Neighbours) {
  const { core, chapters, isSample, chapterKey } = neighbours
  const { story } = core
  const listening = createChapterListening({
    nextChapter: createNextListenChapter(core, chapters),
    notifyFailure: () => showToast({ text: '故事音频加载失败，请点继续重试' }),
  })
  /** The text is asked where it stands; 0 while nobody wants to know. */
  const positionRequest = ref(0)
  const isTextSelected = ref(false)
  let requests = 0

  const isShown = computed(() => story.source?.kind === 'release' && story.listeningAvailable)
  // A selection counts here too, so `listen` does nothing while text is selected.
  const isEnabled = computed(() => {
    const isReadable = story.session?.canReadFull === true && story.currentChapterId && story.paragraphs.length > 0
    return isShown.value && !isSample() && !story.openPending && Boolean(isReadable) && !isTextSelected.value
  })

  function listen(): void {
    if (!isEnabled.value) return
    wakeReaderAudio()
    neighbours.endPlacing()
    // The number only grows and is never reused: after a second tap the request is 2, and a late
    // answer to request 1 is dropped in `startAt`.
    requests += 1
    positionRequest.value = requests
  }

  function startAt({ requestId, chapterKey: key, offset, ratio }: ListeningPosition): void {
    if (requestId !== positionRequest.value) return
    positionRequest.value = 0
    const { source, currentChapterId: chapterId, paragraphs } = story
    // The chapter or the sample state may have changed between question and answer, so everything
    // is tested again, and the key must still be that of the chapter on screen.
    if (!isEnabled.value || source?.kind !== 'release' || key !== chapterKey()) return
    // Sign-in is asked for only now, because the return address needs the ratio that came with the
    // answer.
    if (!hasConsumerSession()) return void navigateToLogin(neighbours.loginReturnUrl(ratio), { gate: true })
    const { releaseId, token } = source
    // The offset counts through the paragraphs joined without separators. With paragraphs of 40
    // and 60 characters, an offset of 100 becomes 99, the last character.
    listening.start({ releaseId, chapterId, key, token }, Math.min(offset, paragraphs.join('').length - 1))
  }

  function cancel(): void {
    positionRequest.value = 0
    listening.cancel()
  }

  function pause(): void {
    positionRequest.value = 0
    listening.pause()
  }

  useVoice(() => ['loading', 'playing'].includes(listening.status.value), listening.pause)

  onHide(pause)
  onUnload(cancel)
  onScopeDispose(onAppVisibility((visibility) => void (visibility === 'hidden' && listening.pause())))

  return {
    isShown,
    isEnabled,
    positionRequest,
    listen,
    startAt,
    cancel,
    status: listening.status,
    // Between two segments it is loading for a moment.
    shownStatus: useCalmValue(listening.status, (next, previous) => next === 'loading' && previous === 'playing'),
    speech: listening.speech,
    pause: listening.pause,
    resume: listening.resume,
    // Ending a selection makes listening possible again but doesn't resume it.
    noteSelection(isActive: boolean): void {
      isTextSelected.value = isActive
      if (isActive) listening.pause()
    },
  }
}
