/*
 * Joins the preview of the public profile with the list of premieres below it. The loader
 * publishes each state through publish, which resets the premieres when the shown person changes.
 * Premieres load only once a profile is there and the loader is current; a wish that comes earlier
 * is remembered and met by publish.
 */
import { onScopeDispose, shallowRef } from 'vue'
import { getAccountState } from '@/features/account/account-state'
import { fetchPublicProfile } from '@/features/consume/content/public-profile'
import { createPublicPremiereList } from '@/features/social/profile/public-premieres'
import { whileSame } from '@/lib/while-same'
import { onShow } from '@/platform/page-host'
import { createDraftPreviewLoader, EMPTY_DRAFT_PREVIEW, type DraftPreviewState } from './draft-preview-loader'

/** What strangers see on the user's own page, and the premieres listed there. Call it in the page's setup. */
export function useDraftPreview(readUserId: () => string) {
  const state = shallowRef(EMPTY_DRAFT_PREVIEW)
  const premieres = createPublicPremiereList()
  const account = getAccountState()
  let premieresOf = ''
  let arePremieresWanted = false
  let hasFirstPremieres = false
  /** Moves when premieres that are being read count no more. */
  let premiereReads = 0

  const loader = createDraftPreviewLoader({
    readScope: () => ({
      userId: readUserId(),
      accountId: account.getAccountId() ?? '',
      generation: account.getSessionGeneration(),
    }),
    fetchProfile: (userId) => fetchPublicProfile(userId, 'anonymous-preview'),
    publish,
  })

  function publish(next: DraftPreviewState): void {
    state.value = next
    if (next.status === 'invalid') arePremieresWanted = false
    const userId = next.profile?.userId ?? ''
    // A fresh copy of the same person's profile leaves the premieres as they are.
    if (userId === premieresOf) return
    premieresOf = userId
    // Moved before the reset, so a read still under way can't mark the new list as having its
    // first page.
    premiereReads += 1
    hasFirstPremieres = false
    premieres.reset(userId)
    if (userId && arePremieresWanted) void loadPremieres(false)
  }

  async function loadPremieres(isMore: boolean): Promise<void> {
    arePremieresWanted = true
    if (!premieresOf || !loader.isCurrent() || premieres.state.value.loading) return
    if (!isMore && hasFirstPremieres) return
    const isWanted = whileSame(() => premiereReads)
    await premieres.load(isMore)
    // After an error this stays false, and the first page can be asked for again.
    if (isWanted()) hasFirstPremieres = premieres.state.value.error === ''
  }

  function setOpen(isOpen: boolean): void {
    arePremieresWanted = false
    if (isOpen) return void loader.open()
    // Closing outdates the running read as well as cancelling it, so its end changes nothing here.
    premiereReads += 1
    premieres.cancelPending()
    loader.close()
  }

  onShow(() => {
    // Reconcile goes first: after a change of account the preview turns invalid, isCurrent is
    // false, and nothing is fetched for it.
    loader.reconcile()
    if (loader.isCurrent()) void loader.open()
  })
  onScopeDispose(account.subscribe(loader.reconcile))
  onScopeDispose(() => {
    loader.close()
    premieres.reset()
  })

  return { state, premieres: premieres.state, setOpen, retry: loader.retry, loadPremieres }
}
