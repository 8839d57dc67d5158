import { onScopeDispose, shallowRef, type ShallowRef } from 'vue'
import { onBackRequest, onHide, onShow, onUnload, usePage, type BackOrigin } from '@/platform/page-host'
import { consumePermissionBackPress, registerPagePresenter, type PermissionNotice } from '@/platform/permission-notice'
import { isPermissionForeground } from '@/platform/permissions'

export interface PagePermissionNotice {
  permissionNotice: Readonly<ShallowRef<PermissionNotice | undefined>>
  answerPermissionNotice(isConfirmed: boolean): void
}

/** Lets a page show notices in a dialog of its own. The way back answers an open one with no. */
export function usePermissionNotice(onBack?: (origin: BackOrigin) => boolean): PagePermissionNotice {
  const page = usePage()
  const permissionNotice = shallowRef<PermissionNotice>()
  let unregister: (() => void) | undefined

  function take(): PermissionNotice | undefined {
    const notice = permissionNotice.value
    permissionNotice.value = undefined
    return notice
  }

  function leave(): void {
    unregister?.()
    take()?.fail()
  }

  onShow(() => {
    unregister = registerPagePresenter({
      page,
      present(notice) {
        if (permissionNotice.value) notice.fail()
        else permissionNotice.value = notice
      },
      isPresenting: () => permissionNotice.value !== undefined,
      goBack() {
        const notice = take()
        notice?.success(false)
        return Boolean(notice)
      },
    })
  })
  // In the background the system may be asking its own question, so the notice waits.
  onHide(() => (isPermissionForeground() ? leave() : unregister?.()))
  onUnload(leave)
  onScopeDispose(leave)
  onBackRequest((origin) => (origin === 'user' && consumePermissionBackPress()) || (onBack?.(origin) ?? false))

  return { permissionNotice, answerPermissionNotice: (isConfirmed) => take()?.success(isConfirmed) }
}
