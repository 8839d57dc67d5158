import type { FaultOrder } from '../../service/fault-orders'
import type { Chance } from './chance'

type Where = Pick<FaultOrder, 'path' | 'method'>
/** `fields`: by which a look says that the server is still at it. */
type SpoiltCall = Where & { fields?: Record<string, unknown> }
const STATUSES = [403, 409, 429, 500, 503]
const REFUSING_STATUSES = [400, 403, 404, 409, 410, 412, 422, 423, 451]

/** The next of these calls is refused, loses its answer or gets it late. */
export async function spoilCall(
  phone: { fail(fault: FaultOrder): Promise<unknown> },
  chance: Chance,
  calls: readonly SpoiltCall[],
): Promise<void> {
  const { fields, ...where }: SpoiltCall = { path: '/api/v1/*', ...chance.pick(calls) }
  const faults: readonly FaultOrder[] = [
    { ...where, times: 1, does: 'drop-answer' },
    { ...where, times: 1, does: 'drop-request' },
    { ...where, times: 1, does: 'answer-late', delayMs: chance.pick([2000, 100_000]) ?? 0 },
    { ...where, times: 1, does: 'refuse', status: chance.pick(STATUSES) ?? 500 },
    { ...where, times: 1, does: 'refuse', status: chance.pick(STATUSES) ?? 500 },
    // The request client renews the token after the first one.
    { ...where, times: 2, does: 'refuse', status: 401, code: 'unauthorized' },
    { ...where, does: 'still-at-it', fields },
  ]
  const fault = chance.pick(faults)
  if (fault) await phone.fail(fault)
  if (fault?.does !== 'still-at-it') return
  // Whoever looks hears the same as who sends.
  for (const look of calls) if (look.fields) await phone.fail({ ...look, does: 'still-at-it' })
}

/** The next of these writes is refused, also whenever it comes again, with a code that no app has heard of yet. */
export async function refuseForGood(
  phone: { fail(fault: FaultOrder): Promise<unknown> },
  chance: Chance,
  writes: readonly Where[],
): Promise<void> {
  const status = chance.pick(REFUSING_STATUSES) ?? 400
  const where: Where = { path: '/api/v1/*', method: 'POST', ...chance.pick(writes) }
  await phone.fail({ ...where, times: 1, does: 'refuse', status, code: 'unheard_of', isFinal: true })
}
