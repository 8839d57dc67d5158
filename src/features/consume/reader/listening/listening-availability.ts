import { captureSessionCurrency } from '@/features/account/session-currency'
import type { ReaderChaptersResult } from '../fetch-reader-chapters'
import type { ReaderCore } from '../page/reader-core'
import type { ReaderSource } from '../reader-source'

/** Whether the story can be listened to: every list of chapters says so, and the list that was asked for last counts. */
export function createListeningAvailability({ story, isLoaded }: ReaderCore, cancelListening: () => void) {
  let asked = 0
  let applied = 0

  /** Call it when a list is asked for, and what it gives with the answer. */
  return function expectAnswer(source: ReaderSource): (result: ReaderChaptersResult) => void {
    asked += 1
    const number = asked
    const isSameSession = captureSessionCurrency()
    return (result) => {
      const isAnswer = result.ok || result.kind === 'denied'
      if (!isAnswer || number < applied || !isLoaded() || story.source !== source || !isSameSession()) return
      applied = number
      story.listeningAvailable = result.ok && result.listeningAvailable === true
      if (!story.listeningAvailable) cancelListening()
    }
  }
}
