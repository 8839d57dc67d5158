import { failureFacts } from '@/api/api-client-error'
import { libraryMessageOf } from './library-error'

/** Why a list couldn't be read. */
export interface LibraryFailure {
  ok: false
  message: string
  /** What the server answered. */
  status?: number
}

export const libraryFailureOf = (error: unknown): LibraryFailure => ({
  ok: false,
  message: libraryMessageOf(error),
  status: failureFacts(error).status,
})
