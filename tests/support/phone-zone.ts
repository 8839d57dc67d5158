import { vi } from 'vitest'

/** The zone of the phone, whatever the machine's is: hours ahead of UTC. Until the test ends. */
export const poseZone = (hours: number): void =>
  void vi.spyOn(Date.prototype, 'getTimezoneOffset').mockReturnValue(hours * -60)
