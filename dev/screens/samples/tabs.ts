import { sampleOf } from '../screen-sample'

export default {
  MineEmptyScreen: sampleOf(() => import('@/features/me/home/MineEmptyScreen.vue'), {
    route: 'pages/me/mine-home',
    shell: { tab: 'me', insetTop: 'immersive' },
    states: { empty: {} },
  }),
  MessagesEmptyScreen: sampleOf(() => import('@/features/social/inbox/MessagesEmptyScreen.vue'), {
    route: 'pages/social/messages',
    shell: { tab: 'message', bodyMode: 'overlay' },
    states: { empty: {} },
  }),
}
