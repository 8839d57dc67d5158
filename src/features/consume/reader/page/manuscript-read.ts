import { ref } from 'vue'
import type { ReaderSource } from '../reader-source'
import type { ReaderStory } from './reader-core'

/** Notifications that count as read once their manuscript is on screen. The opener of a notification puts one in. */
export const pendingManuscriptReads = new Map<string, { novelId: string; confirm: () => void }>()

export type ManuscriptRead = ReturnType<typeof createManuscriptRead>

/** Asks the text to say when it is on screen, and confirms then, once. */
export function createManuscriptRead(story: ReaderStory) {
  /** The report that is asked for; 0 when none is. */
  const bodyRenderRevision = ref(0)
  let confirm: (() => void) | undefined
  let lastRevision = 0
  const askForReport = (): void => void (bodyRenderRevision.value = lastRevision += 1)

  return {
    bodyRenderRevision,
    expect(source: ReaderSource, notificationId: string): void {
      const pending = pendingManuscriptReads.get(notificationId)
      if (source.kind !== 'manuscript' || pending?.novelId !== source.novelId) return
      pendingManuscriptReads.delete(notificationId)
      confirm = pending.confirm
    },
    /** A chapter was put on screen; only one that the server has sent just now counts. */
    chapterApplied(isFresh: boolean): void {
      bodyRenderRevision.value = 0
      if (confirm && isFresh && story.paragraphs.length > 0) askForReport()
    },
    /** What was reported before the page was hidden says nothing of now. */
    shown(): void {
      if (bodyRenderRevision.value !== 0) askForReport()
    },
    rendered(revision: number, isPageActive: boolean): void {
      const isMeant = revision !== 0 && revision === bodyRenderRevision.value
      if (!isMeant || !isPageActive || story.openPending || story.session?.resourceState !== 'ready') return
      bodyRenderRevision.value = 0
      const confirmRead = confirm
      confirm = undefined
      confirmRead?.()
    },
    drop(): void {
      confirm = undefined
      bodyRenderRevision.value = 0
    },
  }
}
