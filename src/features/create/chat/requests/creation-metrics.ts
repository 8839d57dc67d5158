/*
 * Gathers events and posts them in batches, without letting a failure reach the caller. `report`
 * fills `waiting`, and `flush` takes the whole list when five have come together or somebody asks.
 * Reading times become events too: beginning a read or stopping it closes the one before.
 */
import { getConsumerApiClient } from '@/api/consumer-auth'
import { pause } from '@/lib/pause'
import { monotonicNowMs } from '@/platform/clock'

export interface CreationEvent {
  kind: string
  storyId: string
  stage?: string
  chatId?: string
  detail?: Record<string, unknown>
}

const BATCH_SIZE = 5
const RETRY_DELAY_MS = 2000

async function sendEvents(events: readonly CreationEvent[]): Promise<void> {
  const body = JSON.stringify({ events })
  await getConsumerApiClient().request('/api/v1/creation/metrics', { method: 'POST', body })
}

/** Tells the server how people create. What can't be sent is forgotten, and nobody ever waits for it. */
export function createCreationMetrics(send: (events: readonly CreationEvent[]) => Promise<void> = sendEvents) {
  let waiting: CreationEvent[] = []
  let isSending = false
  let reading: { storyId: string; stage: string; since: number } | undefined

  async function flush(): Promise<void> {
    if (isSending || waiting.length === 0) return
    const events = waiting
    // The list is replaced before sending, so events reported meanwhile go into the next batch.
    // While `isSending` holds, a further flush leaves them waiting.
    waiting = []
    isSending = true
    await send(events)
      .catch(() => pause(RETRY_DELAY_MS).then(() => send(events)))
      .catch(() => undefined)
    isSending = false
  }

  function report(event: CreationEvent, { immediate = false }: { immediate?: boolean } = {}): void {
    waiting.push(event)
    if (immediate || waiting.length >= BATCH_SIZE) void flush()
  }

  function stopAssetRead(): void {
    if (!reading) return
    const { storyId, stage, since } = reading
    reading = undefined
    // Rounding decides what counts: 400 ms gives 0 and is left out, 1500 ms gives 2.
    const seconds = Math.round((monotonicNowMs() - since) / 1000)
    if (seconds >= 1) report({ kind: 'asset_read', storyId, stage, detail: { seconds } })
  }

  return {
    report,
    flush: (): void => void flush(),
    stopAssetRead,
    /** Somebody begins to read an asset, and ends with the one before. */
    enterAssetRead(storyId: string, stage: string): void {
      // With an id missing, the read in progress simply goes on.
      if (!storyId || !stage) return
      stopAssetRead()
      reading = { storyId, stage, since: monotonicNowMs() }
    },
  }
}

export const creationMetrics = createCreationMetrics()
