import type { PremiereTicket } from '@/features/launch/tickets/entry-records'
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
}
