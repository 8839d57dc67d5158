import { apiErrorCodeOf, failureFacts, type ApiErrorCode } from '@/api/api-client-error'
import type { Failure, Result } from '@/lib/result'

/** `invalid`: refused before anything was sent. `decode`: the answer can't be read. */
export type ApplicationFailureKind = ApiErrorCode | 'network' | 'invalid' | 'decode'
export type ApplicationResult<T> = Result<T, ApplicationFailureKind>

export const applicationFailure = (kind: ApplicationFailureKind, message: string): Failure<ApplicationFailureKind> => ({
  ok: false,
  kind,
  message,
})

/** Keeps the call's own code, so that "no network" can be told from "not there". */
export function callFailure(error: unknown, fallback: string): Failure<ApplicationFailureKind> {
  const { status, message = fallback } = failureFacts(error)
  return { ...applicationFailure(apiErrorCodeOf(error) ?? 'network', message), ...(status !== undefined && { status }) }
}

const PASSING: readonly ApplicationFailureKind[] = ['network', 'network_error', 'timeout']
/** What is shown stays: the next try may well work. */
export const isPassingFailure = ({ kind }: { kind: ApplicationFailureKind }): boolean => PASSING.includes(kind)
