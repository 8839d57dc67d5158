import { failureFacts } from '@/api/api-client-error'
import { chineseTextOr } from '@/lib/chinese-text'
import { AssetLibraryPortError, type AssetLibraryErrorCode } from './asset-library-port'

export interface PortFailure {
  ok: false
  code: AssetLibraryErrorCode
  message: string
  /** What the server answered. */
  status?: number
}
type PortOutcome<Data> = { ok: true; data: Data } | PortFailure

/** What became of a call to the library's port, as a record. */
export const outcomeOf = <Data>(call: Promise<Data>): Promise<PortOutcome<Data>> =>
  call.then(
    (data) => ({ ok: true, data }),
    (error: unknown) => ({
      ok: false,
      code: error instanceof AssetLibraryPortError ? error.code : 'invalid',
      message: chineseTextOr(error instanceof Error && error.message, '操作未完成，请重试'),
      status: failureFacts(error).status,
    }),
  )
