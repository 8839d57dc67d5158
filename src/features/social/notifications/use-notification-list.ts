import { computed, shallowRef } from 'vue'
import { onHide, onShow } from '@/platform/page-host'
import type { NotificationScope } from '../inbox/inbox-texts'
import { resolveNotificationRowTarget } from './notification-intents'
import { useNotificationFeed } from './use-notification-feed'

/** The notifications of one scope as a list. Call it in the page's setup. */
export function useNotificationList(readScope: () => NotificationScope) {
  const detailRoute = (): string =>
    `pages/social/message-${readScope() === 'interaction' ? 'following' : 'system'}-detail`
  let isShown = true
  /** Nobody has asked for the last refresh, so nobody hears that it has failed, as long as there are rows. */
  const isQuiet = shallowRef(false)

  const feed = useNotificationFeed({
    findTarget: (item, context) => resolveNotificationRowTarget(item, context, detailRoute()),
    sessionChanged: () => {
      if (isShown) refresh('auto')
    },
  })
  const { snapshot, trouble } = feed

  function refresh(origin: 'auto' | 'manual'): void {
    const { refreshing, loaded } = snapshot.value
    if (origin === 'manual') isQuiet.value = false
    else if (!refreshing) isQuiet.value = loaded
    trouble.value = ''
    void feed.refresh()
  }

  onShow(() => {
    isShown = true
    refresh('auto')
  })
  onHide(() => void (isShown = false))
  refresh('auto')

  return {
    items: computed(() => snapshot.value.items),
    loading: computed(() => !snapshot.value.loaded && !snapshot.value.status),
    refreshing: computed(() => snapshot.value.refreshing),
    error: computed(() => (isQuiet.value && snapshot.value.loaded ? '' : snapshot.value.status)),
    trouble,
    isSignedOut: computed(() => snapshot.value.accountKey === ''),
    refresh: () => refresh('manual'),
    open: feed.open,
  }
}
