/*
 * Runs one image choice at a time through a notice, the picking itself and a preview, and gives
 * the caller the paths once they are confirmed. `open` stores the request with the session that
 * made it, `choose` starts the pick, and its callbacks lead to the preview or back to the notice
 * with an error. Both callbacks first check the generation and the session, so late answers are
 * dropped. The composable ties a picker to the component's scope and cancels it when the session
 * is invalidated.
 */
import { onScopeDispose, readonly, shallowRef, type Ref } from 'vue'
import { getConsumerSession } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import type { PictureDocuments } from '@/platform/pictures'
import { pickFrom } from './choose-images'
import type { ImagePurpose } from './image-purposes'
import type { PictureSource } from './picker-modes'
import type { ImagePickFailure, ImagePickRequest } from './validate-picked-images'

export const ALBUM_ACCESS_NOTICE =
  '从相册选择将打开系统图片选择器；如系统请求照片或存储权限，用于展示相册并读取您选择的图片。拒绝或取消仅影响本次选择，不影响其他功能。'

export interface ImagePickerState {
  purpose: ImagePurpose
  phase: 'notice' | 'picking' | 'preview'
  paths: readonly string[]
  /** Those of them that the phone can't show. */
  lost: readonly string[]
  /** Shown in the sheet. */
  error: string
}

export interface UploadImageRequest extends Omit<ImagePickRequest, 'isCurrent' | 'purpose'> {
  purpose: ImagePurpose
}

export type ImagePicker = ReturnType<typeof createImagePicker>

const PREVIEW_FAILED = '图片预览失败，请重新选择后再确认。'
const CANCELLED: ImagePickFailure = { errMsg: 'chooseImage:fail cancel' }

function readOwner(): string {
  const account = getAccountState()
  return `${account.getAccountId() ?? ''}:${account.getSessionGeneration()}`
}

/** Asks for consent, lets the user choose and look again, and hands the pictures over only when they confirm. */
export function createImagePicker(pick: typeof pickFrom = pickFrom) {
  const state = shallowRef<ImagePickerState>()
  let active: { request: UploadImageRequest; owner: string } | undefined
  /** Moves with every pick and every way out of one: what an earlier pick still answers is void. */
  let generation = 0
  let documents: PictureDocuments | undefined
  let isDisposed = false

  function publish(changes: Partial<ImagePickerState>): void {
    // Fields that aren't passed fall back to their defaults, so each call must repeat what should
    // stay, such as `paths` in the preview.
    if (active)
      state.value = { purpose: active.request.purpose, phase: 'notice', paths: [], lost: [], error: '', ...changes }
  }

  function release(): void {
    const held = documents
    documents = undefined
    try {
      held?.cancel()
    } catch {
      // The phone has given the files up already.
    }
  }

  function cancel(): void {
    // Everything is cleared before `fail` runs, so a caller that opens a new request from inside
    // it isn't told that the picker is busy.
    const ended = active
    active = undefined
    generation += 1
    release()
    state.value = undefined
    ended?.request.fail(CANCELLED)
  }

  /** Somebody else may have signed in meanwhile. */
  function isStillOwned(): boolean {
    // Not a mere question: when the account or its session generation has changed, the request is
    // cancelled and its `fail` called.
    if (active && active.owner === readOwner()) return true
    if (active) cancel()
    return false
  }

  function open(request: UploadImageRequest): void {
    if (isDisposed || active) {
      return request.fail({ errMsg: 'chooseImage:fail busy', userMessage: '请先完成或取消当前图片选择' })
    }
    active = { request, owner: readOwner() }
    publish({})
  }

  function choose(source: PictureSource): void {
    if (!active || state.value?.phase === 'picking' || !isStillOwned()) return
    release()
    const { request, owner } = active
    // If this is pick 4 and the user reselects, the generation becomes 5 and whatever pick 4 still
    // reports fails `isSame`.
    const pickGeneration = ++generation
    const isSame = () => active?.request === request && generation === pickGeneration
    publish({ phase: 'picking' })

    const fail = ({ errMsg, userMessage }: ImagePickFailure): void => {
      if (!isSame() || !isStillOwned()) return
      // A cancelled pick returns to the notice without an error; the request stays open for
      // another try.
      publish({ error: /cancel/i.test(errMsg) ? '' : userMessage || '无法读取图片，请重试或取消。' })
    }
    const success = (picked: string[]): void => {
      // The phase check also drops a second success of the same pick, since the first has moved on
      // to the preview.
      if (!isSame() || !isStillOwned() || state.value?.phase !== 'picking') return
      const paths = picked.map((path) => path.trim()).filter(Boolean)
      const isFitting = paths.length > 0 && paths.length <= request.count
      if (isFitting) showPreview(paths)
      else fail({ errMsg: 'chooseImage:fail count', userMessage: `请选择 1 至 ${request.count} 张图片。` })
    }
    try {
      const isCurrent = () => isSame() && owner === readOwner()
      // The spread comes first, so that the guarded callbacks replace the caller's own, which wait
      // for `confirm` or `cancel`.
      const opened = pick(source, { ...request, success, fail, isCurrent })
      if (isSame()) documents = opened
    } catch (error) {
      fail({ errMsg: String(error) })
    }
  }

  function reselect(): void {
    if (!active) return
    generation += 1
    release()
    publish({})
  }

  /** Nobody confirms what they can't see. */
  function showPreview(paths: readonly string[], known: readonly string[] = []): void {
    // With paths a and b and b lost, removing b leaves nothing lost, so the error goes and
    // `confirm` works again.
    const lost = known.filter((path) => paths.includes(path))
    publish({ phase: 'preview', paths, lost, error: lost.length > 0 ? PREVIEW_FAILED : '' })
  }

  function remove(index: number): void {
    if (state.value?.phase !== 'preview') return
    const { paths, lost } = state.value
    const path = paths[index]
    try {
      if (path) documents?.discard(path)
    } catch {
      // It is gone from the preview in any case.
    }
    const rest = paths.filter((_path, place) => place !== index)
    if (rest.length > 0) return showPreview(rest, lost)
    release()
    publish({})
  }

  function previewFailed(path: string): void {
    const shown = state.value
    if (shown?.phase === 'preview') showPreview(shown.paths, [...shown.lost, path])
  }

  function confirm(): void {
    const shown = state.value
    // A preview error blocks confirming until the lost pictures are removed or chosen anew.
    if (!active || shown?.phase !== 'preview' || shown.paths.length === 0 || shown.error || !isStillOwned()) return
    const { request } = active
    active = undefined
    // The picked files now belong to the form that asked for them.
    documents = undefined
    generation += 1
    state.value = undefined
    request.success([...shown.paths])
  }

  return {
    state: readonly(state) as Readonly<Ref<ImagePickerState | undefined>>,
    open,
    choose,
    reselect,
    remove,
    previewFailed,
    confirm,
    cancel,
    dispose(): void {
      // Set before cancelling, so that a `fail` handler can't open another request on a disposed
      // picker.
      isDisposed = true
      cancel()
    },
  }
}

/** A picker that lives as long as the calling component. Its sheet is `UploadImageConsent`. */
export function useImagePicker() {
  const picker = createImagePicker()
  const stopListening = getConsumerSession().subscribe(({ type }) => {
    if (type === 'session_invalidated') picker.cancel()
  })
  onScopeDispose(() => {
    stopListening()
    picker.dispose()
  })
  return {
    ...picker,
    chooseUploadImages: picker.open,
    chooseUploadImage: ({ success, ...request }: Omit<UploadImageRequest, 'count' | 'success'> & SinglePath): void =>
      picker.open({ ...request, count: 1, success: ([path = '']) => success(path) }),
  }
}

interface SinglePath {
  success(path: string): void
}
