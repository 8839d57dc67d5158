import { getConsumerSession } from '@/api/consumer-auth'
import { minorModeBlock, readMinorModeMarker } from '@/features/minor-mode/minor-mode-state'
import { refreshMinorModeAnew, refreshMinorModeStatus } from '@/features/minor-mode/minor-mode-status'
import { onNetworkChange } from '@/platform/network'

let hasStarted = false

/** A device that minor mode has locked stays locked from the first moment, before the server has said anything. */
export function startMinorModeTracking(): void {
  if (hasStarted) return
  hasStarted = true
  readMinorModeMarker()
  getConsumerSession().subscribe(() => void refreshMinorModeStatus())
  void refreshMinorModeStatus()
  // A page that was locked for lack of a connection opens by itself.
  onNetworkChange(({ isConnected }) => {
    if (isConnected && minorModeBlock.value === 'verify') refreshMinorModeAnew()
  })
}
