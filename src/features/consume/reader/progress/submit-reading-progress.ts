/*
 * Sends one report of a reading position and turns whatever happens into a result instead of
 * throwing. `faultIn` stops a bad report before any request, and `failureOf` sorts what the
 * request throws. The tracker steers by the kind: it drops an "invalid" place, stops at
 * "forbidden", and keeps the place for another try at "network" or "unknown".
 */
import * as v from 'valibot'
import { failureFacts, isRefusal } from '@/api/api-client-error'
import { loadConsumerApiClient } from '@/api/load-consumer-api-client'
import { decodeOrNull, positiveInteger } from '@/lib/decode'
import type { ProgressBody } from '../../player/progress-body'

export interface ReadingReport {
  releaseId: string
  /** The chapter. */
  componentId: string
  position: number
  clientSequence: number
}

export type SubmitReadingResult =
  | { ok: true; revision: number }
  /** "invalid" will never be taken, however often it is sent. */
  | { ok: false; kind: 'invalid' | 'unknown' | 'forbidden' | 'network'; message: string }

const PATH = '/api/v1/reading-progress'

const answerSchema = v.object({ data: v.object({ revision: positiveInteger }) })

export async function submitReadingProgress(report: ReadingReport): Promise<SubmitReadingResult> {
  const fault = faultIn(report)
  if (fault) return { ok: false, kind: 'invalid', message: fault }
  const body: ProgressBody = {
    release_id: report.releaseId.trim(),
    component_id: report.componentId.trim(),
    position: Math.max(0, Math.floor(report.position)),
    client_sequence: report.clientSequence,
    playback_session_id: '',
    client_event_id: '',
  }
  try {
    const client = await loadConsumerApiClient()
    const answer = decodeOrNull(
      answerSchema,
      (await client.request(PATH, { method: 'POST', body: JSON.stringify(body) })).data,
    )
    // An answer without a usable revision confirms nothing, so it isn't taken as success even
    // though the request went through.
    if (answer) return { ok: true, revision: answer.data.revision }
    return { ok: false, kind: 'unknown', message: '阅读进度缺少服务端确认' }
  } catch (error) {
    return failureOf(error)
  }
}

function faultIn({ releaseId, componentId, position, clientSequence }: ReadingReport): string | null {
  if (!releaseId.trim() || !componentId.trim()) return '阅读进度缺少资源标识'
  if (!Number.isFinite(position) || position < 0) return '阅读位置不合法'
  // Numbers start at 1, the first that `next` gives out; 0 is refused.
  return Number.isSafeInteger(clientSequence) && clientSequence >= 1 ? null : '阅读进度序号不合法'
}

function failureOf(error: unknown): SubmitReadingResult {
  // Must come before `isRefusal`: as "invalid" the place would be dropped, while "forbidden" keeps
  // it queued.
  if (isSignInMissing(error)) return { ok: false, kind: 'forbidden', message: '请先登录后上报阅读进度' }
  if (isRefusal(error)) return { ok: false, kind: 'invalid', message: '阅读进度不合法' }
  return { ok: false, kind: 'network', message: '阅读进度上报失败，不影响本次阅读' }
}

/** A refusal with another code is about this one story or chapter. */
export function isSignInMissing(error: unknown): boolean {
  const { status, serverCode, code = '' } = failureFacts(error)
  // The server's own code outranks the client's. 401 is enough by itself; a 403 needs a matching
  // code, so "forbidden" counts and "unheard_of" doesn't.
  return status === 401 || /forbidden|unauthorized/i.test(serverCode ?? code)
}
