import { computed, onScopeDispose, readonly, ref, type ComputedRef } from 'vue'
import { captureSessionCurrency, subscribeSessionChanges } from '@/features/account/session-currency'
import { useImagePicker } from '@/features/images/use-image-picker'
import type { DramaWorkDetail } from '../../../works/work-lists'
import type { ReleasePreset } from '../../release-presets'
import { findCoverUpload } from '../../covers/uploads-under-way'
import { dramaSettled } from '../pending-drama-operation'
import { createDramaEditorCore } from './drama-editor-core'
import { usePointsConfirmation } from '../../covers/use-points-confirmation'
import { createDramaEditorCover } from './drama-editor-cover'
import { createEditorReading } from './editor-reading'
import { createEditorSaving } from './editor-saving'
import { createEditorSynopsis, type SynopsisSuggestion } from './editor-synopsis'
import { useKeptDramaChanges } from './kept-drama-changes'

/** What the screen shows, in all of its steps. */
export interface DramaEditorView {
  drama: DramaWorkDetail | null
  loading: boolean
  title: string
  description: string
  releasePreset: ReleasePreset
  /** Something is saved, or the drama is under review. */
  busy: boolean
  conflict: boolean
  resultUnconfirmed: boolean
  /** Why there is no drama. */
  message: string | null
  reviewLocked: boolean
  coverBusy: boolean
  /** A cover is still being drawn. The texts can be changed meanwhile, but neither saved nor handed in. */
  coverAwaited: boolean
  /** A cover by AI that waits for its owner's yes. */
  coverCandidateUrl: string | null
  aiSynopsisBusy: boolean
  aiSynopsisItems: readonly SynopsisSuggestion[]
  saveDisabled: boolean
}

export type DramaEditor = ReturnType<typeof useDramaEditor>

/** The editor of one drama. It lives as long as the page of its first step, and all steps work on it. */
export function useDramaEditor(assetId: string) {
  const core = createDramaEditorCore(assetId)
  const { state } = core
  useKeptDramaChanges(core)
  const picker = useImagePicker()
  const reading = createEditorReading(core)
  const points = usePointsConfirmation()
  const cover = createDramaEditorCover(core, reading, { picker, askForPoints: points.ask })
  const saving = createEditorSaving(core, { reading, settleCover: cover.settle })
  const synopsis = createEditorSynopsis(core)

  const isSameSession = captureSessionCurrency()
  /** Until somebody else signs in. */
  const isOpen = ref(true)
  const stopListening = subscribeSessionChanges(() => {
    if (isSameSession() || !isOpen.value) return
    isOpen.value = false
    synopsis.forget()
    picker.cancel()
    core.end('登录状态已变化，请从我的视频重新进入')
  })
  onScopeDispose(async () => {
    await dramaSettled(assetId)
    stopListening()
    core.end()
  })

  const view: ComputedRef<DramaEditorView> = computed(() => {
    const { drama, title, description, releasePreset, message, isCoverBusy: coverBusy } = state
    const reviewLocked = core.isInReview()
    return {
      drama,
      title,
      description,
      releasePreset,
      message,
      reviewLocked,
      coverBusy,
      coverAwaited: state.isCoverAwaited,
      loading: state.isLoading,
      busy: state.isSaving || reviewLocked,
      conflict: state.hasConflict,
      resultUnconfirmed: state.isUnconfirmed,
      coverCandidateUrl: drama?.coverCandidateUrl ?? null,
      aiSynopsisBusy: synopsis.isBusy.value,
      aiSynopsisItems: synopsis.items.value,
      saveDisabled: !core.canChange(),
    }
  })

  return {
    assetId,
    view,
    picker,
    points,
    cover,
    saving,
    synopsis,
    async open(): Promise<void> {
      const isCurrent = core.capture()
      await dramaSettled(assetId)
      if (!isCurrent()) return
      const upload = findCoverUpload(assetId)
      await reading.open()
      if (state.drama && upload) await cover.awaitUpload(upload)
      if (state.drama) await cover.findEarlierCover()
    },
    notify: core.notify,
    type(changes: Partial<Pick<DramaEditorView, 'title' | 'description' | 'releasePreset'>>): void {
      Object.assign(state, changes)
    },
    /** There is nothing to open. */
    fail: (message: string): void => core.end(message),
    isOpen: readonly(isOpen),
  }
}
