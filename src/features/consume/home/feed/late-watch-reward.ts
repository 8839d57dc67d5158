import { getCurrentScope } from 'vue'
import type { WatchRewardClock } from '@/features/wallet/watch-reward/watch-reward-clock'
import { whenLatePartsCome } from '../load-late-parts'

/** Counts what is watched from the first picture on; before it there is nothing to count. Called in the page's setup. */
export function createLateWatchReward(): Pick<WatchRewardClock, 'observe' | 'pause'> {
  const page = getCurrentScope()
  let clock: WatchRewardClock | undefined
  whenLatePartsCome(({ createWatchRewardClock }) => {
    if (page?.active) clock = page.run(createWatchRewardClock)
  })
  return {
    observe: (sample) => clock?.observe(sample),
    pause: () => clock?.pause(),
  }
}
