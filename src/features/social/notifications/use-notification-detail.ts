import { computed, shallowRef, watch } from 'vue'
import { onHide, onShow } from '@/platform/page-host'
import { markNotificationRead } from '../inbox/inbox-api'
import { isNovelReadyNotification } from '../inbox/inbox-records'
import { notificationText } from '../inbox/inbox-texts'
import { knownReads } from '../inbox/known-reads'
import { NOTIFICATION_KIND_LABELS } from '../inbox/notification-kinds'
import { consumeNotificationIntent } from './notification-intents'
import { useNotificationFeed } from './use-notification-feed'

const NOTHING_YET = { badge: '通知', heading: '通知详情未就绪', facts: [], description: '正在加载通知', leadsOn: false }

/** One notification, which counts as read once it was on the screen. Call it in the page's setup. */
export function useNotificationDetail(notificationId: string) {
  const isShown = shallowRef(true)
  const feed = useNotificationFeed({ findTarget: consumeNotificationIntent, sessionChanged: load })
  const { snapshot } = feed
  const item = computed(() => snapshot.value.items.find((other) => other.notificationId === notificationId))

  function load(): void {
    if (notificationId) void feed.refresh()
  }

  const reason = computed(() => {
    if (!notificationId) return '缺少通知信息，请从消息列表重新进入'
    const { status, loaded, refreshing } = snapshot.value
    if (item.value || refreshing) return ''
    return status || (loaded ? '通知不属于当前会话或已失效' : '')
  })

  const shown = computed(() => {
    if (!item.value) return { ...NOTHING_YET, description: reason.value || NOTHING_YET.description }
    const { title, detail } = notificationText(item.value)
    const badge = NOTIFICATION_KIND_LABELS[item.value.kind]
    const leadsOn = item.value.deepLinkKind !== 'none'
    const facts = [
      { label: '消息类型', value: badge },
      { label: '关联内容', value: leadsOn ? '可查看' : '无' },
    ]
    return { badge, heading: title, description: detail, facts, leadsOn }
  })

  // After it was drawn. A finished story is read in the reader. If the server doesn't hear of it now, it is told again.
  const isToMark = (): boolean => isShown.value && item.value?.readAt === null && !isNovelReadyNotification(item.value)
  watch(
    isToMark,
    (isDue) => {
      if (!isDue) return
      knownReads.seeNotification(notificationId)
      void markNotificationRead(notificationId)
    },
    { immediate: true, flush: 'post' },
  )

  onShow(() => {
    isShown.value = true
    if (!item.value) load()
  })
  onHide(() => void (isShown.value = false))
  load()

  return {
    shown,
    trouble: feed.trouble,
    loading: computed(() => !item.value && !reason.value),
    /** "error": the notifications couldn't be read, so nobody knows whether it is among them. */
    missing: computed(() => {
      if (item.value || !reason.value) return undefined
      return snapshot.value.status === '' ? ('empty' as const) : ('error' as const)
    }),
    retry: load,
    open: () => feed.open(notificationId),
  }
}
