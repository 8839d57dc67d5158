import { LONG_NAME } from '../sample-works'
import { sampleOf } from '../screen-sample'

const dramaTitle = '旧书店不打烊，以及一封写了三十年还没有寄出的信'
const seat = { seatLabel: '亲友团票席', seatCode: 'B-08', guestName: LONG_NAME, seated: true }

export default {
  ConferenceTheaterScreen: sampleOf(() => import('@/features/launch/room/screens/ConferenceTheaterScreen.vue'), {
    route: 'pages/launch/conference-theater',
    states: {
      waiting: { presentation: 'production', dramaTitle, countdownText: '距开场 12 分钟', ...seat },
      open: { presentation: 'production', dramaTitle: '末班轮渡', serverState: 'live', audienceEntered: 46, ...seat },
      'without seat': { presentation: 'production' },
    },
  }),
}
