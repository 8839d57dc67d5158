/*
 * Draws the current page of a letter, saves the picture and shows how it went, one save at a time.
 * Each attempt takes a number from a shared counter, and hiding, unmounting or changed content
 * raises that counter. The work under way isn't stopped by this, but it finds its number outdated
 * after an await and then neither speaks nor touches the busy flag.
 */
import { onBeforeUnmount, readonly, ref, watch } from 'vue'
import { promptPhotoSavePermissionIfBlocked } from '@/components/permission/permission-prompts'
import { releaseDrawnFile } from '@/platform/canvas'
import { showToast } from '@/platform/messages'
import { onHide } from '@/platform/page-host'
import { renderInvitationPage } from './draw-letter'
import type { LetterContent, LetterPage } from './letter-texts'
import { createInvitationAlbumAdapter, saveRenderedInvitation } from './save-letter'

/** Puts the page that is looked at into the phone's album. Ends without a word when the letter is left or changed. */
export function useInvitationSave(read: () => { page: LetterPage; content: LetterContent }) {
  const album = createInvitationAlbumAdapter()
  const isSaving = ref(false)
  let generation = 0
  let drawn = ''

  function abandon(): void {
    generation += 1
    isSaving.value = false
  }

  /** The picture stays until the next one: a browser may still be reading it. */
  function keepDrawn(path: string): void {
    // An empty path just releases the last picture, as unmounting does.
    if (drawn) releaseDrawnFile(drawn)
    drawn = path
  }

  async function saveInvitationImage(): Promise<void> {
    if (isSaving.value) return
    const { page, content } = read()
    const own = (generation += 1)
    const isCurrent = (): boolean => own === generation
    isSaving.value = true
    try {
      if (await promptPhotoSavePermissionIfBlocked(isCurrent)) return
      const path = await renderInvitationPage(page, content)
      // Nobody will use a picture that comes too late, and it isn't in `drawn` yet, so it is
      // released here.
      if (!isCurrent()) return releaseDrawnFile(path)
      keepDrawn(path)
      const { message } = await saveRenderedInvitation(path, album, isCurrent)
      if (message && isCurrent()) showToast({ text: message })
    } catch {
      if (isCurrent()) showToast({ text: '图片未能生成，请重试' })
    } finally {
      // An abandoned attempt mustn't clear the flag of a newer one. Say attempt 1 is hidden (2)
      // and the user taps again (3): when the first ends, 1 is not 3, and the flag stays.
      if (isCurrent()) isSaving.value = false
    }
  }

  watch(() => JSON.stringify(read().content), abandon)
  // Compared as text, so an equal object in place of the old one abandons nothing. Turning the
  // page doesn't either, as only the content is read.
  onHide(abandon)
  onBeforeUnmount(() => {
    abandon()
    keepDrawn('')
  })

  return { isSaving: readonly(isSaving), saveInvitationImage }
}
