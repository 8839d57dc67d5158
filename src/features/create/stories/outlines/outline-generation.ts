/**
 * Works out the next state of one outline generation from the present state and an event, with no
 * side effects. The event is first turned into just the fields it changes, these are laid over the
 * old state, and the two derived fields are then computed anew from the outcome. Because the
 * success flag is derived on every pass, a phase of 'generated' isn't enough to show success.
 */
export interface OutlineProvider {
  id: string
  live: boolean
}

interface OutlineGeneration {
  workflowId: string
  ownerAccountId: string
  capability: 'ready' | 'blockedByEnvironment'
  phase: 'idle' | 'generating' | 'generated' | 'failed' | 'cancelled' | 'unknown'
  narrativeText: string
  keyboardInsetPx: number
  safeAreaBottomPx: number
  provider: OutlineProvider | null
  resultOutlineIds: readonly string[]
  /** Under it an unknown outcome can be looked up. */
  correlationId: string | null
  message: string | null
}

export interface OutlineGenerationState extends OutlineGeneration {
  /**
   * The sum of both insets, where a negative one counts as 0: 20 and -4 give 20, not 16.
   */
  composerBottomPx: number
  showGeneratedSuccess: boolean
}

export type OutlineGenerationEvent =
  | { type: 'blockedByEnvironment' }
  | { type: 'cancelled' }
  | { type: 'failed'; message: string }
  | { type: 'unknown'; correlationId: string }
  | { type: 'success'; providerId: string; outlineIds: readonly string[] }

/** Nothing counts as generated without a provider that works and outlines that it has made. */
export function outlineGenerationView(state: OutlineGeneration): OutlineGenerationState {
  const { phase, capability, provider, resultOutlineIds, keyboardInsetPx, safeAreaBottomPx } = state
  return {
    ...state,
    composerBottomPx: Math.max(0, keyboardInsetPx) + Math.max(0, safeAreaBottomPx),
    showGeneratedSuccess:
      phase === 'generated' && capability === 'ready' && provider?.live === true && resultOutlineIds.length > 0,
  }
}

export const reduceOutlineGeneration = (
  state: OutlineGeneration,
  event: OutlineGenerationEvent,
): OutlineGenerationState => outlineGenerationView({ ...state, ...changesOf(state, event) })

function changesOf(state: OutlineGeneration, event: OutlineGenerationEvent): Partial<OutlineGeneration> {
  // Shared by the ways to fail. It drops the outlines of an earlier result but leaves
  // `correlationId` as it was.
  const failed = { phase: 'failed', resultOutlineIds: [] } as const
  switch (event.type) {
    case 'blockedByEnvironment': {
      const message = '当前环境缺少正式生成服务（blocked_by_env）'
      return { ...failed, capability: 'blockedByEnvironment', message }
    }
    case 'cancelled':
      // Outside 'generating' there is nothing to cancel, so a late cancel leaves a finished result
      // alone.
      return state.phase === 'generating' ? { phase: 'cancelled', message: '已取消生成' } : {}
    case 'failed':
      return { ...failed, message: event.message }
    case 'unknown': {
      const { correlationId } = event
      return { phase: 'unknown', resultOutlineIds: [], correlationId, message: '结果未知，可回查' }
    }
    case 'success': {
      const { providerId, outlineIds } = event
      // A provider already known under this id keeps its own `live`, so { id: 'off', live: false }
      // still ends in 'failed'. An id that differs from the known one counts as live.
      const provider = state.provider?.id === providerId ? state.provider : { id: providerId, live: true }
      if (!provider.live || outlineIds.length === 0) {
        return { ...failed, provider, message: '缺少真实 provider/result，不得展示生成成功' }
      }
      return { phase: 'generated', provider, resultOutlineIds: outlineIds, correlationId: null, message: null }
    }
  }
}
