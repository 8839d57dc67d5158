import { refuseCall } from '@/api/api-client-error'
import { showToast } from '@/platform/messages'
import { openPage, topPage } from '@/platform/page-host'
import { aiConsentGate, aiConsentRequired, aiConsentScope, isAiConsentReady } from './ai-consent-gate'
import { needsAiConsent } from './ai-consent-request-guard'

export const AI_CONSENT_ROUTE = '/pages/auth/ai-consent'

/** The page to open once the user has agreed. */
let returnUrl: string | undefined
let isOpeningPage = false
let prompt: { scope: string; accepted: Promise<boolean> } | undefined

export const setAiConsentReturnAddress = (url: string): void => void (returnUrl = url)
export const forgetAiConsentReturnAddress = (): void => void (returnUrl = undefined)

export function takeAiConsentReturnAddress(): string | undefined {
  const url = returnUrl
  returnUrl = undefined
  return url
}

/**
 * Gives whether the signed-in user has agreed, and opens the page that asks when they haven't. `isWanted` tells whether they still
 * wait for what needs it.
 */
export async function ensureAiConsent({
  prompt: mayAsk = true,
  returnUrl: url,
  isWanted = () => true,
}: { prompt?: boolean; returnUrl?: string; isWanted?(): boolean } = {}): Promise<boolean> {
  if (!aiConsentRequired()) return true
  const scope = aiConsentScope()
  if (!scope) return false
  if (prompt?.scope !== scope) prompt = { scope, accepted: checkOrTell(scope) }
  const own = prompt
  const isAccepted = await own.accepted
  if (prompt === own) prompt = undefined
  if (aiConsentScope() !== scope || !isWanted()) return false
  if (!isAccepted && mayAsk) void openConsentPage(url)
  return isAccepted
}

async function checkOrTell(scope: string): Promise<boolean> {
  try {
    return await aiConsentGate.check()
  } catch {
    // A check that ends with its session concerns nobody any more.
    if (aiConsentScope() === scope) showToast({ text: '暂时无法确认授权，请重试' })
    return false
  }
}

async function openConsentPage(url?: string): Promise<void> {
  if (url) returnUrl = url
  if (isOpeningPage || `/${topPage()?.route}` === AI_CONSENT_ROUTE) return
  isOpeningPage = true
  await openPage(AI_CONSENT_ROUTE)
  isOpeningPage = false
}

const notAgreed = () => refuseCall('forbidden', '请先同意 AI 数据使用说明', { serverCode: 'ai_consent_required' })

/**
 * Runs before every request. Nothing leaves the phone for an AI service before the user has agreed. After a start nobody knows that
 * yet, and the request waits for the answer.
 */
export async function guardAiConsentRequest(url: string, method?: string, body?: unknown): Promise<void> {
  if (!needsAiConsent(url, method, body) || isAiConsentReady()) return
  if (!(await ensureAiConsent())) throw notAgreed()
}

export function assertAiConsent(): void {
  if (isAiConsentReady()) return
  void ensureAiConsent()
  throw notAgreed()
}
