import { sendHttp, type HttpRequest, type HttpResponse } from '@/platform/http'
import { openLocalFile } from '@/platform/open-local-file'
import { guardConsumerRequest } from '../consumer-auth'
import { noteOwnChange } from '../own-changes'
import { consumerService, type ServiceRuntime } from '../service-runtime'
import { transferLimitMs } from './transfer-limit'
import { throwIfAborted } from './upload-abort'

export interface GuardedRequest extends HttpRequest {
  body?: string | FormData
  signal?: AbortSignal
}

export interface GuardedUpload extends Omit<GuardedRequest, 'method' | 'body'> {
  filePath: string
  /** The name of the file's part in the form. */
  name: string
  formData?: Readonly<Record<string, string>>
}

/**
 * For what doesn't pass through the request client. Nothing is sent to another service than the app's own, and nothing
 * succeeds after the app has moved on to another one: that fails with "consumer_service_changed".
 */
export async function guardedRequest(
  { signal, ...request }: GuardedRequest,
  service: Pick<ServiceRuntime, 'captureScope' | 'assertScope' | 'registerCancellation'> = consumerService,
): Promise<HttpResponse> {
  const { url, method = 'GET', body } = request
  await guardConsumerRequest(url, method, body)
  const scope = service.captureScope()
  if (scope.origin && !url.startsWith(`${scope.origin.replace(/\/$/, '')}/`))
    throw new Error('consumer_origin_mismatch')
  throwIfAborted(signal)
  const call = sendHttp(request)
  const unregister = service.registerCancellation(call.abort)
  signal?.addEventListener('abort', call.abort, { once: true })
  // Any status is an answer here, but not each comes from the server.
  let outcome: unknown
  try {
    const response = await call.response
    outcome = response
    return response
  } catch (error) {
    outcome = error
    throw error
  } finally {
    if (method !== 'GET') noteOwnChange(url, outcome)
    unregister()
    signal?.removeEventListener('abort', call.abort)
    service.assertScope(scope)
  }
}

/** Sends a picked file, mostly a picture, as a form. Any status is an answer. */
export async function guardedUploadFile(upload: GuardedUpload): Promise<{ status: number; body: string }> {
  const { filePath, name, formData = {}, ...request } = upload
  const form = new FormData()
  for (const [field, value] of Object.entries(formData)) form.set(field, value)
  const file = await openLocalFile(filePath)
  form.set(name, file)
  const timeoutMs = transferLimitMs(file.size, true)
  const { status, bytes } = await guardedRequest({ timeoutMs, ...request, method: 'POST', body: form })
  return { status, body: new TextDecoder().decode(bytes) }
}
