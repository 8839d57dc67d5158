/*
 * Builds one object for the page out of the owned drama, its changes, its sharing and its preview,
 * which work on the same drama and the same visit. Admission takes the drama's id from the query,
 * and each showing of an allowed page then loads that drama afresh. Steps to other pages are
 * decided from the drama as last loaded.
 */
import { ref } from 'vue'
import { usePageVisit } from '@/features/account/page-visit'
import { useAdmission } from '@/features/account/use-admission'
import { dramaPlayerRoute } from '@/features/consume/detail/work-routes'
import { goBackOrSwitchTab, onShow, openPage } from '@/platform/page-host'
import { dramaPublishStatus, type DramaPublishStatus } from '../drama-publish-status'
import { useOwnerPreview } from '../preview/use-owner-preview'
import { useDramaChanges } from './use-drama-changes'
import { useDramaSharing } from './use-drama-sharing'
import { useOwnedDrama } from './use-owned-drama'

/** A drama's page for its owner. Call it in the page's setup. */
export function useDramaPublishDetailPage() {
  const dramaId = ref('')
  const visit = usePageVisit(forget)
  const owned = useOwnedDrama(dramaId, visit)
  const changes = useDramaChanges(owned, visit)
  const sharing = useDramaSharing(owned.drama, visit)
  const preview = useOwnerPreview(owned.drama, visit)

  function forget(): void {
    owned.clear()
    changes.stop()
    sharing.close()
    preview.close()
  }

  const isAllowed = useAdmission((query) => {
    // Without an id, load returns at once, so clear has to end the initial loading state and leave
    // the message.
    dramaId.value = query.dramaId ?? ''
    if (!dramaId.value) owned.clear('缺少视频标识')
  })
  onShow(() => {
    if (isAllowed.value) void owned.load()
  })

  function openFor(may: keyof DramaPublishStatus, path: string): void {
    const drama = owned.drama.value
    // A load, a running publication or a pending operation may change what is allowed, so no page
    // opens until they are over.
    const isBusy = owned.isLoading.value || changes.isPublishing.value || owned.isPending.value
    if (drama && !isBusy && dramaPublishStatus(drama)[may]) void openPage(path, { dramaId: drama.assetId })
  }

  function watchDrama(): void {
    const drama = owned.drama.value
    if (!drama || !dramaPublishStatus(drama).canWatch) return
    // Episodes come first, from index 0; the player route serves only a drama without them.
    if (drama.episodeIds.length > 0) return void preview.open(0)
    const route = dramaPlayerRoute(drama)
    if (route) void openPage(route)
  }

  return {
    isAllowed,
    owned,
    changes,
    sharing,
    preview,
    watchDrama,
    edit: () => openFor('canEdit', '/pages/me/drama-publish-editor'),
    launch: () => openFor('canPremiere', '/pages/launch/conference-apply'),
    back: () => void goBackOrSwitchTab('/pages/me/mine-home'),
  }
}
