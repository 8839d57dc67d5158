import { getAccountState } from '@/features/account/account-state'
import { pendingLaunchTarget } from '@/features/account/sign-in/pending-launch-target'
import { openLaunchTarget } from './launch-targets'

/** Opens the premiere tab, where authors choose the drama for their premiere. */
export async function openWorkPicker(): Promise<void> {
  pendingLaunchTarget.generation = getAccountState().getSessionGeneration()
  const { ok } = await openLaunchTarget({ kind: 'conference' })
  if (!ok) pendingLaunchTarget.generation = undefined
}
