/*
 * Supplies sample states for the premiere hub, its empty form, the work picker and the premiere
 * detail screen. Three titles are the source of the tickets, and the position in that list links a
 * title to its premiere id, ticket id, number, date and cover. Tickets are then wrapped in hub
 * sections and spread into the states, with changed copies for live and ended premieres. Cover
 * paths are shared with the picker and the cast list.
 */
import { emptyPremiereHubSections, type HubTicket } from '@/features/launch/hub/premiere-hub-records'
import { sampleOf } from '../screen-sample'

/**
 * Order matters: entry 1 here belongs to premiere-1, ticket-1 and drama-1, and to the second cover
 * below.
 */
const TITLES = ['雨停之前别回头', '旧书店不打烊，以及一封写了三十年还没有寄出的信', '末班轮渡']
/**
 * Needs one entry for each title, in the same order, as the two lists are matched by index alone.
 */
const COVERS = ['rain-cover-1', 'snow-cover-1', 'sea-cover-1']

/**
 * For index 1 this gives premiere-1, ticket-1, NO.0002 and a start on the 25th. The day is the
 * digit 2 followed by index + 4, so an index above 5 would no longer form a valid date. An index
 * past the titles gives an empty title, and facts override any of these defaults.
 */
const ticketOf = (index: number, facts: Partial<HubTicket> = {}): HubTicket => ({
  premiereId: `premiere-${index}`,
  ticketId: `ticket-${index}`,
  displayTicketNo: `NO.000${index + 1}`,
  title: TITLES[index] ?? '',
  startsAt: `2026-12-2${index + 4}T12:00:00Z`,
  premiereState: 'scheduled',
  ticketState: 'issued',
  entryAction: 'check_in',
  entryLabel: '检票入场',
  checkInOpensAt: '2026-12-24T11:30:00Z',
  checkInClosesAt: '2026-12-24T13:00:00Z',
  ...facts,
})
/**
 * Turns the list into a lookup by premiere id, using the same ids as ticketOf; a different id
 * format in one of them would leave tickets without covers.
 */
const covers = Object.fromEntries(
  COVERS.map((cover, index) => [`premiere-${index}`, `/service/films/stills/${cover}.jpg`]),
)
const tickets = TITLES.map((_, index) => ticketOf(index))
/**
 * Its id lies outside those made by ticketOf, so today's section lists a premiere for which there
 * is no ticket here.
 */
const publicPremiere = {
  premiereId: 'premiere-9',
  title: '灯塔没有信号',
  state: 'scheduled',
  deadlineAt: null,
} as const
/**
 * Starts from the app's empty sections so that those not named here still exist, then replaces
 * tickets and today. The ticket total follows the items passed in: 3 for the full list and 1 for
 * the live one.
 */
const sectionsWith = (items: HubTicket[]) => ({
  ...emptyPremiereHubSections(),
  tickets: { items, hasMore: false, nextCursor: null, total: items.length },
  today: { items: [{ ...publicPremiere, startsAt: '2026-12-24T13:00:00Z' }], hasMore: false },
})
/**
 * The total of 3 is written by hand to match the three titles; the empty state has to reset it to
 * 0.
 */
const hub = { phase: 'ready', total: 3, hasMore: false, covers } as const
/**
 * Maps to new objects, so the scheduled tickets stay as they were for the other states. Without
 * the const assertion premiereState would widen to string and no longer fit HubTicket.
 */
const ended = tickets.map((ticket) => ({ ...ticket, premiereState: 'ended' as const, entryLabel: '查看详情' }))
const live = [ticketOf(0, { premiereState: 'live', entryAction: 'enter' })]

/**
 * The picture is given by coverMediaId while coverUrl is null, so this sample depends on the
 * screen's handling of a media id.
 */
const detail = {
  premiereId: 'premiere-0',
  dramaId: 'drama-0',
  title: '旧书店不打烊，以及一封写了三十年还没有寄出的信',
  coverUrl: null,
  coverMediaId: 'rain-cover-1',
  summary: '旧巷口的灯又亮了。她数到第三盏，听见身后有人叫她的小名。',
  startsAt: '2026-12-24T12:00:00Z',
  state: 'scheduled',
  publicStatusText: '即将首映',
  viewerEntryAction: 'reserve',
  viewerEntryLabel: '预约观礼',
  replayReleaseId: null,
} as const
/**
 * One cast member has a picture and the other none, which shows both forms in one list. The
 * fallback to null covers a lookup that finds nothing, since a missing key would give undefined.
 */
const presentation = {
  coverUrl: null,
  coverMediaId: null,
  summary: null,
  tags: ['都市', '慢热', '下雨天'],
  cast: [
    { name: '沈青', role: '林晚', avatarUrl: null },
    { name: '周野', role: '修了一辈子伞、从不说自己想念谁的外公', avatarUrl: covers['premiere-0'] ?? null },
  ],
  creator: { userId: 'linwan', name: '林晚', avatarUrl: null, bio: '白天在书店理书，晚上写雨里的故事。' },
  originalStory: { releaseId: 'story-0', title: '雨停之前', coverUrl: null, chapterCount: 24 },
}

/**
 * The running state's pendingTicketId must match a ticket in its sections, here the one at index
 * 1. In the picker, metadata covers drama-0 alone, so the ready state also shows two works without
 * any. The ended detail has a null presentation, unlike the scheduled one.
 */
export default {
  ConferenceHubScreen: sampleOf(() => import('@/features/launch/hub/ConferenceHubScreen.vue'), {
    route: 'pages/launch/conference',
    shell: { tab: 'launch', bodyMode: 'overlay', insetTop: 'immersive', darkTab: true },
    states: {
      pending: { ...hub, sections: sectionsWith(tickets) },
      running: { ...hub, sections: sectionsWith(tickets), pendingTicketId: 'ticket-1' },
      screening: {
        ...hub,
        ticketTab: 'screening',
        sections: sectionsWith(live),
        actionMessage: '落座失败，请稍后重试',
      },
      ended: { ...hub, ticketTab: 'ended', sections: sectionsWith(ended), endRevealed: true },
      empty: { ...hub, total: 0, sections: emptyPremiereHubSections() },
      loading: { ...hub, phase: 'loading', sections: emptyPremiereHubSections() },
      failed: { ...hub, phase: 'error', sections: emptyPremiereHubSections() },
    },
  }),
  ConferenceHubEmptyScreen: sampleOf(() => import('@/features/launch/hub/ConferenceHubEmptyScreen.vue'), {
    route: 'pages/launch/conference',
    shell: { tab: 'launch', bodyMode: 'overlay', insetTop: 'immersive', darkTab: true },
    states: {
      guest: { guest: true },
      empty: { phase: 'empty' },
      loading: { phase: 'loading' },
      failed: { phase: 'error' },
    },
  }),
  PremiereWorkPicker: sampleOf(() => import('@/features/launch/hub/PremiereWorkPicker.vue'), {
    route: 'pages/launch/conference',
    shell: { bodyMode: 'overlay', insetTop: 'immersive' },
    states: {
      ready: {
        phase: 'ready',
        hasMore: true,
        items: TITLES.map((title, index) => ({ dramaId: `drama-${index}`, title })),
        metadata: {
          'drama-0': {
            coverUrl: covers['premiere-0'] ?? null,
            coverMediaId: null,
            published: true,
            statusLabel: '已发布 · 公开发布',
          },
        },
      },
      empty: { phase: 'ready', hasMore: false, items: [], metadata: {} },
      loading: { phase: 'loading', hasMore: false, items: [], metadata: {} },
      failed: { phase: 'error', hasMore: false, items: [], metadata: {} },
    },
  }),
  PremiereDramaDetailScreen: sampleOf(() => import('@/features/launch/detail/PremiereDramaDetailScreen.vue'), {
    route: 'pages/launch/premiere-drama-detail',
    shell: { bodyMode: 'overlay', insetTop: 'immersive' },
    states: {
      scheduled: { detail, presentation },
      ended: { detail: { ...detail, state: 'ended', publicStatusText: '首映已结束' }, presentation: null },
      loading: { detail: null, presentation: null, loading: true },
      failed: { detail: null, presentation: null, failed: true },
    },
  }),
}
