/*
 * Supplies fixed props for the premiere list and premiere detail screens, one set per named state,
 * and hands them to `sampleOf` with a lazy component import. List rows are plain objects built by
 * `itemOf`, while detail data goes through `createSupportSummary`, so those samples have the shape
 * the feature's own code produces. The loading and failed details read a new summary that has
 * accepted nothing.
 */
import type { MyPremiereItem } from '@/features/launch/apply/my-premieres'
import { sampleLockSnapshot } from '@/features/launch/apply/preview-samples'
import { createSupportSummary } from '@/features/launch/apply/support-summary'
import { sampleOf } from '../screen-sample'

/**
 * `status` doubles as `id` and `dramaId`, so rows stay distinct only while a list uses each status
 * once. `more` is spread last and replaces defaults. `remain` is not computed: it is 60 - 45 = 15
 * by hand, so overriding `assistCount` or `threshold` calls for a matching `remain`.
 */
const itemOf = (status: MyPremiereItem['status'], dramaTitle: string, more: Partial<MyPremiereItem> = {}) => ({
  id: status,
  dramaId: status,
  dramaTitle,
  status,
  slotLabel: '2026-12-27 20:00',
  deadlineAt: '2026-12-26 20:00',
  assistCount: 45,
  threshold: 60,
  remain: 15,
  cancelReason: null,
  watchReserveCount: null,
  ...more,
})
const items = [
  itemOf('booking', '雨停之前别回头'),
  itemOf('scheduled', '旧书店不打烊，以及一封写了三十年还没有寄出的信', { watchReserveCount: 128 }),
  itemOf('cancelled', '末班轮渡', { cancelReason: 'assist_threshold_unmet' }),
  itemOf('ended', ''),
]
const covers = {
  booking: '/service/films/stills/rain-cover-1.jpg',
  scheduled: '/service/films/stills/snow-cover-1.jpg',
}
/**
 * `all` covers the four rows above, including the cancelled and ended ones, which have no count of
 * their own here.
 */
const counts = { all: 4, booking: 1, scheduled: 1 }

const speech = { mode: 'cloned', audioUrl: '/service/opening.mp3', fallbackReason: null } as const
/**
 * Creates a new summary per call, so data accepted for one state cannot carry over into another.
 */
function summaryOf(state: MyPremiereItem['status']) {
  const summary = createSupportSummary()
  const ceremony = {
    schemaVersion: 1,
    dramaId: 'd',
    submittedAt: '2026-12-20T12:00:00Z',
    status: 'partial',
    creatorWords: '谢谢你来。',
    curtainThanks: '感谢每一位看到这里的人，也谢谢那年夏天陪我等雨停的外婆。',
    opening: speech,
    curtain: { mode: 'text', audioUrl: null, fallbackReason: 'text' },
  } as const
  // `state` and the fields after it must follow the spread, or the sample snapshot's own values
  // would win.
  const snapshot = {
    ...sampleLockSnapshot('p'),
    state,
    assistCount: 45,
    threshold: 60,
    dramaTitle: '雨停之前别回头',
    slotLabel: '2026-12-27 20:00',
    deadlineAt: '2026-12-26 20:00',
    reservationCount: 128,
  }
  summary.accept({ ok: true, data: snapshot }, { ok: true, data: ceremony })
  return summary.value
}
const coverUrl = covers.booking

export default {
  MyLaunchesScreen: sampleOf(() => import('@/features/launch/own/MyLaunchesScreen.vue'), {
    route: 'pages/me/my-launches',
    shell: { bodyMode: 'overlay', insetTop: 'chrome' },
    states: {
      ready: { items, tab: 'all', counts, covers },
      empty: { items: [], tab: 'booking', counts: { all: 0, booking: 0, scheduled: 0 } },
      loading: { items: null, tab: 'all', counts: null },
      failed: { items: null, tab: 'all', counts: null, failed: true },
    },
  }),
  MyLaunchDetailScreen: sampleOf(() => import('@/features/launch/own/MyLaunchDetailScreen.vue'), {
    route: 'pages/me/my-launch-detail',
    shell: { bodyMode: 'overlay', insetTop: 'chrome' },
    states: {
      booking: { summary: summaryOf('booking'), coverUrl, canRetry: true, playing: speech.audioUrl },
      scheduled: { summary: summaryOf('scheduled'), coverUrl },
      cancelled: { summary: summaryOf('cancelled') },
      ended: { summary: summaryOf('ended'), coverUrl },
      loading: { summary: createSupportSummary().value, loading: true },
      failed: { summary: createSupportSummary().value, message: '首映详情暂不可用，请重试', canRetry: true },
    },
  }),
}
