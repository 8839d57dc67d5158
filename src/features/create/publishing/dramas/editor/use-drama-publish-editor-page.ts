/*
 * Sets up one step of the editor from the page's query: a valid ticket brings the step and editor
 * of an earlier page, and without one a new editor starts at step 1.
 */
import { computed } from 'vue'
import { usePage } from '@/platform/page-host'
import { useAdmission } from '@/features/account/use-admission'
import { useDramaEditor } from './drama-editor'
import { findStepTicket, useEditorSteps } from './editor-steps'

/** One step of a drama's editor. Call it in the page's setup. */
export function useDramaPublishEditorPage() {
  const { options } = usePage()
  const ticket = findStepTicket(options)
  // A ticket that is named but not found, as after a reload, must not quietly begin a new editing
  // session.
  const isExpired = Boolean(options.stepTicket) && !ticket
  const editor = ticket?.editor ?? useDramaEditor(options.dramaId ?? '')
  const step = ticket?.step ?? 1
  const steps = useEditorSteps(step, editor)

  const isAllowed = useAdmission(() => {
    if (ticket) return
    if (isExpired) editor.fail('本次编辑已经结束，请返回后重新进入')
    else if (editor.assetId) void editor.open()
    else editor.fail('缺少视频标识')
  })

  const isOver = computed(() => isExpired || !editor.isOpen.value)

  return {
    isAllowed,
    editor,
    step,
    steps,
    isFirst: !ticket,
    /** Nothing can be read again once the editing has ended. */
    retryLabel: computed(() => (isOver.value ? '返回' : '重试')),
    retry(): void {
      if (isOver.value) steps.back()
      else if (editor.assetId) void editor.open()
    },
  }
}
