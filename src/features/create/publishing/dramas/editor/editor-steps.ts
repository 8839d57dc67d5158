import { onScopeDispose, readonly, ref } from 'vue'
import { showToast } from '@/platform/messages'
import { goBack, goBackOrSwitchTab, openPage, pageStack, switchTab } from '@/platform/page-host'
import { hasPublicationHistory } from '../../../works/work-item'
import type { DramaEditor } from './drama-editor'
import { EDITOR_ROUTE } from './drama-editor-core'

export type EditorStep = 1 | 2 | 3

/** Lets the page of a later step work on the editor of the first one. */
interface StepTicket {
  step: EditorStep
  editor: DramaEditor
}

const tickets = new Map<string, StepTicket>()
let issued = 0

export function findStepTicket({ stepTicket = '', dramaId }: Readonly<Record<string, string>>): StepTicket | undefined {
  const ticket = tickets.get(stepTicket)
  return ticket && ticket.editor.assetId === dramaId && ticket.editor.isOpen.value ? ticket : undefined
}

/** The ways between the steps, each of which is a page on top of the one before. */
export function useEditorSteps(step: EditorStep, editor: DramaEditor) {
  const isNavigating = ref(false)
  const own: string[] = []
  // Steps lie on top of this page, so none is left when it goes.
  onScopeDispose(() => own.forEach((id) => tickets.delete(id)))

  async function goOn(next: EditorStep): Promise<void> {
    issued += 1
    const stepTicket = `${Date.now().toString(36)}-${issued}`
    tickets.set(stepTicket, { step: next, editor })
    own.push(stepTicket)
    isNavigating.value = true
    const outcome = await openPage(EDITOR_ROUTE, { dramaId: editor.assetId, stepTicket })
    isNavigating.value = false
    if (outcome.ok) return
    tickets.delete(stepTicket)
    showToast({ text: '暂时无法打开下一步，请重试' })
  }

  return {
    isNavigating: readonly(isNavigating),
    choose(next: EditorStep): void {
      const { drama } = editor.view.value
      if (isNavigating.value || !drama || next === step) return
      if (next < step) return void goBack(step - next)
      const last = hasPublicationHistory(drama) ? 2 : 3
      if (next === step + 1 && next <= last) void goOn(next)
    },
    back: () => void goBackOrSwitchTab('/pages/me/mine-home'),
    /** Leaves the editor. */
    exit(): void {
      // After a reload nothing lies below the first step.
      const isOnTop = pageStack().length > step
      void (isOnTop ? goBack(step) : switchTab('/pages/me/mine-home'))
    },
  }
}
