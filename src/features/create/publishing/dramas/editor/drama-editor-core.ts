import { shallowReactive } from 'vue'
import { showScopedToast } from '@/components/toast/scoped-toast'
import { getAccountState } from '@/features/account/account-state'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { topPage } from '@/platform/page-host'
import { isPublicationInFlight } from '../../../works/work-item'
import type { DramaWorkDetail } from '../../../works/work-lists'
import type { CoverPendingScope } from '../../covers/cover-pending'
import type { ReleasePreset } from '../../release-presets'
import { dramaPublishStatus } from '../drama-publish-status'
import type { PendingScope } from '../pending-drama-operation'

export const EDITOR_ROUTE = '/pages/me/drama-publish-editor'

export interface EditorState {
  /** As the server has it. */
  drama: DramaWorkDetail | null
  /** What is typed and chosen. */
  title: string
  description: string
  releasePreset: ReleasePreset
  isLoading: boolean
  isSaving: boolean
  isCoverBusy: boolean
  /** A cover is still being drawn that was asked for on an earlier visit. */
  isCoverAwaited: boolean
  /** The drama has changed elsewhere, so what is typed can't be saved any more. */
  hasConflict: boolean
  /** Nobody knows what became of the last change. */
  isUnconfirmed: boolean
  /** Why there is no drama. */
  message: string | null
}

const EMPTY: EditorState = {
  drama: null,
  title: '',
  description: '',
  releasePreset: 'public',
  message: null,
  isLoading: false,
  isSaving: false,
  isCoverBusy: false,
  isCoverAwaited: false,
  hasConflict: false,
  isUnconfirmed: false,
}

export type DramaEditorCore = ReturnType<typeof createDramaEditorCore>

/** What the parts of a drama's editor share. It serves all steps, each of which is a page of its own. */
export function createDramaEditorCore(assetId: string) {
  const state = shallowReactive<EditorState>({ ...EMPTY, isLoading: true })
  let generation = 0

  const isInReview = (): boolean => isPublicationInFlight(state.drama)
  const isLocked = (): boolean => isInReview() || (state.drama !== null && !dramaPublishStatus(state.drama).canEdit)
  /** In any of its steps. Its creator may have gone on to another drama. */
  function isOnTop(): boolean {
    const { route, options } = topPage() ?? {}
    return `/${route}` === EDITOR_ROUTE && options?.dramaId === assetId
  }
  const accountId = (): string | null => getAccountState().getAccountId()

  /** Call it before you wait. The result tells whether the answer still belongs to the same editor and person. */
  function capture(): () => boolean {
    const own = generation
    const isSameSession = captureSessionCurrency()
    return () => own === generation && isSameSession()
  }

  return {
    assetId,
    state,
    /** As its creator knows it; a stand-in for a drama that has no name yet. */
    title: (): string => state.title.trim() || (state.drama?.title ?? ''),
    isInReview,
    isLocked,
    capture,
    canChange: (): boolean =>
      state.drama !== null &&
      !(state.isSaving || state.isCoverBusy || state.hasConflict || state.isUnconfirmed || isLocked()),
    pendingScope(): PendingScope | null {
      const id = accountId()
      return id ? { accountId: id, assetId } : null
    },
    coverScope: (): CoverPendingScope => ({ accountId: accountId() ?? '', realm: 'drama', assetId }),
    notify(text: string): void {
      const isCurrent = capture()
      showScopedToast(text, () => isCurrent() && isOnTop())
    },
    isOnTop,
    /** Answers that are under way no longer count. */
    end(message: string | null = null): void {
      generation += 1
      Object.assign(state, { ...EMPTY, message })
    },
  }
}
