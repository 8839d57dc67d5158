/*
 * Puts the permission questions to the user and turns the outcome into plain answers. When a photo
 * is to be saved, an authorized status passes straight through, a missing status leads to the
 * notice, and a refusal leads to modals that point to the settings. The optional check tells
 * whether the caller's request still matters, and it is asked again after the waits on the way to
 * the settings.
 */
import { showModal, type ModalOptions } from '@/platform/messages'
import { topPage } from '@/platform/page-host'
import { presentPermissionNotice } from '@/platform/permission-notice'
import {
  isIosApp,
  isPermissionForeground,
  openPermissionSettings,
  permissionBlock,
  readIosPermissionStatus,
} from '@/platform/permissions'
import {
  PERMISSION_NOTICE_TEXTS,
  PERMISSION_PROMPTS,
  type PermissionNoticeKind,
  type PermissionPromptKind,
} from './permission-texts'

type CurrencyCheck = () => boolean
const always: CurrencyCheck = () => true

const isConfirmed = async (question: ModalOptions): Promise<boolean> => (await showModal(question)) === 'confirmed'

/** Explains why the app is about to ask the system. True when the user wants to go on. */
export function confirmPermissionNotice(kind: PermissionNoticeKind): Promise<boolean> {
  // iOS asks the question itself right after; declining belongs there.
  const choice = isIosApp() ? { showCancel: false } : { cancelText: '暂不使用' }
  // A notice that is turned down by `fail`, for instance because the page already shows one,
  // resolves to false instead of rejecting.
  const answer = new Promise<boolean>((resolve) => {
    presentPermissionNotice({
      ...PERMISSION_NOTICE_TEXTS[kind],
      ...choice,
      confirmText: '继续',
      success: resolve,
      fail: () => resolve(false),
    })
  })
  // An error thrown while presenting rejects the promise; it becomes a no here, so callers need no
  // handler.
  return answer.catch(() => false)
}

/** The system has refused already: explains how to allow it, and leads to the settings. */
export async function promptPermissionSettings(
  status: 'denied' | 'restricted',
  kind: PermissionPromptKind,
  isCurrent: CurrencyCheck = always,
): Promise<void> {
  // The user can leave during any of the awaits below, so the page on top now is compared again
  // before the next step.
  const page = topPage()
  const isAlive = (): boolean => topPage() === page && isPermissionForeground() && isCurrent()
  if (!isAlive()) return
  const { permission, action, setting, alternative } = PERMISSION_PROMPTS[kind]
  if (status === 'restricted') {
    const content = '此权限受设备限制。如需使用，请检查屏幕使用时间或联系设备管理员。'
    await showModal({ title: `${permission}权限受限`, content, showCancel: false, confirmText: '知道了' })
    return
  }
  const wantsSettings = await isConfirmed({
    title: `${permission}权限未开启`,
    content: `如需${action}，请在Tavlo的设置中${setting}，再返回重试。${alternative}`,
    cancelText: '返回',
    confirmText: '去设置',
  })
  // The order matters: a no or an outdated request ends here before the settings are opened. The
  // manual instructions follow only when opening them gave a falsy result and the page is still
  // alive.
  if (!wantsSettings || !isAlive() || (await openPermissionSettings()) || !isAlive()) return
  const content = '打开 iPhone 的“设置”，找到“Tavlo”，调整权限后返回重试。'
  await showModal({ title: '请手动打开设置', content, showCancel: false, confirmText: '知道了' })
}

export async function promptPhotoSavePermissionIfBlocked(isCurrent: CurrencyCheck = always): Promise<boolean> {
  const block = permissionBlock('photo-add')
  if (block) await promptPermissionSettings(block, 'image-save', isCurrent)
  // True means blocked, even when the prompt itself was skipped as outdated.
  return Boolean(block)
}

/** "permission-handled": the user has been told; the caller stops without another word. */
export async function ensurePhotoSavePermission(
  kind: PermissionNoticeKind,
  isCurrent: CurrencyCheck = always,
): Promise<boolean | 'permission-handled'> {
  if (!isCurrent()) return false
  const status = readIosPermissionStatus('photo-add')
  if (status === 'authorized') return true
  if (!status) return confirmPermissionNotice(kind)
  // The kind picks the words of the notice only; a refusal uses the 'image-save' prompt for each
  // of them.
  await promptPermissionSettings(status, 'image-save', isCurrent)
  return 'permission-handled'
}
