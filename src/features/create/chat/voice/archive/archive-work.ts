import type { RequestClient } from '@/api/request-client'
import { createListeners } from '@/lib/listeners'

type Timer = ReturnType<typeof setTimeout>

/** What the archive worker and its switch share. */
export interface ArchiveWork {
  isEnabled: boolean
  /** Starts the next run a while after the last one. */
  nextRun?: Timer
  /** Starts a run that was just asked for. */
  startingRun?: Timer
  /** The transfer that runs for an owner. */
  transfers: Map<string, AbortController>
  /** The pass that runs for an owner. */
  passes: Map<string, Promise<void>>
}

export const archiveWork: ArchiveWork = { isEnabled: true, transfers: new Map(), passes: new Map() }

/** Hear of each message that has got its sound. */
export const soundListeners = createListeners()

/** One run over the recordings of the signed-in person. */
export interface ArchiveRun {
  owner: string
  client: Pick<RequestClient, 'request'>
  isActive(): boolean
}
