/*
 * Decides who may write in the room and which words explain a refusal. The ticket check holds the
 * last answer, and the computed values join it with the visitor and the live state. A visitor from
 * a profile needs a checked-in ticket and the session captured at setup.
 */
import { computed } from 'vue'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { hasConsumerSession } from '@/features/account/session-guard'
import { createCommentAdmissionCheck } from './comment-admission'
import type { RoomCore } from './room-core'

/** Who may send things here. Somebody who came by a profile has to show a ticket first. */
export function useRoomAdmission({ controller, visitor, isShown }: RoomCore) {
  const check = createCommentAdmissionCheck()
  const isSamePerson = captureSessionCurrency()

  // A denial outweighs everything; until one comes, visitors who did not come by a profile pass
  // without a ticket.
  const isAdmitted = computed(
    () => !check.denied.value && (!visitor.value.isFromProfile || (check.hasCheckedIn() && isSamePerson())),
  )
  // Only an explicit false closes writing: while no screening is loaded, undefined leaves it open
  // to the admitted.
  const canWrite = computed(() => isAdmitted.value && controller.state.value.screening?.canMove !== false)
  const unavailableMessage = computed(() => {
    if (isAdmitted.value) return null
    if (check.checkState.value === 'checking') return '正在核对票券…'
    return check.checkState.value === 'unconfirmed' ? '暂时无法确认票券，请重新核对后再评论' : '检票后可参与评论'
  })
  // A denial allows another check even when no ticket is known yet.
  const canRecheck = computed(() => {
    const { isFromProfile, ticketId } = visitor.value
    const isKnown = Boolean(ticketId || check.ticket.value)
    return check.denied.value || Boolean(isFromProfile && isKnown && hasConsumerSession() && isSamePerson())
  })
  function refresh(): Promise<void> {
    const { premiereId, ticketId } = visitor.value
    return check.refresh(premiereId || controller.premiereId, ticketId)
  }

  return {
    check,
    isAdmitted,
    canWrite,
    unavailableMessage,
    canRecheck,
    refresh,
    recheck: (): void => void (isShown.value && !isAdmitted.value && canRecheck.value && refresh()),
  }
}

export type RoomAdmission = ReturnType<typeof useRoomAdmission>
