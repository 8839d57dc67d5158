import { shallowReactive, type MaybeRef } from 'vue'
import { ROOT_TABS, type RootTab, type RootTabId } from '@/lib/routes/root-tabs'

/** What the tab bar needs of features it does not know. `runtime/` fills the record when the app is created. */
export interface TabBarConnections {
  visibleTabs: MaybeRef<readonly RootTab[]>
  /** Unread messages, shown on the messages tab. */
  badgeCount: MaybeRef<number>
  /** Runs when a tab bar is mounted and whenever its page is shown. */
  onAppear?: () => void
  /** Runs right before the app switches to another tab. */
  beforeSwitch?: (target: RootTabId) => void
}

export const tabBarConnections: TabBarConnections = shallowReactive({ visibleTabs: ROOT_TABS, badgeCount: 0 })
