import type { PremiereTicket } from '@/features/launch/tickets/entry-records'
import type { ParticipantTicket } from '@/features/launch/tickets/participant-records'
import { LONG_NAME } from '../sample-works'
import { sampleOf } from '../screen-sample'

const ticket: PremiereTicket = {
  ticketId: 'ticket-1',
  premiereId: 'premiere-1',
  displayTicketNo: 'NO.0001',
  ownerName: LONG_NAME,
  dramaTitle: '旧书店不打烊，以及一封写了三十年还没有寄出的信',
  source: 'assist',
  zone: '亲友席',
  seatCode: '3排4座',
  state: 'checked_in',
  issuedAt: '2026-12-20T08:00:00Z',
  checkedInAt: '2026-12-24T11:40:00Z',
  seatedAt: null,
  revision: 2,
  slotLabel: '12月24日 周四 20:00',
  startsAt: '2026-12-24T12:00:00Z',
  opensAt: '2026-12-24T11:30:00Z',
  closesAt: '2026-12-24T12:30:00Z',
  correlationId: 'request-1',
}
const hall = { ticket, active: false, countdownText: '距开场 12 分钟', creatorName: '林晚' }
const at = (phase: 'lobby' | 'ticket' | 'torn' | 'walking' | 'entered', message: string | null = null) => ({
  state: { phase, starWallSigned: true, message },
})

const friendTicket: ParticipantTicket = {
  ...{ ticketId: 'ticket-premiere-1-12', premiereId: 'premiere-1', participantId: 'friend-1', ownerName: '观众4444' },
  ...{ dramaTitle: ticket.dramaTitle, zone: '亲友席', seatCode: 'A12', source: 'assist', state: 'issued', revision: 1 },
  ...{ issuedAt: ticket.issuedAt, checkedInAt: null, seatedAt: null, slotLabel: ticket.startsAt },
  ...{ startsAt: ticket.startsAt, opensAt: ticket.opensAt, closesAt: ticket.closesAt },
}
const sheet = { scope: 'ticket', message: null, submitLabel: '验证并读取票券' } as const
const gate = { ticket: friendTicket, message: null, isProven: true, busy: false }

export default {
  ConferenceLobbyScreen: sampleOf(() => import('@/features/launch/lobby/ConferenceLobbyScreen.vue'), {
    route: 'pages/launch/conference-lobby',
    shell: { bodyMode: 'overlay', insetTop: 'immersive' },
    states: {
      hall: { ...hall, ...at('lobby') },
      invitation: { ...hall, ...at('ticket') },
      opening: { ...hall, ...at('walking'), openingError: true },
      seating: { ...hall, ...at('entered'), busy: true },
      refused: { ...hall, ...at('entered', '落座失败，请稍后重试') },
    },
  }),
  LobbyWaitingScreen: sampleOf(() => import('@/features/launch/lobby/LobbyWaitingScreen.vue'), {
    route: 'pages/launch/conference-lobby',
    shell: { bodyMode: 'overlay', insetTop: 'immersive' },
    states: { loading: { hasTicketId: true }, failed: { hasTicketId: true, message: '暂无本场有效观礼票' } },
  }),
  TicketGateScreen: sampleOf(() => import('@/features/launch/lobby/TicketGateScreen.vue'), {
    route: 'pages/launch/conference-lobby',
    shell: { bodyMode: 'overlay', insetTop: 'immersive' },
    states: {
      unknown: { ...gate, ticket: null, isProven: false },
      failed: { ...gate, ticket: null, message: '网络异常，请稍后重试' },
      issued: { ...gate, message: '还没有到检票时间' },
      'checked in': { ...gate, ticket: { ...friendTicket, state: 'checked_in' }, busy: true },
      seated: { ...gate, ticket: { ...friendTicket, state: 'seated' } },
    },
  }),
  ParticipantOtpSheet: sampleOf(() => import('@/features/launch/lobby/ParticipantOtpSheet.vue'), {
    route: 'pages/launch/conference-lobby',
    states: {
      phone: { ...sheet, phase: 'idle' },
      failed: { ...sheet, phase: 'error', message: 'otp_provider_unavailable' },
      code: { ...sheet, phase: 'awaitingCode', message: '网络异常，请稍后重试' },
      loading: { ...sheet, phase: 'verifying' },
    },
  }),
}
