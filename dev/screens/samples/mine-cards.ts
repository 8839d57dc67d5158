/*
 * Registers the works cards from `MineCards.vue`, one state per `kind`, which is the sole prop
 * passed.
 */
import { sampleOf } from '../screen-sample'

export default {
  MineCards: sampleOf(() => import('../MineCards.vue'), {
    route: 'pages/me/mine-home',
    states: {
      stories: { kind: 'stories' },
      dramas: { kind: 'dramas' },
      premieres: { kind: 'premieres' },
      waiting: { kind: 'waiting' },
      empty: { kind: 'empty' },
    },
  }),
}
