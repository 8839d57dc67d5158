/*
 * Holds the state of a picker in which an author chooses the drama to apply with: whether it is
 * open, and the facts for its cards, keyed by asset id. Both apply and resume end in open, which
 * shows the picker at once and fills in the facts when the works arrive. A request made on another
 * page comes in through pendingLaunchTarget, and resume uses it up whether or not it leads to
 * anything.
 */
import { shallowRef } from 'vue'
import { getAccountState } from '@/features/account/account-state'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { hasConsumerSession, navigateToLogin } from '@/features/account/session-guard'
import { useVisitor } from '@/features/account/use-visitor'
import { CONFERENCE_APPLY_ROUTE, pendingLaunchTarget } from '@/features/account/sign-in/pending-launch-target'
import { loadMyDramas } from '@/features/create/publishing/dramas/my-works'
import { releasePresetLabel } from '@/features/create/publishing/release-presets'
import type { WorkItem } from '@/features/create/works/work-item'
import { switchTab } from '@/platform/page-host'
import { showToast } from '@/platform/messages'
import { openLaunchTarget } from '../launch-targets'
import type { EligibleDrama } from './premiere-hub-records'

/** What a card of the picker shows besides the title. */
export interface PickerFacts {
  coverUrl: string | null
  coverMediaId: string | null
  published: boolean
  statusLabel: string
}

function factsOf({ coverUrl, coverMediaId, publishedReleaseId, visibility, releasePreset }: WorkItem): PickerFacts {
  const published = publishedReleaseId !== null
  const statusLabel = published ? `已发布 · ${releasePresetLabel(visibility, releasePreset)}` : '可申请首映礼'
  return { coverUrl, coverMediaId, published, statusLabel }
}

/** An author who wants a premiere chooses one of their dramas first. */
export function useWorkPicker(eligible: () => readonly EligibleDrama[]) {
  const isOpen = shallowRef(false)
  const metadata = shallowRef<Readonly<Record<string, PickerFacts>>>({})

  // The facts belong to one person's works, so they are dropped together with the open state.
  useVisitor({
    forget() {
      isOpen.value = false
      metadata.value = {}
    },
  })

  async function open(): Promise<void> {
    isOpen.value = true
    // Taken before the wait for the works, so that the check after it can tell whether the answer
    // still belongs to this session.
    const isCurrent = captureSessionCurrency()
    const dramas = await loadMyDramas()
    // After a failed load the picker stays open with the facts it had before.
    if (!dramas.ok || !isCurrent()) return
    // The whole object is replaced, since a shallowRef does not notice changes made inside its
    // value.
    metadata.value = Object.fromEntries(dramas.data.map((drama) => [drama.assetId, factsOf(drama)]))
  }

  return {
    isOpen,
    metadata,
    /** Somebody who has to sign in first finds the picker open afterwards. */
    apply(): void {
      if (hasConsumerSession()) void open()
      else void navigateToLogin(CONFERENCE_APPLY_ROUTE, { gate: true })
    },
    /** To be called at each show of the tab: other pages may have asked for it. */
    resume(): void {
      const { generation } = pendingLaunchTarget
      // Cleared before it is judged, so a request from another session is used up too and cannot
      // open the picker at a later show.
      pendingLaunchTarget.generation = undefined
      // Undefined means that nobody asked. A request kept under generation 3 counts only while the
      // session is still at 3.
      const isOwn = generation !== undefined && generation === getAccountState().getSessionGeneration()
      if (isOwn && hasConsumerSession()) void open()
    },
    async choose(dramaId: string): Promise<void> {
      // The list is read at the moment of the choice. A drama that is no longer on it is ignored,
      // and the picker stays open.
      if (!eligible().some((drama) => drama.dramaId === dramaId)) return
      isOpen.value = false
      await openLaunchTarget({ kind: 'conference-apply', dramaId })
    },
    async showAllWorks(): Promise<void> {
      const { ok } = await switchTab('/pages/me/mine-home')
      if (ok) showToast({ text: '请在我的作品中选择要申请首映礼的短剧' })
    },
    close(): boolean {
      // The caller learns whether there was anything to close: true for an open picker, false on a
      // second call.
      const wasOpen = isOpen.value
      isOpen.value = false
      return wasOpen
    },
  }
}
