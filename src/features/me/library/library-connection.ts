/*
 * Sends requests for one owner and turns their failures into `PersonalLibraryError`s. `read` goes
 * through `send`, which checks the login before and after each request, and then decodes the data.
 * `close` is final, whether it is called by hand or by the end of the session: going on takes a
 * new connection.
 */
import type * as v from 'valibot'
import { getConsumerApiClient, getConsumerSession } from '@/api/consumer-auth'
import type { ApiRequestOptions, ApiResponse } from '@/api/request-types'
import { registerConsumerCancellation } from '@/api/service-runtime'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { decodeOrNull } from '@/lib/decode'
import { libraryDataError, PersonalLibraryError, toPersonalLibraryError } from './library-error'

const ROOT = '/api/v2/me/asset-library'

const sessionError = () => new PersonalLibraryError('登录状态已变更，请重新进入', 401)

export function decodeLibraryReply<Schema extends v.GenericSchema>(
  schema: Schema,
  value: unknown,
): v.InferOutput<Schema> {
  // Null stands for failure here, so a schema whose valid result is null can't be used.
  const record = decodeOrNull(schema, value)
  if (record === null) throw libraryDataError()
  return record
}

export type LibraryConnection = ReturnType<typeof openLibraryConnection>

/** Asks the server in the name of one person. It ends with their session, and what was under way then counts no more. */
export function openLibraryConnection(ownerId: string) {
  let isOpen = true
  const isCurrent = (): boolean => isOpen && getConsumerLoginIdentity()?.userId === ownerId

  function check(): void {
    if (!isCurrent()) throw sessionError()
  }

  async function send(path: string, options: ApiRequestOptions = {}): Promise<ApiResponse> {
    check()
    try {
      const client = getConsumerApiClient()
      const reply = await client.request(ROOT + path, { auth: 'session', responseMode: 'raw', ...options })
      // The login may have changed during the request; the reply is then dropped, even if a write
      // was carried out.
      check()
      return reply
    } catch (error) {
      // Options without a method count as a read, whose timeout may be told as such.
      throw isCurrent() ? toPersonalLibraryError(error, options.method === undefined) : sessionError()
    }
  }

  // Set before subscribing, so that a `close` called during it finds a list.
  let removers: (() => void)[] = []
  function close(): void {
    isOpen = false
    for (const remove of removers) remove()
  }
  removers = [
    getConsumerSession().subscribe(({ type }) => void (type === 'session_invalidated' && close())),
    registerConsumerCancellation(close),
  ]

  return {
    check,
    send,
    async read<Schema extends v.GenericSchema>(schema: Schema, path: string, signal?: AbortSignal) {
      return decodeLibraryReply(schema, (await send(path, { signal })).data)
    },
    close,
  }
}
