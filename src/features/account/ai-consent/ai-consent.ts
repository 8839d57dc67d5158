import { refuseCall } from '@/api/api-client-error'
import { showToast } from '@/platform/messages'
import { openPage, topPage, waysFromHere } from '@/platform/page-host'
import { aiConsentGate, aiConsentRequired, aiConsentScope, isAiConsentReady } from './ai-consent-gate'
import { needsAiConsent } from './ai-consent-request-guard'

export const AI_CONSENT_ROUTE = '/pages/auth/ai-consent'

/** The page to open once the user has agreed. */
let returnUrl: string | undefined
let isOpeningPage = false
/** Nothing is accepted or refused when nobody could find out. */
let prompt: { scope: string; accepted: Promise<boolean | undefined>; isTold?: true } | undefined

export const setAiConsentReturnAddress = (url: string): void => void (returnUrl = url)
export const forgetAiConsentReturnAddress = (): void => void (returnUrl = undefined)

export function takeAiConsentReturnAddress(): string | undefined {
  const url = returnUrl
  returnUrl = undefined
  return url
}

interface ConsentQuestion {
  prompt?: boolean
  returnUrl?: string
  /** Whether its user still waits for what needs the consent. */
  isWanted?(): boolean
  /** False where the app asks by itself. When nobody can find out, its user hears nothing, and it asks another time. */
  isAwaited?: boolean
}

/** Gives whether the signed-in user has agreed and still waits, and opens the page that asks when they haven't agreed. */
export async function ensureAiConsent(question: ConsentQuestion = {}): Promise<boolean> {
  return (await hasAgreed(question)) && (question.isWanted?.() ?? true)
}

/** Whoever has gone on is neither asked nor told anything. */
async function hasAgreed(question: ConsentQuestion): Promise<boolean> {
  const { prompt: mayAsk = true, returnUrl: url, isWanted, isAwaited = true } = question
  if (!aiConsentRequired()) return true
  const scope = aiConsentScope()
  if (!scope) return false
  if (prompt?.scope !== scope) prompt = { scope, accepted: aiConsentGate.check().catch(() => undefined) }
  const own = prompt
  const isAccepted = await own.accepted
  if (prompt === own) prompt = undefined
  // A check that ends with its session concerns nobody any more.
  if (aiConsentScope() !== scope) return false
  if (isAccepted || isWanted?.() === false) return isAccepted === true
  if (isAccepted === undefined && !isAwaited) return false
  if (isAccepted === undefined && !own.isTold) {
    own.isTold = true
    showToast({ text: '暂时无法确认授权，请重试' })
  }
  if (mayAsk) void openConsentPage(url)
  return false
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
  // It goes on without its user, too.
  if (!(await hasAgreed({ isWanted: waysFromHere().isHere }))) throw notAgreed()
}

export function assertAiConsent(): void {
  if (isAiConsentReady()) return
  void ensureAiConsent({ isWanted: waysFromHere().isHere })
  throw notAgreed()
}
