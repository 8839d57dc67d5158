import { otpMessageText } from '../../lobby/otp-message-text'
import { computed, onScopeDispose, shallowRef } from 'vue'
import { tellFailure } from '@/features/account/tell-failure'
import { createLatestRequestRunner } from '@/lib/latest-request'
import { titleInMarks } from '@/lib/work-title'
import { createOtpChallengeMachine } from '../../tickets/otp-challenge-machine'
import { participate, requestParticipantOtp, verifyParticipantOtp } from '../../tickets/participant-client'
import { createParticipantIdCache, participantCapabilities } from '../../tickets/participant-ids'
import { participationReceipts } from '../../tickets/participation-receipts'
import { createParticipationRunner } from '../../tickets/participation-runner'
import { forgetSentCode, readSentCode } from '../../tickets/sent-code'
import { typedPhoneE164 } from '../../tickets/typed-phone'
import type { OpenedInvitation } from './use-invitation'

/** `invalid`: the invitation's token is gone. */
export type ParticipationStep = 'submitting' | 'failed' | 'invalid'

interface Sheet {
  /** Of the drama. */
  title(): string
  step(step: ParticipationStep): void
  confirmed(ticketId: string): void
}

/**
 * A friend's way from their phone number to a ticket. It ends with the sheet that it belongs to, until their code is sent: then the
 * code is used up, and they get their seat also without the sheet.
 */
export function useParticipation({ handle, premiereId }: OpenedInvitation, sheet: Sheet) {
  const machine = createOtpChallengeMachine(premiereId, (state) => void (otp.value = state))
  const otp = shallowRef(machine.state())
  const isTakingPart = shallowRef(false)
  const runner = createParticipationRunner({
    machine,
    runner: createLatestRequestRunner(),
    ids: createParticipantIdCache(),
    // For the page that tells of the seat. No such page comes after a sheet that was closed, but maybe one for the next friend.
    receipts: {
      ...participationReceipts,
      begin: () => (isOver ? 0 : participationReceipts.begin()),
      write: (...receipt) => isOver || participationReceipts.write(...receipt),
    },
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
    // It is being used up: whoever answers next is asked for their number.
    if (isTakingPart.value) forgetSentCode()
    else if (!isOver) runner.cancel()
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
      if (!invitation) return sheet.step('invalid')
      await runner.request({ ...invitation, phoneE164: typedPhoneE164(phone) })
    },

    async verify(code: string): Promise<void> {
      if (isTakingPart.value) return
      isTakingPart.value = true
      sheet.step('submitting')
      const verifying = runner.verify(code)
      const problem = verifying.then(({ ok }) => (ok ? null : otpMessageText(otp.value.message)))
      await tellFailure(titleInMarks(sheet.title() || '首映礼'), problem, () => !isOver)
      const result = await verifying
      if (isOver) return
      isTakingPart.value = false
      if (!result.ok) return sheet.step('failed')
      isOver = true
      sheet.confirmed(result.data.ticketId)
    },
  }
}
