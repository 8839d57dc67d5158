/*
 * Asks the service whether the signed-in person has accepted the current AI statement, and
 * remembers the answer for that session alone. `check` and `confirm` both pass through `settle`,
 * which reuses a known or running answer where it may, and `run`, which sends the request and
 * decides whether its reply still counts. `ready` answers at once from what is known, without a
 * request.
 */
import * as v from 'valibot'
import { getConsumerApiClient, getConsumerSession } from '@/api/consumer-auth'
import { captureConsumerScope } from '@/api/service-runtime'
import { decode } from '@/lib/decode'
import { isIosApp } from '@/platform/permissions'
import { getAccountState } from '../account-state'
import { getConsumerLoginIdentity } from '../login-identity'
import { aiConsentAcceptance } from './ai-consent-acceptance'

const PATH = '/api/v1/auth/ai-consent'

export const aiConsentReplySchema = v.object({ version: v.string(), sha256: v.string(), accepted: v.boolean() })
export type AiConsentReply = v.InferOutput<typeof aiConsentReplySchema>

export const aiConsentRequired = isIosApp

/** Names the session of the signed-in person on this service; null without one. */
export function aiConsentScope(): string | null {
  const userId = getConsumerLoginIdentity()?.userId
  if (!userId || !getConsumerSession().getAccessToken()) return null
  // A new sign-in raises the session generation, so an answer kept under `2:5:ana` no longer
  // matches at `2:6:ana`.
  return `${captureConsumerScope().generation}:${getAccountState().getSessionGeneration()}:${userId}`
}

export const isCurrentAiConsent = ({ version, sha256 }: AiConsentReply): boolean =>
  version === aiConsentAcceptance.version && sha256 === aiConsentAcceptance.sha256

async function ask(isConfirming: boolean): Promise<AiConsentReply> {
  const options = isConfirming ? { method: 'POST', body: JSON.stringify(aiConsentAcceptance) } : {}
  return decode(aiConsentReplySchema, (await getConsumerApiClient().request(PATH, options)).data)
}

export function createAiConsentGate() {
  let known: { scope: string; accepted: boolean } | undefined
  let running: { scope: string; accepted: Promise<boolean> } | undefined
  let lastRun = 0

  const ready = (): boolean => !aiConsentRequired() || (known?.accepted === true && known.scope === aiConsentScope())

  async function run(scope: string, isConfirming: boolean): Promise<boolean> {
    const number = ++lastRun
    const reply = await ask(isConfirming)
    // Comes before the version check, so that a reply for a session that is over is dropped
    // without an error.
    if (aiConsentScope() !== scope) return false
    // A newer run has started. A slow check that says false thus can't overwrite the acceptance
    // that a later `confirm` stored.
    if (number !== lastRun) return ready()
    if (!isCurrentAiConsent(reply)) throw new Error('AI 数据使用说明已更新，请更新应用后重试')
    known = { scope, accepted: reply.accepted }
    return reply.accepted
  }

  async function settle(isConfirming: boolean): Promise<boolean> {
    if (!aiConsentRequired()) return true
    const scope = aiConsentScope()
    if (!scope) return false
    // A refusal is remembered too. Only `confirm` goes past the known answer and the running
    // request.
    if (!isConfirming && known?.scope === scope) return known.accepted
    if (!isConfirming && running?.scope === scope) return running.accepted
    const own = { scope, accepted: run(scope, isConfirming) }
    running = own
    try {
      return await own.accepted
    } finally {
      // A `confirm` may have taken this place meanwhile, and its entry must stay.
      if (running === own) running = undefined
    }
  }

  return { ready, check: () => settle(false), confirm: () => settle(true) }
}

export const aiConsentGate = createAiConsentGate()
export const isAiConsentReady = aiConsentGate.ready
