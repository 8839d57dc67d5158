/*
 * Asks for title suggestions, one request at a time, and keeps the list, the error text and the
 * busy flag for the page.
 */
import { shallowRef } from 'vue'
import { chineseTextOr } from '@/lib/chinese-text'
import { onHide, onUnload } from '@/platform/page-host'
import { suggestNovelTitles, type NovelTitle, type NovelTitlesRequest } from '../../stories/novel/suggest-novel-titles'
import { useEditorVisit } from './editor-visit'

/** Names for the story that a model thinks of. Leaving the page ends the wait. */
export function useTitleSuggestions() {
  const visit = useEditorVisit()
  const titles = shallowRef<readonly NovelTitle[]>([])
  const error = shallowRef('')
  const isGenerating = shallowRef(false)

  const stopWaiting = (): void => void (isGenerating.value = false)
  onHide(stopWaiting)
  onUnload(stopWaiting)

  return {
    titles,
    error,
    isGenerating,
    async generate(request: Pick<NovelTitlesRequest, 'novelId' | 'visualSeed'>): Promise<void> {
      if (isGenerating.value) return
      const isCurrent = visit.capture()
      isGenerating.value = true
      error.value = ''
      const result = await suggestNovelTitles(request)
      // An answer that comes too late touches nothing: stopWaiting() has cleared the flag, and a
      // newer request may have set it again.
      if (!isCurrent()) return
      isGenerating.value = false
      if (result.ok) titles.value = result.data
      // A successful but empty answer replaces the old titles too, and then gets an error text of
      // its own.
      if (result.ok && result.data.length > 0) return
      error.value = result.ok
        ? '暂时没有可用的候选书名，请稍后重试'
        : chineseTextOr(result.message, 'AI 推荐故事名暂时不可用，请稍后重试')
    },
  }
}
