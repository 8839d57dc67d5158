/*
 * Runs the creator's sheet, which shows either the evening's figures or a form for words to the
 * whole house. Whether it can be open depends on the view and the phase, and it closes by itself
 * when that changes. Messages are held by a shared sender under account and premiere, so one that
 * is still unconfirmed can be found again after the sheet was closed.
 */
import { computed, ref, watch } from 'vue'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { whileSame } from '@/lib/while-same'
import { dominateMessageSender, type DominateScope, type DominateSendOutcome } from '../../live/dominate-sender'
import { broadcastTextOf } from '../broadcast-text'
import { captureVisit, readRoomAccount, tellVisitor, type RoomCore } from './room-core'

const OUTCOME_TEXTS: Partial<Record<DominateSendOutcome, string>> = {
  sent: '霸屏寄语已发送',
  rejected: '发送失败，请稍后重试',
}

/** The creator's own sheet: figures of the evening, and words over everybody's film. */
export function useCreatorPanel(core: RoomCore) {
  const { controller, isInteractive, viewRole, isShown } = core
  const mode = ref<'data' | 'dominate'>()
  const isLoading = ref(false)
  /** Typed words for the whole house. They stay until they are sent. */
  const draft = ref('')
  const isAvailable = computed(() => viewRole.value === 'creator' && isInteractive.value)
  const close = (): void => void (mode.value = undefined)

  function readScope(): DominateScope | null {
    const account = readRoomAccount()
    return account && controller.premiereId ? { account, premiereId: controller.premiereId } : null
  }
  const message = computed(() => {
    // With the sheet closed no message is looked up, so isSending is false and pendingContent is
    // undefined.
    const scope = mode.value && readScope()
    return scope ? dominateMessageSender.read(scope) : undefined
  })

  async function reload(): Promise<void> {
    if (!isAvailable.value || isLoading.value) return
    const isCurrent = captureVisit(core)
    isLoading.value = true
    await controller.refreshPresentation()
    // After another visit began, the flag may stand for a newer reload and is left alone.
    if (isCurrent()) isLoading.value = false
  }

  async function submit(content: string): Promise<void> {
    const scope = readScope()
    if (!scope || !isAvailable.value || mode.value !== 'dominate') return
    const isSame = whileSame(captureVisit(core), readRoomAccount, () => controller.premiereId)
    // Asked again after the wait: same visit, account and premiere, and the form still open.
    // Otherwise the outcome is neither shown nor allowed to close anything.
    const isStillWanted = () => isSame() && isShown.value && isAvailable.value && mode.value === 'dominate'
    const isSessionCurrent = captureSessionCurrency()
    // One that nobody knows the outcome of is sent again, not this one.
    const { content: sent = content } = message.value ?? {}
    const outcome = await dominateMessageSender.send({ scope, content, isSessionCurrent, isStillWanted })
    if (!isStillWanted()) return
    if (outcome === 'sent') {
      // The draft goes only if it is what was really sent. If an older unconfirmed message went
      // out instead, the newly typed words stay.
      if (broadcastTextOf(draft.value) === sent) draft.value = ''
      close()
    }
    tellVisitor(core, OUTCOME_TEXTS[outcome] ?? '')
  }

  // Synchronous, so the sheet is already closed when the code that changed the availability goes
  // on.
  watch(isAvailable, close, { flush: 'sync' })
  watch(
    () => controller.state.value.serverState,
    (state) => {
      // Once the evening has ended, a message kept for this account and premiere is dropped.
      const scope = state === 'ended' && readScope()
      if (scope) dominateMessageSender.forget(scope)
    },
  )

  return {
    mode,
    draft,
    isLoading,
    isSending: computed(() => message.value?.sending ?? false),
    /** Sent, but nobody knows whether it arrived. */
    pendingContent: computed(() => (message.value?.awaitingConfirmation ? message.value.content : undefined)),
    open(next: 'data' | 'dominate'): void {
      if (!isAvailable.value) return
      mode.value = next
      if (next === 'data') void reload()
    },
    close,
    reload,
    submit,
    /** After the page was hidden, or for another person, the panel opens anew. */
    reset(): void {
      close()
      isLoading.value = false
    },
  }
}
