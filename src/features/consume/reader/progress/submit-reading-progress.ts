import * as v from 'valibot'
import { loadConsumerApiClient } from '@/api/load-consumer-api-client'
import { decodeOrNull, positiveInteger } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import type { ProgressBody } from '../../player/progress-body'
import { errorCodeOf } from '../error-code'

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
/** The server has looked at the report and doesn't want it. */
const FINAL_REFUSALS = [400, 404, 422]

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
    if (answer) return { ok: true, revision: answer.data.revision }
    return { ok: false, kind: 'unknown', message: '阅读进度缺少服务端确认' }
  } catch (error) {
    return failureOf(error)
  }
}

function faultIn({ releaseId, componentId, position, clientSequence }: ReadingReport): string | null {
  if (!releaseId.trim() || !componentId.trim()) return '阅读进度缺少资源标识'
  if (!Number.isFinite(position) || position < 0) return '阅读位置不合法'
  return Number.isSafeInteger(clientSequence) && clientSequence >= 1 ? null : '阅读进度序号不合法'
}

function failureOf(error: unknown): SubmitReadingResult {
  if (isSignInMissing(error)) return { ok: false, kind: 'forbidden', message: '请先登录后上报阅读进度' }
  const status = isObjectRecord(error) ? Number(error.status) : 0
  if (FINAL_REFUSALS.includes(status)) return { ok: false, kind: 'invalid', message: '阅读进度不合法' }
  return { ok: false, kind: 'network', message: '阅读进度上报失败，不影响本次阅读' }
}

export const isSignInMissing = (error: unknown): boolean => /forbidden|unauthorized/.test(errorCodeOf(error))
