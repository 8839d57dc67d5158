import { onScopeDispose, shallowRef } from 'vue'
import { createPersonalLibraryClient } from './library-client'
import { useLibraryCatalog } from './use-library-catalog'
import { useLibraryForm } from './use-library-form'
import { useLibraryThumbnails } from './use-library-thumbnails'

/** Somebody's asset library: its lists, their pictures, and the form of one asset. */
export function usePersonalLibrary(ownerId: string, leave: () => void) {
  const client = createPersonalLibraryClient(ownerId)
  const isActive = shallowRef(true)
  const catalog = useLibraryCatalog(client, () => isActive.value)
  const form = useLibraryForm(client, catalog, () => isActive.value)
  const thumbnails = useLibraryThumbnails(client, () => {
    const isShown = isActive.value && !form.isOpen.value && catalog.hasThumbnails.value
    return isShown ? catalog.rows.value : []
  })

  void catalog.load()
  onScopeDispose(() => {
    isActive.value = false
    client.dispose()
  })

  return {
    catalog,
    form,
    thumbnails,
    /** One step: out of the form, then out of the library. While a change is being sent, it does nothing. */
    back(): void {
      if (form.deed.value) return
      if (form.openingId.value !== null) form.stopOpening()
      else if (form.isOpen.value) form.close()
      else leave()
    },
    pause(): void {
      isActive.value = false
      form.pause()
      catalog.stop()
    },
    resume(): void {
      isActive.value = true
      form.resume()
      if (!form.isOpen.value) catalog.resume()
    },
  }
}
