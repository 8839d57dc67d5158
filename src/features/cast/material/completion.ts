/*
 * Decides whether the result page may speak of success. resolveCastCompletion holds the page's
 * parameters against the record in castSubmissionHandoff and gives either a finished state without
 * a message or a warning with one. A sample is finished without any record, but its realComplete
 * stays false.
 */
import { castSubmissionHandoff, isCastSubmissionBound } from './submission'
import type { CastStatus } from '../cast-link'

export interface CastCompletion {
  realComplete: boolean
  statusMessage: string | null
  statusKind: CastStatus['kind'] | null
  contextRoleName: string
  /** Known when the upload page has handed it over. */
  workTitle?: string
}

/** Success is what the upload page has handed over. An address that claims it counts for nothing. */
export function resolveCastCompletion({
  visualSeed,
  outcome,
  mediaId,
  correlationId,
  roleName,
}: {
  visualSeed: boolean
  outcome: string
  mediaId: string | null
  correlationId: string | null
  roleName: string
}): CastCompletion {
  const done = (contextRoleName: string, realComplete: boolean): CastCompletion => ({
    realComplete,
    statusMessage: null,
    statusKind: null,
    contextRoleName,
  })
  const doubt = (statusMessage: string): CastCompletion => ({
    realComplete: false,
    statusMessage,
    statusKind: 'warning',
    contextRoleName: roleName,
  })
  if (visualSeed) return done(roleName, false)
  const sent = castSubmissionHandoff.read()
  // An address without a mediaId goes with whatever was handed over; one that names other material
  // doesn't, so it can't borrow this success.
  const isSame = sent && (!mediaId || mediaId === sent.mediaId)
  if (isSame && isCastSubmissionBound({ ...sent, phase: 'bound', visualSeed: false })) {
    return { ...done(sent.roleName, true), ...(sent.workTitle && { workTitle: sent.workTitle }) }
  }
  // Reached when no handover matched. A mediaId with the outcome unknown is let through to the
  // next line, which names the correlationId to look up.
  if (outcome === 'bound' || (mediaId && outcome !== 'unknown')) {
    return doubt('query 不得单独构造成功态；请回查服务端绑定')
  }
  if (outcome === 'unknown' || correlationId) return doubt(`结果未知，请回查 correlationId=${correlationId || 'n/a'}`)
  return doubt('尚未 finalize + 领域绑定，不能展示真实完成')
}
