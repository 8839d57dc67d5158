/** What the home page needs only once its first picture stands. It comes as one file. */
export { default as AdjacentOpeningFrame } from '@/components/consume/AdjacentOpeningFrame.vue'
export { default as NextVideoTransport } from '@/components/consume/NextVideoTransport.vue'
export { default as DanmakuComposer } from '../danmaku/DanmakuComposer.vue'
export { default as DanmakuLayer } from '../danmaku/DanmakuLayer.vue'
export { createWatchRewardClock } from '@/features/wallet/watch-reward/watch-reward-clock'
export { createEpisodeHandoffPreparer } from './feed/episode-handoff'
export { createHomeDanmaku } from './feed/home-danmaku'
export { default as HomeLandscapeLayer } from './view/HomeLandscapeLayer.vue'
