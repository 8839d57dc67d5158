import { onScopeDispose, shallowRef } from 'vue'
import { showActionSheet, showToast } from '@/platform/messages'
import type { RedCarpetGenerationState } from './generation-state'
import { createRedCarpetMediaPort } from './red-carpet-media'
import { redCarpetClient } from './red-carpet-client'
import { createRedCarpetMediaRunner } from './souvenirs'

interface SouvenirOptions {
  generation(): RedCarpetGenerationState
  owner(): string
  isActive(): boolean
}

const WAYS = ['保存三张纪念照', '分享左侧纪念照', '分享正面纪念照', '分享右侧纪念照']

/** What becomes of the souvenirs once somebody wants to keep them. */
export function useSouvenirs({ generation, owner, isActive }: SouvenirOptions) {
  const isBusy = shallowRef(false)
  const runner = createRedCarpetMediaRunner({ api: redCarpetClient, port: createRedCarpetMediaPort(), owner })
  let isChoosing = false
  let runs = 0

  async function choose(): Promise<number | undefined> {
    isChoosing = true
    const chosen = await showActionSheet(WAYS, '分享大片').catch(() => undefined)
    isChoosing = false
    return chosen
  }

  async function share(): Promise<void> {
    if (!isActive() || isBusy.value || isChoosing) return
    const { phase, job } = generation()
    const startOwner = owner()
    if (phase !== 'succeeded' || !job) {
      showToast({ text: '请先生成本人的红毯纪念照' })
      return
    }
    const chosen = await choose()
    const isSame = owner() === startOwner && generation().job?.jobId === job.jobId
    if (chosen === undefined || !isActive() || !isSame) return
    const own = (runs += 1)
    isBusy.value = true
    const { message } = await (chosen === 0
      ? runner.run(job.jobId, 'save')
      : runner.run(job.jobId, 'share', chosen - 1))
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
