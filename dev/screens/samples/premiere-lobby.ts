/*
 * Supplies sample states for the premiere lobby, its waiting and ticket gate screens, the phone
 * code sheet and five red carpet screens. Lobby states join a ticket with a phase, while carpet
 * states draw on one set of sample pictures and a half-finished generation job. The carpet views
 * are loaded through a wrapper that puts them inside the shared stage component, because they are
 * parts of that stage and not whole screens.
 */
import { h, type Component, type FunctionalComponent } from 'vue'
import type { PremiereTicket } from '@/features/launch/tickets/entry-records'
import type { ParticipantTicket } from '@/features/launch/tickets/participant-records'
import type { RedCarpetGenerationState } from '@/features/launch/red-carpet/generation-state'
import { samplePictures } from '@/features/launch/red-carpet/red-carpet-pictures'
import { createRedCarpetState } from '@/features/launch/red-carpet/red-carpet-state'
import { LONG_NAME } from '../sample-works'
import { sampleOf } from '../screen-sample'

/**
 * The times fit the state: check-in at 11:40 lies between opening at 11:30 and closing at 12:30,
 * and seatedAt is null because the ticket is only checked in.
 */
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
/**
 * The countdown is fixed text, so it does not follow the clock or the ticket's start time.
 */
const hall = { ticket, active: false, countdownText: '距开场 12 分钟', creatorName: '林晚' }
/**
 * Nests the phase under state, so it can be spread next to hall without clashing with its fields.
 * The message is null unless given, as in the early and refused states.
 */
const at = (phase: 'blocked' | 'lobby' | 'ticket' | 'torn' | 'walking' | 'entered', message: string | null = null) => ({
  state: { phase, starWallSigned: true, message },
})

/**
 * Title and times are copied from the first ticket, so both stay on the same premiere. Being only
 * issued, it has neither a check-in nor a seating time.
 */
const friendTicket: ParticipantTicket = {
  ticketId: 'ticket-premiere-1-12',
  premiereId: 'premiere-1',
  participantId: 'friend-1',
  ownerName: '观众4444',
  dramaTitle: ticket.dramaTitle,
  zone: '亲友席',
  seatCode: 'A12',
  source: 'assist',
  state: 'issued',
  revision: 1,
  issuedAt: ticket.issuedAt,
  checkedInAt: null,
  seatedAt: null,
  slotLabel: ticket.startsAt,
  startsAt: ticket.startsAt,
  opensAt: ticket.opensAt,
  closesAt: ticket.closesAt,
}
const sheet = { scope: 'ticket', message: null, submitLabel: '验证并读取票券' } as const
/**
 * The base assumes a proven visitor with a ticket. The unknown state must clear both, while failed
 * clears only the ticket and so shows a read that went wrong after proof.
 */
const gate = { ticket: friendTicket, message: null, isProven: true, busy: false }

/**
 * Starts from a complete fresh carpet state and replaces only the view and the chosen portrait, so
 * new fields of that state need no change here.
 */
const sample = samplePictures({ ...createRedCarpetState(), view: 'red-carpet', portraitId: 'mature-woman' })
const { portrait, look, shots } = sample
/**
 * The default keeps left a string even if there are no shots, which the url in the job below
 * relies on.
 */
const [left = ''] = shots
/**
 * Only the first shot is done; the empty strings hold the places of the other two, so the list
 * keeps its length of three.
 */
const pictures = { ...sample, shots: [left, '', ''] }
const arrival = { role: 'audience', portrait: '', consent: false } as const
/**
 * Matches pictures: the look and the left shot are finished, and stage says the front one is in
 * progress. A change to the finished shots has to be made in both.
 */
const job: RedCarpetGenerationState['job'] = {
  jobId: 'job-1',
  status: 'running',
  stage: 'front',
  look: { mediaId: 'look', url: look },
  payer: 'platform',
  outputs: [{ mediaId: 'left', url: left, angle: 'left' }],
  failureMessage: null,
  errorCode: null,
}
/**
 * The failed and unknown styling states spread this and change phase and message, so the running
 * job stays in their data.
 */
const generation = { phase: 'generating', job, photo: null, message: '', pollingExhausted: false } as const
const carpet = {
  route: 'pages/launch/conference-lobby',
  shell: { bodyMode: 'overlay', insetTop: 'immersive' },
} as const

const sound = { isOn: false, isMuted: false, label: '点击开启红毯声音' }

/** They never stand anywhere else. */
const onCarpet =
  <View extends Component>(load: () => Promise<{ default: View }>) =>
  async () => {
    // The imports run when the returned loader is called, not when this module is read. If either
    // one fails, the loader's promise rejects.
    const { default: stage } = await import('@/features/launch/red-carpet/screens/CarpetStage.vue')
    const { default: view } = await load()
    // With no declared props, everything passed to this component arrives in attrs and is handed
    // to the view. The view is rendered in the default slot of the stage, whose step text and
    // sound are the same for the five carpet screens.
    const shown: FunctionalComponent = (_, { attrs }) =>
      h(stage, { step: '第 3/5 步 · 匹配红毯造型', sound }, () => h(view, attrs))
    // Without inheritAttrs set to false, Vue would also put class, style and listeners on the
    // stage, so a listener could be attached twice. The result has the shape of an imported
    // module, and the cast gives the wrapper the view's own type.
    return { default: Object.assign(shown, { inheritAttrs: false }) as Component as View }
  }

/**
 * Several carpet states differ by what they leave out: the arrival sample has a portrait but no
 * source, and the styling sample passes no generation. The styling steps count from 0, with
 * nothing made yet, to 2, with one shot present. The failed finale keeps three empty shots and
 * raises hasFailedPicture, so the missing pictures still have their places.
 */
export default {
  ConferenceLobbyScreen: sampleOf(() => import('@/features/launch/lobby/ConferenceLobbyScreen.vue'), {
    route: 'pages/launch/conference-lobby',
    shell: { bodyMode: 'overlay', insetTop: 'immersive' },
    states: {
      early: { ...hall, ...at('blocked', '还没到检票时间，到点会自动为你检票') },
      hall: { ...hall, ...at('lobby') },
      invitation: { ...hall, ...at('ticket'), active: true, enteredCount: 26 },
      torn: { ...hall, ...at('torn'), active: true },
      opening: { ...hall, ...at('walking'), openingKnown: false, openingError: true },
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
  CarpetArrival: sampleOf(
    onCarpet(() => import('@/features/launch/red-carpet/screens/CarpetArrival.vue')),
    {
      ...carpet,
      states: {
        empty: arrival,
        chosen: { ...arrival, portrait, source: 'album', consent: true },
        sample: { ...arrival, portrait, consent: true },
        refused: { ...arrival, consent: true, message: '照片格式不支持：请选择 JPG、PNG 或 WebP 图片。' },
      },
    },
  ),
  CarpetStyling: sampleOf(
    onCarpet(() => import('@/features/launch/red-carpet/screens/CarpetStyling.vue')),
    {
      ...carpet,
      states: {
        working: { generation, step: 2, pictures },
        sample: { step: 1, pictures: sample },
        failed: { generation: { ...generation, phase: 'failed', message: '照片无法处理' }, step: 1, pictures },
        unknown: {
          generation: { ...generation, phase: 'unknown', message: '生成结果正在核对，请勿重复提交' },
          step: 0,
          pictures: { portrait: '', look: '', shots: ['', '', ''] },
        },
      },
    },
  ),
  CarpetWalk: sampleOf(
    onCarpet(() => import('@/features/launch/red-carpet/screens/CarpetWalk.vue')),
    {
      ...carpet,
      states: {
        called: { state: { cueIndex: 2, capturedCount: 2, capturing: false }, pictures: sample },
        taken: { state: { cueIndex: 0, capturedCount: 1, capturing: true }, pictures: sample },
      },
    },
  ),
  CarpetFinale: sampleOf(
    onCarpet(() => import('@/features/launch/red-carpet/screens/CarpetFinale.vue')),
    {
      ...carpet,
      states: {
        ready: { line: `《${ticket.dramaTitle}》线上首映礼`, shots },
        failed: { line: '我的红毯纪念照', shots: ['', '', ''], hasFailedPicture: true },
      },
    },
  ),
  CarpetPhotoViewer: sampleOf(
    onCarpet(() => import('@/features/launch/red-carpet/screens/CarpetPhotoViewer.vue')),
    {
      ...carpet,
      states: { ready: { shots, index: 1 } },
    },
  ),
}
