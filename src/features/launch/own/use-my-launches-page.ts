import { computed, reactive, shallowRef } from 'vue'
import { usePageVisit } from '@/features/account/page-visit'
import { hasConsumerSession, requireConsumerSession } from '@/features/account/session-guard'
import { showPremiereTime } from '@/lib/date-time'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { onHide, onShow, usePage } from '@/platform/page-host'
import { fetchMyPremieres, type MyPremieresPage } from '../apply/my-premieres'
import { isPassingFailure } from '../apply/application-result'

export type MyLaunchesTab = 'all' | 'booking' | 'scheduled'

/** The premieres of the signed-in person. Each tab keeps its rows, so that it is there at once the next time. */
export function useMyLaunchesPage() {
  const page = usePage()
  const isAllowed = shallowRef(false)
  const tab = shallowRef<MyLaunchesTab>('all')
  const pages = reactive(new Map<MyLaunchesTab, MyPremieresPage>())
  const hasFailed = shallowRef(false)
  /** The counts of the last answer. Each answer tells them for all tabs. */
  const counts = shallowRef<{ all: number; booking: number; scheduled: number } | null>(null)
  const visit = usePageVisit(startAnew)
  let isShown = false

  /** Somebody else is signed in now, or nobody. */
  function startAnew(): void {
    pages.clear()
    counts.value = null
    hasFailed.value = false
    if (isShown && hasConsumerSession()) void load()
  }

  async function load(): Promise<void> {
    if (!isAllowed.value) return
    const isCurrent = visit.begin()
    const asked = tab.value
    hasFailed.value = false
    const result = await fetchMyPremieres(asked)
    if (!isCurrent()) return
    if (result.ok) {
      pages.set(asked, withShownTimes(result.data))
      counts.value = result.data.facets
      return
    }
    // What was shown may not be this person's to see any more.
    if (!isPassingFailure(result)) {
      pages.clear()
      counts.value = null
    }
    hasFailed.value = !pages.has(asked)
  }

  onShow(() => {
    isShown = true
    isAllowed.value = requireConsumerSession(currentRouteForRedirect(page))
    void load()
  })
  onHide(() => void (isShown = false))

  return {
    isAllowed,
    tab,
    counts,
    load,
    /** Null until there was an answer. */
    items: computed(() => pages.get(tab.value)?.items ?? null),
    hasFailed,
    setTab(next: MyLaunchesTab): void {
      if (next === tab.value) return
      tab.value = next
      void load()
    },
  }
}

function withShownTimes({ items, ...page }: MyPremieresPage): MyPremieresPage {
  const shown = items.map((item) => ({
    ...item,
    slotLabel: showPremiereTime(item.slotLabel),
    deadlineAt: showPremiereTime(item.deadlineAt),
  }))
  return { ...page, items: shown }
}
