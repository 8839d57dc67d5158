import { getConsumerApiClient } from '@/api/consumer-auth'
import { createLegalConsentApi } from '@/api/legal-consent'
import { relaunchPage, topPage } from '@/platform/page-host'
import { captureLegalConsentOwner, isCurrentOwner, type LegalConsentOwner } from './legal-consent-owner'

const CONSENT_PAGE = '/pages/me/legal-consent'

/** On these pages people are confirming already, or reading what there is to confirm. */
const READING_ROUTES = ['pages/me/legal-consent', 'pages/me/privacy-policy', 'pages/me/user-agreement']

const running = new Map<string, Promise<boolean>>()

/**
 * Asks the server whether the signed-in user must confirm the legal documents again, and then opens the page for it
 * unless `shouldRedirect` says no. Gives true when a confirmation is due. It never rejects: what fails is asked again the
 * next time the app is shown.
 */
export async function runLegalReconsentCheck(shouldRedirect: () => boolean = () => true): Promise<boolean> {
  const owner = captureLegalConsentOwner()
  if (!owner) return false
  const key = `${owner.accountId}:${owner.generation}`
  const check = running.get(key) ?? checkOwner(owner, shouldRedirect).finally(() => running.delete(key))
  running.set(key, check)
  return check
}

/** For callers that don't wait, such as the return of the app to the foreground. */
export function scheduleLegalReconsentCheck(): void {
  setTimeout(() => void runLegalReconsentCheck(), 0)
}

async function checkOwner(owner: LegalConsentOwner, shouldRedirect: () => boolean): Promise<boolean> {
  try {
    const { requiresConfirmation } = await createLegalConsentApi(getConsumerApiClient()).status()
    if (!requiresConfirmation || !isCurrentOwner(owner)) return false
    if (shouldRedirect()) openConsentPage()
    return true
  } catch {
    return false
  }
}

function openConsentPage(): void {
  const page = topPage()
  if (page && READING_ROUTES.includes(page.route)) return
  void relaunchPage(CONSENT_PAGE, { returnUrl: page ? addressOf(page) : '/' })
}

function addressOf({ route, options }: { route: string; options: Readonly<Record<string, string>> }): string {
  const query = Object.entries(options).map(([key, value]) => `${encodeURIComponent(key)}=${encodeURIComponent(value)}`)
  return `/${route}${query.length > 0 ? `?${query.join('&')}` : ''}`
}
