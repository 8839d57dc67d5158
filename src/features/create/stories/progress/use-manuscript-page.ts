/*
 * Shows one published release on a page and opens it for reading. `begin` stores the release id
 * from the query, and has to run before the first show, which starts `load`. The card comes from
 * the home feed's snapshot if it is there, otherwise from the server, and ends up in `view`, which
 * `message` and `read` draw on.
 */
import { computed, shallowRef } from 'vue'
import { usePageVisit } from '@/features/account/page-visit'
import type { PublicContentCard } from '@/features/consume/content/public-content-card'
import { fetchReleaseCard } from '@/features/consume/content/release-card'
import { getHomeFeedStore } from '@/features/consume/home/feed/home-feed-store'
import { goBackOrSwitchTab, onShow, openPage } from '@/platform/page-host'

/**
 * `card` is set in the phase 'ready' and null in the others.
 */
interface ManuscriptView {
  phase: 'loading' | 'ready' | 'error' | 'empty'
  card: PublicContentCard | null
  availability: string
}

const ready = (card: PublicContentCard): ManuscriptView => ({
  phase: 'ready',
  card,
  availability: card.availability,
})

/** The page of a story that its teller has published. Call it in the page's setup. */
export function useManuscriptPage(isAdmitted: () => boolean) {
  let releaseId = ''
  const view = shallowRef<ManuscriptView>({ phase: 'loading', card: null, availability: 'available' })
  const visit = usePageVisit()

  async function load(): Promise<void> {
    if (!releaseId) {
      view.value = { phase: 'empty', card: null, availability: 'empty' }
      return
    }
    const isCurrent = visit.begin()
    const { cards } = getHomeFeedStore().getSnapshot()
    const known = cards.find((card) => card.releaseId === releaseId)
    if (known) {
      view.value = ready(known)
      return
    }
    // A card that is already shown stays through a reload, and also when that reload fails.
    if (!view.value.card) view.value = { ...view.value, phase: 'loading' }
    const result = await fetchReleaseCard(releaseId)
    if (!isCurrent()) return
    if (result.ok) view.value = ready(result.data)
    else if (!view.value.card) view.value = { ...view.value, phase: 'error' }
  }

  // A load cut short by leaving is still 'loading' and starts again here. 'error' and 'empty' wait
  // for a call of `load`.
  onShow(() => void (isAdmitted() && view.value.phase === 'loading' && load()))

  return {
    view,
    load,
    message: computed(() => (view.value.phase === 'error' ? '暂时无法读取作品，请重试。' : '')),
    begin: (query: Readonly<Record<string, string>>) => void (releaseId = query.releaseId?.trim() ?? ''),
    back: () => void goBackOrSwitchTab('/pages/create/create-entry'),
    read(): void {
      const { card } = view.value
      if (card) void openPage('/pages/consume/novel-read-content', { id: card.releaseId })
    },
  }
}
