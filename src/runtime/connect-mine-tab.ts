import { tabBarConnections } from '@/components/shell/tab-bar-connections'
import { accountConnections } from '@/features/account/account-connections'

/** Its works are read while the page itself is still on its way. */
export function connectMineTab(): void {
  accountConnections.prefetchMineResources = () => void prefetch()
  tabBarConnections.beforeSwitch = (target) => {
    if (target === 'me') void prefetch()
  }
}

async function prefetch(): Promise<void> {
  try {
    const { prefetchMineResources } = await import('@/features/create/works/mine/mine-resources')
    prefetchMineResources()
  } catch {
    // Without a connection the page tells of it.
  }
}
