import { Refusal, success } from '../../replies'
import type { CreationCall } from '../creation-call'
import { hashOf, storiesOf } from './story-world'

/** Carries a write out once, however often it is sent: a repeat gets the first answer. Refusals can be tried again. */
export async function once(call: CreationCall, write: () => object | Promise<object>): Promise<Response> {
  const { request, url, account, body, creation } = call
  const key = request.headers.get('idempotency-key')
  if (!key) throw new Refusal(400, 'idempotency_key_required')
  const { keyedWrites } = storiesOf(creation)
  const name = `${account.userId} ${url.pathname} ${key}`
  const order = hashOf(body)
  const known = keyedWrites.get(name)
  if (known && known.order !== order) throw new Refusal(409, 'idempotency_conflict')
  const answer = known?.answer ?? Promise.resolve().then(write)
  keyedWrites.set(name, { order, answer })
  try {
    return success(await answer)
  } catch (error) {
    keyedWrites.delete(name)
    throw error
  }
}
