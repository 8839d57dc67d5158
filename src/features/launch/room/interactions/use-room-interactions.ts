import { watch } from 'vue'
import type { PremiereLiveController } from '../../live/live-controller-types'
import type { PremiereTicket } from '../../tickets/entry-records'
import { createRoomCore, tellVisitor, type RoomVisitor } from './room-core'
import { useAudienceActs } from './use-audience-acts'
import { useCreatorPanel } from './use-creator-panel'
import { useLiveComments } from './use-live-comments'
import { useRoomAdmission } from './use-room-admission'

const NEEDS_TICKET = ['moved', 'flower', 'applause']

/** All that people can do in a premiere's room while its film runs. The page tells it when somebody comes and goes. */
export function useRoomInteractions(controller: PremiereLiveController) {
  const core = createRoomCore(controller)
  const { visitor, isShown, visit, chosenView, isInteractive, isCreator, viewRole } = core
  const admission = useRoomAdmission(core)
  const comments = useLiveComments(core, admission)
  const acts = useAudienceActs(core)
  const panel = useCreatorPanel(core)

  function switchView(): void {
    if (isCreator.value) chosenView.value = viewRole.value === 'creator' ? 'viewer' : 'creator'
    else tellVisitor(core, '仅主创可切换视角')
  }

  /** By the names of the live screen's buttons. */
  function handleRoomAction(action: string): void {
    if (action === 'switch-view') return switchView()
    if (!isInteractive.value) return
    if (action === 'data' || action === 'dominate') return panel.open(action)
    if (NEEDS_TICKET.includes(action) && !admission.canWrite.value) return tellVisitor(core, '检票后可参与互动')
    if (action === 'moved') return void acts.sendMoved()
    if (action === 'comment') return comments.toggle()
    if (action === 'invite') return void acts.run('share')
    if (action === 'flower' || action === 'applause') return void acts.run(action)
    tellVisitor(core, '功能升级中')
  }

  function composeDanmaku(): void {
    if (admission.canWrite.value) controller.danmakuCompose()
    else tellVisitor(core, '检票后可发送弹幕')
  }

  async function submitDanmaku(content: string, isQuick = false): Promise<void> {
    if (admission.canWrite.value) await controller.danmakuSubmit(content, isQuick)
  }

  watch(
    isInteractive,
    (isOn) => {
      if (isOn) return
      acts.closeShare()
      comments.close()
    },
    { flush: 'sync' },
  )

  return {
    viewRole,
    isCreator,
    admission,
    comments,
    acts,
    panel,
    handleRoomAction,
    composeDanmaku,
    submitDanmaku,
    /** When the page's address is known. The ticket may have been read in the lobby. */
    enter(next: RoomVisitor, ticket: PremiereTicket | null = null): void {
      visitor.value = next
      admission.check.ticket.value = ticket
      void admission.refresh()
    },
    /** The first show comes with the page and changes nothing. */
    show(): void {
      if (isShown.value) return
      isShown.value = true
      void admission.refresh()
    },
    hide(): void {
      isShown.value = false
      visit.value += 1
      acts.hide()
      panel.reset()
    },
    /** Somebody else is signed in, or nobody: nothing of the one before stays. */
    changeAccount(): void {
      visit.value += 1
      visitor.value = { ...visitor.value, ticketId: undefined }
      chosenView.value = undefined
      admission.check.reset()
      comments.reset()
      acts.reset()
      panel.reset()
    },
    dispose(): void {
      isShown.value = false
      visit.value += 1
      admission.check.reset()
      acts.hide()
    },
  }
}

export type RoomInteractions = ReturnType<typeof useRoomInteractions>
