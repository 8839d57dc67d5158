/*
 * Runs a small page that edits either the title or the pen name held in the shared editor draft.
 * Loading checks the session and copies the field into `text`; saving validates it, writes it back
 * to the draft and returns to the editor. The draft lives in memory only, so both steps look it up
 * anew and set isLost when it is gone.
 */
import { shallowRef } from 'vue'
import { requireConsumerSession } from '@/features/account/session-guard'
import { showToast } from '@/platform/messages'
import { goUp, onLoad, redirectPage, usePage } from '@/platform/page-host'
import { withQuery } from '@/lib/query'
import { readNovelEditorDraft, updateNovelEditorDraft, type NovelEditorDraft } from './novel-editor-draft'
import { visualSeedEditorRoute } from './novel-editor-routes'

/** A page that changes one text of the story in the editor below it. Nothing reaches the server from here. */
export function useDraftEditing(
  field: 'title' | 'authorName',
  { route, problemOf }: { route: string; problemOf: (text: string) => string | undefined },
) {
  const page = usePage()
  const text = shallowRef('')
  const isAllowed = shallowRef(false)
  /** The app was started anew: nobody knows which story this was about. */
  const isLost = shallowRef(false)
  const isSample = shallowRef(false)

  function readDraft(): NovelEditorDraft | null {
    const draft = readNovelEditorDraft()
    isLost.value = !draft
    return draft
  }

  onLoad((query) => {
    isAllowed.value = requireConsumerSession(withQuery(route, query))
    if (!isAllowed.value) return
    isSample.value = query.visualSeed === '1'
    text.value = readDraft()?.meta[field] ?? ''
  })

  async function leave(): Promise<void> {
    // The route carries the sample flag along, so a sample stays a sample on the way back.
    await goUp(visualSeedEditorRoute(isSample.value))
  }

  return {
    text,
    isAllowed,
    isLost,
    isSample,
    readDraft,
    leave,
    async save(): Promise<void> {
      if (!readDraft()) return
      // The trimmed text is both what problemOf judges and what is stored, so outer spaces can't
      // make a text fit.
      const trimmed = text.value.trim()
      const problem = problemOf(trimmed)
      if (problem) return void showToast({ text: problem })
      // Only this field changes; the other details and serverVersion stay as the draft has them.
      updateNovelEditorDraft({ [field]: trimmed })
      await leave()
    },
    openMyStories: (): void => void redirectPage(page, '/pages/create/my-stories'),
  }
}
