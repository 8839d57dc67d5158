import { getConsumerSession } from '@/api/consumer-auth'
import { readMinorModeMarker } from '@/features/minor-mode/minor-mode-state'
import { refreshMinorModeStatus } from '@/features/minor-mode/minor-mode-status'

let hasStarted = false

/** A device that minor mode has locked stays locked from the first moment, before the server has said anything. */
export function startMinorModeTracking(): void {
  if (hasStarted) return
  hasStarted = true
  readMinorModeMarker()
  getConsumerSession().subscribe(() => void refreshMinorModeStatus())
  void refreshMinorModeStatus()
}
