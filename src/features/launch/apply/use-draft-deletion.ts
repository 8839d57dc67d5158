/*
 * Deletes a draft after two questions, an action sheet and a dialog, and then leads to the
 * author's launches. `ask` guards the way there and holds `isDeleting`, while `remove` does the
 * work. Both look after their questions whether the visit is still the same.
 */
import { shallowReadonly, shallowRef } from 'vue'
import { chineseTextOr } from '@/lib/chinese-text'
import { showActionSheet, showModal } from '@/platform/messages'
import { backOrOpenLaunchTarget } from '../launch-targets'
import type { DraftFields } from './draft-fields'
import { isOutcomeOpen } from './draft-rules'
import type { ApplicationPage } from './use-application-submission'

const QUESTION = {
  title: '删除首映礼草稿？',
  content: '已填写的文案、档期选择和音色样本都将删除。',
  confirmText: '删除草稿',
  cancelText: '继续编辑',
}

/** Lets an author give up what they have filled in. */
export function useDraftDeletion(page: ApplicationPage, draft: () => Pick<DraftFields, 'settled'> | null) {
  const isDeleting = shallowRef(false)
  const warn = (message: string): void => page.showStatus(message, 'warning')

  async function remove(isCurrent: () => boolean): Promise<void> {
    if ((await showModal(QUESTION)) !== 'confirmed' || !isCurrent()) return
    // A word that is still on its way would bring the draft back.
    await draft()?.settled()
    const result = await page.line()?.discard()
    if (!isCurrent()) return
    // The outcome may have become open since `ask` looked, so a missing result is answered with
    // the same words.
    if (!result) return warn('请先确认提交结果，再删除草稿')
    if (!result.ok) return warn(chineseTextOr(result.message, '草稿删除失败，请重试'))
    // Before leading away, so that the page can't write into the deleted draft.
    page.finish()
    await backOrOpenLaunchTarget({ kind: 'my-launches' })
  }

  async function ask(): Promise<void> {
    const isCurrent = page.captureVisit()
    // Index 0 is the sheet's single entry. `isDeleting` is read after the wait, as another
    // deletion may have begun meanwhile.
    if ((await showActionSheet(['删除草稿'], '草稿操作')) !== 0 || !isCurrent() || isDeleting.value) return
    const current = page.line()?.draft.value
    if (current && isOutcomeOpen(current)) return warn('请先确认提交结果，再删除草稿')
    isDeleting.value = true
    try {
      await remove(isCurrent)
    } catch {
      if (isCurrent()) warn('草稿删除失败，请重试')
    } finally {
      isDeleting.value = false
    }
  }

  return { isDeleting: shallowReadonly(isDeleting), ask }
}
