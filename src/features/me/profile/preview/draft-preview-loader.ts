import { isTransientFailure, type ContentResult } from '@/features/consume/content/content-failure'
import type { PublicProfilePage } from '@/features/consume/content/profile-page'

/** What strangers see of somebody whose profile is being changed. */
export interface DraftPreviewState {
  /** "invalid": somebody else is signed in now, or nobody. */
  status: 'loading' | 'ready' | 'failed' | 'invalid'
  profile: PublicProfilePage | null
  /** Empty when there is none. */
  error: string
}

export const EMPTY_DRAFT_PREVIEW: DraftPreviewState = { status: 'loading', profile: null, error: '' }

interface PreviewScope {
  userId: string
  accountId: string
  generation: number
}

interface PreviewParts {
  readScope(): PreviewScope
  fetchProfile(userId: string): Promise<ContentResult<PublicProfilePage>>
  publish(state: DraftPreviewState): void
}

const HIDDEN: readonly (number | null)[] = [401, 403, 404]

export function createDraftPreviewLoader({ readScope, fetchProfile, publish }: PreviewParts) {
  let state = EMPTY_DRAFT_PREVIEW
  let isActive = false
  let isFetching = false
  let loads = 0
  let loadedScope = ''

  const readKey = (): string => JSON.stringify(Object.values(readScope()))

  function show(next: DraftPreviewState): void {
    state = next
    publish(next)
  }

  function invalidate(): void {
    loads += 1
    isFetching = false
    show({ status: 'invalid', profile: null, error: '登录状态已变化，请返回后重新进入' })
  }

  function take(result: ContentResult<PublicProfilePage>, userId: string): void {
    if (result.ok && result.data.userId === userId) return show({ status: 'ready', profile: result.data, error: '' })
    // It may work the next time, so what is shown stays.
    if (!result.ok && state.profile && isTransientFailure(result)) return
    const isHidden = !result.ok && HIDDEN.includes(result.status)
    const error = isHidden ? '该主页当前对公开访客不可见' : '公开作品暂时无法加载，请重试'
    show({ status: 'failed', profile: null, error })
  }

  async function load(): Promise<void> {
    if (!isActive) return
    const { userId, accountId } = readScope()
    if (!userId || userId !== accountId) return invalidate()
    const scope = readKey()
    if (scope !== loadedScope || !state.profile) show(EMPTY_DRAFT_PREVIEW)
    loadedScope = scope
    const own = (loads += 1)
    isFetching = true
    const result = await fetchProfile(userId)
    if (own !== loads) return
    isFetching = false
    if (scope === readKey()) take(result, userId)
    else invalidate()
  }

  /** Answers that are on their way count no more. */
  function close(): void {
    isActive = isFetching = false
    loads += 1
    if (!state.profile) show(EMPTY_DRAFT_PREVIEW)
  }

  return {
    /** Asks for nothing that it has. */
    async open(): Promise<void> {
      isActive = true
      const isKnown = state.profile !== null || isFetching
      if (loadedScope !== readKey() || !isKnown) await load()
    },
    retry: load,
    close,
    /** Call it when somebody may have signed in or out. */
    reconcile(): void {
      if (loadedScope && loadedScope !== readKey()) invalidate()
    },
    /** Whether the preview is open and still shows the signed-in person. */
    isCurrent: (): boolean => isActive && state.status !== 'invalid' && loadedScope === readKey(),
  }
}
