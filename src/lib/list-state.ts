import { pause } from './pause'

export const REFRESH_FAILED_TOAST = '刷新失败，请检查网络'

export type ListLoadState = 'ready' | 'loading' | 'error' | 'empty'

/** Entries that are shown already win over a reload or its failure. */
export function listLoadState(list: { itemCount: number; loading: boolean; error: unknown }): ListLoadState {
  if (list.itemCount > 0) return 'ready'
  if (list.loading) return 'loading'
  return list.error ? 'error' : 'empty'
}

/** Only a refresh that the user asked for says that it failed. */
export function isManualRefreshFailure({ origin, ok }: { origin: string; ok: boolean }): boolean {
  return !ok && origin === 'manual'
}

interface MinimumDurationOptions {
  minMs?: number
  now?: () => number
  sleep?: (ms: number) => Promise<void>
}

/** Gives the outcome, good or bad, no earlier than `minMs` after the start, so that an indicator doesn't flash. */
export async function withMinimumDuration<T>(
  work: () => Promise<T>,
  { minMs = 400, now = Date.now, sleep = pause }: MinimumDurationOptions = {},
): Promise<T> {
  const endsAt = now() + minMs
  try {
    return await work()
  } finally {
    // A phone's date may have been set back meanwhile.
    const leftMs = Math.min(minMs, endsAt - now())
    if (leftMs > 0) await sleep(leftMs)
  }
}
