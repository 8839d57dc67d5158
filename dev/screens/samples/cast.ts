import { sampleOf } from '../screen-sample'

const work = {
  workTitle: '给孙女讲四十年',
  coverUrl: '/service/films/stills/rain-cover-1.jpg',
  workReferenceLabel: '当前可读的已发布作品',
}

export default {
  CastAcceptScreen: sampleOf(() => import('@/features/cast/acceptance/CastAcceptScreen.vue'), {
    route: 'pages/cast/cast-accept',
    states: {
      open: work,
      loading: { loading: true },
      failed: { statusMessage: '邀请读取失败，请检查网络', statusKind: 'danger' },
    },
  }),
}
