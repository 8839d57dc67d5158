/*
 * Keeps the state of a page that shows a QR card: `load` gets an answer from the caller's `read`,
 * draws its code and fills the refs, while `save` draws the same code again for the album. Nothing
 * here calls `load`, so the page has to. Both check after waiting whether their visit is still
 * current, and write nothing if it isn't. They share `statusMessage`, where an empty text means
 * that there is nothing to tell.
 */
import { onScopeDispose, shallowRef } from 'vue'
import { usePageVisit } from '@/features/account/page-visit'
import { useNativeSharePanel } from '@/features/share/panel/use-native-share-panel'
import { buildProfileLink } from '@/features/share/profile-link'
import { showToast } from '@/platform/messages'
import type { QrCardProfile } from './profile-qr-api'
import { renderQrImage } from './qr-image'
import { buildProfileQrPayload } from './qr-payload'
import { saveQrImageToAlbum } from './save-qr-image'
import { createQrScanEntry } from './scan-entry'

/** What a card is made of, or why it has no code. */
export type QrCardAnswer =
  | { ok: true; code: string; profile: QrCardProfile }
  | { ok: false; message: string; profile?: QrCardProfile }

/** A page with somebody's card. It is read anew at each show, and goes when another person signs in. */
export function useQrCard({
  placeholder,
  read,
  sessionChanged,
}: {
  placeholder: QrCardProfile
  read(): Promise<QrCardAnswer>
  sessionChanged?(): void
}) {
  const profile = shallowRef(placeholder)
  const qrImageSrc = shallowRef('')
  const statusMessage = shallowRef('')
  const isLoading = shallowRef(false)
  const isSaving = shallowRef(false)
  const sharing = useNativeSharePanel()
  const scanner = createQrScanEntry()
  // The callback can't run during this call itself: `reset` reads `visit`, which is assigned only
  // afterwards.
  const visit = usePageVisit(() => {
    reset()
    sessionChanged?.()
  })
  // The code of the image on show, set together with it. `reset` leaves it alone, as `save`
  // refuses to go on while `qrImageSrc` is empty.
  let code = ''
  onScopeDispose(scanner.dispose)

  /** What somebody else has seen here is gone. */
  function reset(): void {
    // Begun for its effect on work still waiting, which relies on `isCurrent` turning false so as
    // not to refill the cleared fields.
    visit.begin()
    profile.value = placeholder
    qrImageSrc.value = ''
    statusMessage.value = ''
    isLoading.value = false
    isSaving.value = false
    sharing.close()
  }

  async function load(): Promise<void> {
    const isCurrent = visit.begin()
    isLoading.value = true
    // A save that is overtaken returns before it clears this flag, so the load does it; otherwise
    // saving would stay blocked.
    isSaving.value = false
    qrImageSrc.value = ''
    statusMessage.value = '正在读取二维码…'
    const failure = await draw(isCurrent).catch(() => '二维码暂不可用，请重试')
    // The flags belong to a newer visit by now. Clearing them here would end its loading state too
    // early.
    if (!isCurrent()) return
    isLoading.value = false
    statusMessage.value = failure
  }

  /** Gives what went wrong. */
  async function draw(isCurrent: () => boolean): Promise<string> {
    const answer = await read()
    // This empty text isn't shown as success: `load` makes the same check next and drops it.
    if (!isCurrent()) return ''
    if (!answer.ok) {
      profile.value = answer.profile ?? placeholder
      return answer.message
    }
    // Shows the person while the image is being drawn. `qrReady` turns true only together with the
    // image, so a failed drawing leaves the name on show without a code.
    profile.value = { ...answer.profile, qrReady: false }
    const image = await renderQrImage(buildProfileQrPayload(answer))
    if (!isCurrent()) return ''
    if (!image.ok) return image.message
    code = answer.code
    qrImageSrc.value = image.dataUrl
    profile.value = { ...answer.profile, qrReady: true }
    return ''
  }

  async function save(): Promise<void> {
    if (isSaving.value || isLoading.value) return
    if (!qrImageSrc.value) return void (statusMessage.value = '二维码尚未成功生成，不能保存')
    // Captures the running visit instead of beginning one, so a save doesn't overtake anything,
    // but a later load or reset overtakes it.
    const isCurrent = visit.capture()
    isSaving.value = true
    statusMessage.value = '正在保存二维码…'
    const message = await putIntoAlbum(isCurrent).catch(() => '二维码保存失败，请重试')
    if (!isCurrent()) return
    isSaving.value = false
    statusMessage.value = message
  }

  async function putIntoAlbum(isCurrent: () => boolean): Promise<string> {
    // Drawn anew with the album option; the image on the page isn't reused.
    const image = await renderQrImage(buildProfileQrPayload({ code }), { forAlbum: true })
    return image.ok ? (await saveQrImageToAlbum(image.dataUrl, isCurrent)).message : image.message
  }

  return {
    profile,
    qrImageSrc,
    statusMessage,
    isLoading,
    isSaving,
    sharing,
    load,
    reset,
    save,
    scan: scanner.open,
    share(userId: string): void {
      const { displayName: title, avatarUrl } = profile.value
      const shareUrl = buildProfileLink(userId)
      // Without a link the panel stays closed and a toast says why.
      if (!shareUrl) return void showToast({ text: '主页链接暂不可用' })
      sharing.open({ title, subtitle: '个人名片', kindLabel: '名片', posterSource: avatarUrl ?? undefined, shareUrl })
    },
  }
}
