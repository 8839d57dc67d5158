/*
 * Lets a guest choose between saving all souvenirs and sharing one, then runs the choice and tells
 * the result in a toast. Two flags keep a second tap out, one while the sheet is open and one
 * while a run is under way. Since both take time, the owner and the job are compared again before
 * the run starts.
 */
import { onScopeDispose, shallowRef } from 'vue'
import { showActionSheet, showToast } from '@/platform/messages'
import { createRedCarpetMediaPort } from './red-carpet-media'
import { redCarpetClient } from './red-carpet-client'
import type { RedCarpetJob } from './red-carpet-records'
import { createRedCarpetMediaRunner } from './souvenirs'

interface SouvenirOptions {
  /** The guest's own photos, once all of them are there. */
  job(): RedCarpetJob | null
  owner(): string
  isActive(): boolean
  /** Somebody is about to choose what becomes of them. */
  onShare(): void
}

/**
 * The order matters: entry 0 saves, and entries 1 to 3 become photo index 0 to 2, sorted left,
 * front, right.
 */
const WAYS = ['保存三张纪念照', '分享左侧纪念照', '分享正面纪念照', '分享右侧纪念照']

/** What becomes of the souvenirs once somebody wants to keep them. */
export function useSouvenirs({ job, owner, isActive, onShare }: SouvenirOptions) {
  const isBusy = shallowRef(false)
  const runner = createRedCarpetMediaRunner({ api: redCarpetClient, port: createRedCarpetMediaPort(), owner })
  let isChoosing = false
  let runs = 0

  async function choose(): Promise<number | undefined> {
    isChoosing = true
    // A sheet that rejects, as when it is dismissed, counts as no choice.
    const chosen = await showActionSheet(WAYS, '分享大片').catch(() => undefined)
    isChoosing = false
    return chosen
  }

  async function share(): Promise<void> {
    if (!isActive() || isBusy.value || isChoosing) return
    const jobId = job()?.jobId
    const startOwner = owner()
    if (!jobId) {
      showToast({ text: '请先生成本人的红毯纪念照' })
      return
    }
    onShare()
    const chosen = await choose()
    const isSame = owner() === startOwner && job()?.jobId === jobId
    if (chosen === undefined || !isActive() || !isSame) return
    const own = (runs += 1)
    isBusy.value = true
    const { message } = await (chosen === 0 ? runner.run(jobId, 'save') : runner.run(jobId, 'share', chosen - 1))
    // After a cancel the number has moved on. The old run must not clear the busy flag of a newer
    // one, nor show its message.
    if (own !== runs) return
    isBusy.value = false
    if (message && owner() === startOwner) showToast({ text: message })
  }

  function cancel(): void {
    runs += 1
    runner.cancel()
    isBusy.value = false
  }

  onScopeDispose(() => {
    cancel()
    runner.dispose()
  })
  return { isBusy, share, cancel }
}
