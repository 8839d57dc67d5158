import { getConsumerSession } from '@/api/consumer-auth'
import { afterFirstPicture } from '@/platform/first-picture'
import { neighbours } from './neighbours'

/** Only somebody who is signed in can be asked to confirm the documents again, so nothing is loaded for others. */
export function connectLegal(): void {
  neighbours.checkLegalConsent = () => {
    if (getConsumerSession().getAccessToken()) afterFirstPicture(() => void checkConsent())
  }
}

async function checkConsent(): Promise<void> {
  try {
    const { scheduleLegalReconsentCheck } = await import('@/features/legal/legal-reconsent')
    scheduleLegalReconsentCheck()
  } catch {
    // Offline; the next return to the app asks again.
  }
}
