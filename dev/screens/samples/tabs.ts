import { sampleOf } from '../screen-sample'

export default {
  TabGuestScreen: sampleOf(() => import('@/features/account/TabGuestScreen.vue'), {
    route: 'pages/social/messages',
    // It brings its own.
    shell: { insetTop: 'immersive' },
    states: { guest: { tab: 'message', subtitle: '登录后查看消息与会话' } },
  }),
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
