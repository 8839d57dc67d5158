/*
 * Feeds the premiere poster and premiere report screens from a single demo fixture, whose `poster`
 * and `report` are read once at load and shared by the states. Variants are made by spreading
 * those objects and replacing fields, so the fixture itself stays unchanged. States without data
 * pair a null `poster` or `report` with a `resourceStatus`, and often a message.
 */
import { postEventDemoFixture } from '@/features/launch/post-event/post-event-sample'
import { LONG_NAME } from '../sample-works'
import { sampleOf } from '../screen-sample'

const { poster, report } = postEventDemoFixture()
/**
 * `assetUrl` may be null, and the empty string keeps this a plain string. The picture states below
 * differ by whether this is passed, so "picture loading" simply leaves it out.
 */
const imageSource = poster.assetUrl ?? ''
/** What a server tells of it. */
const counted = {
  ...report,
  peakOnline: null,
  danmaku: null,
  posterShareRate: null,
  dramaReserve: null,
  emotions: null,
}

export default {
  PremierePosterScreen: sampleOf(() => import('@/features/launch/post-event/PremierePosterScreen.vue'), {
    route: 'pages/launch/conference-premiere-poster',
    shell: { bodyMode: 'overlay', insetTop: 'immersive' },
    states: {
      ready: { poster, imageSource, resourceStatus: 'ready', creator: true },
      'picture loading': { poster, resourceStatus: 'ready' },
      'picture failed': { poster, resourceStatus: 'ready', imageError: true },
      'without picture': { poster: { ...poster, assetUrl: null }, resourceStatus: 'ready' },
      loading: { poster: null, resourceStatus: 'loading', statusMessage: '正在读取纪念海报' },
      refused: { poster: null, resourceStatus: 'unavailable', statusMessage: '当前身份无权读取这张纪念海报' },
      failed: { poster: null, resourceStatus: 'error', statusMessage: '纪念海报暂时无法显示，请稍后重试' },
    },
  }),
  ConferenceReportScreen: sampleOf(() => import('@/features/launch/post-event/ConferenceReportScreen.vue'), {
    route: 'pages/launch/conference-report',
    states: {
      ready: { report, dramaTitle: LONG_NAME.repeat(2), premiereDate: '6月21日 周日 20:00', resourceStatus: 'ready' },
      counted: { report: { ...counted, seatDistribution: {} }, dramaTitle: '伞下', resourceStatus: 'ready' },
      loading: { report: null, resourceStatus: 'loading' },
      refused: { report: null, resourceStatus: 'unavailable', statusMessage: '首映数据报告仅对主创或管理员开放' },
      failed: { report: null, resourceStatus: 'error', statusMessage: '首映数据报告暂时无法显示，请稍后重试' },
    },
  }),
}
