/*
 * Fetches AI proposals for the drama's synopsis and holds them until one is chosen, which writes
 * it into the shared editor state, or until they are forgotten. A request starts only when none is
 * running and the core allows changes.
 */
import { readonly, shallowRef } from 'vue'
import { chineseTextOr } from '@/lib/chinese-text'
import { requestTextSuggestions } from '../../../stories/novel/request-text-suggestions'
import type { DramaEditorCore } from './drama-editor-core'

export interface SynopsisSuggestion {
  text: string
  reason: string
}

/** Has AI propose a synopsis for what is typed. */
export function createEditorSynopsis(core: DramaEditorCore) {
  const items = shallowRef<readonly SynopsisSuggestion[]>([])
  const isBusy = shallowRef(false)
  const forget = (): void => void (items.value = [])

  return {
    items: readonly(items) as Readonly<typeof items>,
    isBusy: readonly(isBusy),
    forget,
    async suggest(): Promise<void> {
      const { title, description: summary } = core.state
      if (isBusy.value || !core.canChange()) return
      const isCurrent = core.capture()
      forget()
      isBusy.value = true
      const result = await requestTextSuggestions({
        kind: 'drama-synopsis',
        sourceAssetId: core.assetId,
        metadata: { title, summary },
      })
      // Freed before the check below, as an answer that comes too late must still let the next
      // request start.
      isBusy.value = false
      if (!isCurrent()) return
      if (result.ok) items.value = result.items
      else core.notify(chineseTextOr(result.message, 'AI 推荐暂不可用，请稍后重试'))
    },
    choose(text: string): void {
      core.state.description = text
      forget()
    },
  }
}
