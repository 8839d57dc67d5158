/*
 * Drives useTicketGate against a simulated hall, as a friend who proves a phone number by SMS and
 * then uses a ticket. openGate builds hall and gate, and its press does whatever the gate's state
 * offers next, so a test mostly says how many presses it takes. Undisturbed, that is four: request
 * a code, verify it and read the ticket, check in, take the seat. Tests change the server's
 * records between presses to see what the gate makes of it. The last two cover the code form and
 * the wording of its messages.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope } from 'vue'
import { participantIdOf } from '../../../../service/premieres/participants'
import { changeTicket, ticketOf } from '../../../../service/premieres/tickets'
import { openHall } from '../../../../tests/support/premiere-hall'
import { otpMessageText } from './otp-message-text'
import ParticipantOtpSheet from './ParticipantOtpSheet.vue'
import { useTicketGate } from './use-ticket-gate'

const PHONE = '139 0000 5555'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/** A friend who always presses what is there to be pressed. */
async function openGate(begin?: object) {
  const hall = await openHall(begin)
  const { world, evening } = hall
  // The number is typed with spaces, while the friend's id is made from it without them.
  const friendId = participantIdOf(world, PHONE.replaceAll(' ', ''))
  const { ticketId = '' } = ticketOf(evening, { userId: friendId }) ?? {}
  // The gate registers its clean-up with onScopeDispose, which needs an active scope.
  const gate = effectScope().run(() => useTicketGate({ premiereId: evening.premiereId, ticketId }))
  if (!gate) throw new Error('no gate')
  const { otp, ticket, isProving, isBusy } = gate

  const take = (phone: string): Promise<void> => {
    if (isProving.value && otp.value.phase !== 'awaitingCode') return gate.requestCode(phone)
    // The newest challenge holds the code that the last SMS would have brought.
    if (isProving.value) return gate.verify([...world.challenges.values()].at(-1)?.code ?? '')
    return ticket.value ? gate.goOn() : gate.readTicket()
  }
  const press = async (times = 1, phone = PHONE): Promise<void> => {
    for (; times > 0; times -= 1) {
      const step = take(phone)
      // The step isn't awaited first: its answer needs the fake clock to move, and waiting for it
      // here would hang.
      while (isBusy.value) await vi.advanceTimersByTimeAsync(60)
      await step
    }
  }
  return { ...hall, friendId, gate, press }
}

const ROAD = ['otp/request', 'otp/verify', '/ticket', '/check-in', '/seat']

// Five calls, each lost on the way there or on the way back, make ten cases.
it.each(ROAD.flatMap((call) => [[call, 'dropsCallOf'] as const, [call, 'dropsAnswerOf'] as const]))(
  'seats a friend for one SMS and one more press when %s is lost (%s)',
  async (call, fault) => {
    const { world, gate, press, network } = await openGate()
    network[fault] = call
    // Four presses are the whole road and the fifth makes up for the lost call. If reading the
    // ticket fails after the code was accepted, press three reads it again, four checks in and
    // five seats.
    await press(5)
    expect(gate.ticket.value?.state).toBe('seated')
    expect(world.challenges.size).toBe(1)
  },
)

it('takes the code that came before the page was loaded anew', async () => {
  const { gate, press, world, evening } = await openGate()
  // One press sends the code and leaves it unused, which is where the reload comes in.
  await press()
  const { ticketId = '' } = ticketOf(evening, { userId: participantIdOf(world, PHONE.replaceAll(' ', '')) }) ?? {}
  const reload = () => effectScope().run(() => useTicketGate({ premiereId: evening.premiereId, ticketId }))
  const reloaded = reload()
  expect([gate.otp.value.phase, reloaded?.otp.value.phase]).toEqual(['awaitingCode', 'awaitingCode'])
  const answer = reloaded?.verify([...world.challenges.values()].at(-1)?.code ?? '')
  await vi.advanceTimersByTimeAsync(500)
  await answer
  // Once the code has been used, a further reload has none waiting and begins at idle.
  expect([reloaded?.ticket.value?.ticketId, reload()?.otp.value.phase]).toEqual([ticketId, 'idle'])
})

it.each([
  ['comes too early', undefined, '还没有到检票时间'],
  ['comes to what was called off', { threshold: 9, deadlineAtMs: 0, isCalledOff: true as const }, '首映礼已经取消'],
])('keeps the ticket of a friend who %s, and says so', async (_name, gathering, message) => {
  // The opening is two hours off, too early for check-in.
  const { evening, gate, press } = await openGate({ inSeconds: 7200 })
  evening.gathering = gathering
  // The third press is the check-in that is refused. Reading again finds the ticket still issued,
  // so the reason stays.
  await press(3)
  expect([gate.ticket.value?.state, gate.message.value]).toEqual(['issued', message])
})

it('shows how a ticket stands when its next step is refused', async () => {
  const { gate, press, evening, friendId } = await openGate()
  await press(3)
  // The gate still holds checked_in and asks for a seat. After the refusal it reads issued, a
  // different state, and so drops the reason.
  changeTicket(evening, friendId, 'issued')
  await press()
  expect([gate.ticket.value?.state, gate.message.value]).toEqual(['issued', null])
})

it('asks for another number where the ticket is somebody else’s', async () => {
  const { gate, press } = await openGate()
  await press(2, '13900006666')
  expect([gate.otp.value.phase, gate.message.value]).toEqual(['idle', '没有找到这张票'])
  // Without this the next press would find no proof and merely return to the phone number, one
  // press short of check-in.
  gate.prove()
  await press(3)
  expect([gate.ticket.value?.state, gate.message.value]).toEqual(['checked_in', null])
})

it('asks for another code once the server has forgotten the proof', async () => {
  const { gate, press, evening } = await openGate()
  await press(2)
  // The gate still has its proof, but the server refuses it at check-in, so ticket and proof are
  // both dropped.
  evening.proofs.clear()
  await press()
  expect([gate.ticket.value, gate.otp.value.phase]).toEqual([null, 'idle'])
  expect(gate.message.value).toBe('验证码已过期，请重新获取')
})

it('sends only codes made of digits', async () => {
  const props = { phase: 'awaitingCode', scope: 'ticket', message: null, submitLabel: '验证并读取票券' } as const
  const sheet = mount(ParticipantOtpSheet, { props })
  await sheet.get('input').setValue('12a4')
  await sheet.get('form').trigger('submit')
  expect(sheet.get('[role=status]').text()).toBe('请输入数字验证码')
  await sheet.get('input').setValue(' 1234 ')
  // Typing anew clears the complaint before anything is sent.
  expect(sheet.get('[role=status]').text()).toBe('')
  await sheet.get('form').trigger('submit')
  // One event in all: the first submit sent nothing, and the second sent the code without its
  // spaces.
  expect(sheet.emitted('verify')).toEqual([['1234']])
})

// Codes are matched by a part of their name, and an unknown one such as decode gets the general
// text. A sentence meant for people passes through as it is.
it.each([
  ['otp_locked', '操作频繁，请稍后再试'],
  ['participant_proof_expired', '验证码已过期，请重新获取'],
  ['otp_provider_unavailable', '验证码暂时无法发送，请稍后重试'],
  ['decode', '验证未完成，请检查输入后重试'],
  ['网络异常，请稍后重试', '网络异常，请稍后重试'],
  [null, ''],
])('says %s in words', (message, text) => {
  expect(otpMessageText(message)).toBe(text)
})
