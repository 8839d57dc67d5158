import { canPreloadOnNetwork } from '@/lib/preload-policy'
import { monotonicNowMs } from '@/platform/clock'
import { isDataSaverActive } from '@/platform/network'

const MEMORY_PAUSE_MS = 60_000

/** Whether there is network and memory to spare for videos that nobody watches yet. */
export function createPreloadBudget() {
  let networkType = 'unknown'
  let isSavingData = false
  let memoryLimitedUntilMs = 0

  return {
    facts: () => ({ networkType, isSavingData, isMemoryLimited: monotonicNowMs() < memoryLimitedUntilMs }),
    isOpen: () => monotonicNowMs() >= memoryLimitedUntilMs && canPreloadOnNetwork(networkType, isSavingData),
    /** The user can turn the data saver on at any time. */
    readDataSaver: () => void (isSavingData = isDataSaverActive()),
    /** False when neighbours may not be loaded over it. */
    setNetwork(type: string): boolean {
      networkType = type
      isSavingData = isDataSaverActive()
      return canPreloadOnNetwork(networkType, isSavingData)
    },
    limitMemory: () => void (memoryLimitedUntilMs = monotonicNowMs() + MEMORY_PAUSE_MS),
  }
}
