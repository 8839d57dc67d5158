/*
 * Plays a guest who presses the room's buttons at random, on the app's own controller and room
 * interactions with a posed screen. `doAnything` picks one deed, while `step` moves the screen or
 * counts down the time the guest is away. Words are noted in `written` before they are sent; at
 * the end `finish` can be called until `open` shows nothing left, and `written` can then be
 * compared with what the server holds.
 */
import { effectScope } from 'vue'
import { getConsumerSession } from '@/api/consumer-auth'
import { createPremiereLiveHttpAdapter } from '@/features/launch/live/live-adapter'
import { createPremiereLiveController } from '@/features/launch/live/live-controller'
import type { PremiereLiveController } from '@/features/launch/live/live-controller-types'
import { useRoomInteractions } from '@/features/launch/room/interactions/use-room-interactions'
import type { Chance } from './chance'
import { createPosedScreen } from './posed-screen'
import type { openEvening } from './premiere-evening'

type Evening = Awaited<ReturnType<typeof openEvening>>

function openRoom(controller: PremiereLiveController) {
  // There is no component here to own the effects of the room, so this scope does, and `close`
  // stops them through it.
  const scope = effectScope()
  const room = scope.run(() => useRoomInteractions(controller))
  if (!room) throw new Error('no room')
  return { room, scope }
}

/** Somebody in a premiere's room who presses anything, and never writes the same words twice. */
export function openGuest(evening: Evening, chance: Chance, name: string) {
  const { premiereId } = evening
  const session = getConsumerSession()
  const adapter = createPremiereLiveHttpAdapter({ session })
  const controller = createPremiereLiveController({
    requestedRole: 'viewer',
    surfaceIdPrefix: 'room',
    getAdapter: () => adapter,
  })
  const screen = createPosedScreen({ startMs: 200, seekMs: 200 }, evening.loadableSecond)
  const { room, scope } = openRoom(controller)
  const { admission, comments, acts, panel } = room
  /** What the sheet of comments holds. */
  const sheet = { words: '', isSending: false }
  const written: { kind: string; words: string }[] = []
  // Counted in calls of `step`, not in time. Above 0 the guest is away, and neither `doAnything`
  // nor `finish` does anything.
  let hiddenSteps = 0

  room.enter({ premiereId, ticketId: evening.ticketIdOf(name) })
  void controller.bootstrap({ premiereId, role: 'viewer' })

  function write(kind: string): string {
    // The number runs on over all kinds: after two texts of whatever kind the next one gets 3.
    // With a different name for each guest no two texts are alike, so a count of equal words at
    // the server shows a loss or a double.
    const words = `${name}的第 ${written.length + 1} 句`
    written.push({ kind, words })
    return words
  }

  function sendDanmaku(): void {
    room.composeDanmaku()
    const { composerOpen, sending, draft } = controller.danmakuState.value
    if (!composerOpen || sending) return
    // A draft that still stands in the field goes out again as it is. Fresh words would leave the
    // earlier ones in `written` with nobody to send them.
    if (!draft) controller.danmakuUpdateDraft(write('danmaku'))
    void room.submitDanmaku(controller.danmakuState.value.draft)
  }

  function pickDanmaku(): void {
    room.composeDanmaku()
    const { composerOpen, sending } = controller.danmakuState.value
    // These words don't pass through the draft here, and their own kind in `written` tells them
    // from those that do.
    if (composerOpen && !sending) void room.submitDanmaku(write('picked'), true)
  }

  async function sendComment(): Promise<void> {
    if (!comments.isOpen.value) room.handleRoomAction('comment')
    if (admission.unavailableMessage.value) return admission.recheck()
    if (sheet.isSending || !comments.isOpen.value) return
    // Words stay on the sheet until a sending succeeds. If the first try fails, the next one sends
    // the same text and adds nothing to `written`.
    sheet.words ||= write('comment')
    sheet.isSending = true
    const { ok } = await comments.submit(sheet.words)
    sheet.isSending = false
    if (ok) sheet.words = ''
  }

  function sendDominate(): void {
    room.handleRoomAction('dominate')
    // Pending content goes first and unchanged; new words are written only when none is waiting.
    // The look at `mode` is needed because the action above may not have opened the panel.
    if (panel.mode.value === 'dominate' && !panel.isSending.value)
      void panel.submit(panel.pendingContent.value ?? write('dominate'))
  }

  function leave(): void {
    hiddenSteps = chance.pick([1, 10, 60]) ?? 0
    room.hide()
    controller.suspend()
  }

  const deeds = [
    sendDanmaku,
    () => void sendComment(),
    pickDanmaku,
    ...['flower', 'applause', 'moved', 'data', 'switch-view'].map((action) => () => room.handleRoomAction(action)),
    sendDominate,
    leave,
  ]

  function comeBack(): void {
    room.show()
    void controller.bootstrap()
  }

  return {
    written,
    step(): void {
      if (hiddenSteps > 0) {
        hiddenSteps -= 1
        // The step that reaches 0 only brings the guest back, and the screen moves again from the
        // next one on.
        if (hiddenSteps === 0) comeBack()
        return
      }
      screen.step(controller.surface.value, controller.surfaceCommand.value)
    },
    doAnything(): void {
      if (hiddenSteps === 0) chance.pick(deeds)?.()
    },
    /** Presses on until nothing is left to send. */
    finish(): void {
      // Waits until the guest is back, so a caller must go on stepping between its calls. One call
      // only starts the sending; whether it worked shows later in `open`.
      if (hiddenSteps > 0) return
      if (controller.danmakuState.value.draft) sendDanmaku()
      if (sheet.words) void sendComment()
      if (room.isCreator.value && room.viewRole.value === 'viewer') room.handleRoomAction('switch-view')
      room.handleRoomAction('dominate')
      if (panel.pendingContent.value) sendDominate()
      if (!acts.isMovedConfirmed.value) room.handleRoomAction('moved')
    },
    /** What still stands in a field, or waits for an answer. */
    open: () => ({
      danmaku: controller.danmakuState.value.draft,
      comment: sheet.words,
      dominate: panel.pendingContent.value ?? '',
      isBusy: controller.danmakuState.value.sending || sheet.isSending || panel.isSending.value,
      notice: admission.unavailableMessage.value ?? '',
    }),
    close(): void {
      room.dispose()
      scope.stop()
      controller.dispose()
    },
  }
}
