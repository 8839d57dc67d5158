import { computed, onScopeDispose, shallowRef } from 'vue'
import { createLatestRequestRunner } from '@/lib/latest-request'
import { createOtpChallengeMachine } from '../../tickets/otp-challenge-machine'
import { participate, requestParticipantOtp, verifyParticipantOtp } from '../../tickets/participant-client'
import { createParticipantIdCache, participantCapabilities } from '../../tickets/participant-ids'
import { participationReceipts } from '../../tickets/participation-receipts'
import { createParticipationRunner } from '../../tickets/participation-runner'
import { readSentCode } from '../../tickets/sent-code'
import { typedPhoneE164 } from '../../tickets/typed-phone'
import type { OpenedInvitation } from './use-invitation'

/** `invalid`: the invitation's token is gone. */
export type ParticipationStep = 'submitting' | 'failed' | 'invalid'

interface Listeners {
  step(step: ParticipationStep): void
  confirmed(ticketId: string): void
  /** The friend isn't there to read the message. */
  failedElsewhere(): void
  /** Whether the page of the sheet is on top. */
  isHere(): boolean
}

/**
 * A friend's way from their phone number to a ticket. It ends with the sheet that it belongs to, and so do late answers. But who
 * sends their code and leaves the page gets their seat: the code is used up.
 */
export function useParticipation({ handle, premiereId }: OpenedInvitation, tell: Listeners) {
  const machine = createOtpChallengeMachine(premiereId, (state) => void (otp.value = state))
  const otp = shallowRef(machine.state())
  const isTakingPart = shallowRef(false)
  const runner = createParticipationRunner({
    machine,
    runner: createLatestRequestRunner(),
    ids: createParticipantIdCache(),
    receipts: participationReceipts,
    requestParticipantOtp,
    verifyParticipantOtp,
    participate,
  })
  let isOver = false

  /** Null when the invitation's token is gone. */
  function readInvitation() {
    const signatureToken = participantCapabilities.signature(handle, premiereId)
    return signatureToken === null ? null : { premiereId, signatureToken, reminderChannel: 'push' }
  }

  const sent = readSentCode(premiereId, 'participate')
  const invitation = sent && readInvitation()
  if (invitation) runner.resume(sent, invitation)

  // What was confirmed waits for the page that tells about it.
  onScopeDispose(() => {
    const goesOn = isTakingPart.value && !tell.isHere()
    if (!isOver && !goesOn) runner.cancel()
    isOver = true
  })

  return {
    otp,
    /** The number that has a code already. */
    phone: sent?.phoneE164,
    /** With the code proven, the seat is still being taken. */
    phase: computed(() => (isTakingPart.value && otp.value.phase === 'ready' ? 'verifying' : otp.value.phase)),

    async request(phone: string): Promise<void> {
      const invitation = readInvitation()
      if (!invitation) return tell.step('invalid')
      await runner.request({ ...invitation, phoneE164: typedPhoneE164(phone) })
    },

    async verify(code: string): Promise<void> {
      if (isTakingPart.value) return
      isTakingPart.value = true
      tell.step('submitting')
      const result = await runner.verify(code)
      if (!result.ok && result.kind !== 'stale' && !tell.isHere()) tell.failedElsewhere()
      if (isOver) return
      isTakingPart.value = false
      if (!result.ok) return tell.step('failed')
      isOver = true
      tell.confirmed(result.data.ticketId)
    },
  }
}
