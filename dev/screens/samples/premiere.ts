import { LONG_NAME } from '../sample-works'
import { sampleOf } from '../screen-sample'

const dramaTitle = '旧书店不打烊，以及一封写了三十年还没有寄出的信'
const seat = { seatLabel: '亲友团票席', seatCode: 'B-08', guestName: LONG_NAME, seated: true }

const film = (still: string) => ({ background: `url(/service/films/stills/${still}.jpg) center / cover` })
const flights = ['主创辛苦了', '这一幕太好看了！', '想起我外婆了，她也有一家这样的店', '等了三十年', '👏👏👏']
const danmaku = {
  available: true,
  enabled: true,
  hydrated: true,
  composerOpen: false,
  draft: '',
  sending: false,
  clockAdvancing: true,
  items: flights.map((content, lane) => ({
    renderId: `render-${lane}`,
    danmakuId: `danmaku-${lane}`,
    content,
    creator: lane === 0,
    pending: false,
    lane,
    durationSeconds: 13,
  })),
}
const live = {
  connected: true,
  dramaTitle,
  danmaku,
  screening: { title: dramaTitle, movedCount: 172, hasMoved: false, canMove: true },
  progress: { elapsedSeconds: 754, totalSeconds: 2710 },
} as const

export default {
  ConferenceTheaterScreen: sampleOf(() => import('@/features/launch/room/screens/ConferenceTheaterScreen.vue'), {
    route: 'pages/launch/conference-theater',
    states: {
      waiting: { presentation: 'production', dramaTitle, countdownText: '距开场 12 分钟', ...seat },
      open: { presentation: 'production', dramaTitle: '末班轮渡', serverState: 'live', audienceEntered: 46, ...seat },
      'without seat': { presentation: 'production' },
    },
  }),
  ConferenceLiveScreen: sampleOf(() => import('@/features/launch/room/screens/ConferenceLiveScreen.vue'), {
    route: 'pages/launch/conference-live',
    shell: { insetTop: 'immersive', style: film('rain-cover-1') },
    states: {
      viewer: live,
      creator: {
        ...live,
        role: 'creator',
        creatorBroadcast: { id: 'b1', content: '感谢今晚每一位愿意停下来听完这个故事的人' },
      },
      writing: { ...live, danmaku: { ...danmaku, composerOpen: true } },
      finishing: { ...live, phase: 'drama', finishing: true, showDetails: true },
      loading: { ...live, playbackFeedback: 'loading' },
      'film failed': { ...live, playbackFeedback: 'failed' },
      connecting: { connecting: true },
      failed: {},
    },
  }),
}
