/*
 * Makes the back end misbehave to order. Orders posted to `/dev/faults` wait in `world.faults`,
 * and `strike` wraps the usual answer to a request in the oldest order that fits it. Final
 * refusals are looked up first; then an order is taken and counted down, and its kind decides
 * whether `answer` runs at once, later or not at all. It runs at most once for a request.
 */
import { randomUUID } from 'node:crypto'
import { setTimeout as pause } from 'node:timers/promises'
import * as v from 'valibot'
import { faultSchema, moodOrderSchema, type Fault, type FinalRefusal } from './fault-orders'
import { setLagging } from './lagging'
import { givenAtMs } from './media-addresses'
import { createMood } from './mood'
import type { Routes } from './router'
import { Refusal, refused, success } from './replies'
import type { World } from './world'

/** For so long it is at work after its connection broke. */
const AT_WORK_MS = 500

/** Answers a request the way it was ordered at `/dev/faults`, or as usual. */
export async function strike(request: Request, world: World, answer: () => Promise<Response>): Promise<Response> {
  // The body is read only when some refusal is final. A repeat is caught before `takeFault`, so it
  // uses up none of an order's `times`.
  const repeated = world.finalRefusals.size > 0 && world.finalRefusals.get(await contentOf(request))
  if (repeated) return refuse(repeated)
  const fault = takeFault(request, world)
  switch (fault?.does) {
    case 'refuse':
      if (fault.isFinal) world.finalRefusals.set(await contentOf(request), fault)
      return refuse(fault)
    case 'hang':
      return new Promise((resolve) => request.signal.addEventListener('abort', () => resolve(Response.error())))
    case 'answer-late': {
      // The work is done before the pause: a caller that gives up meanwhile has still changed the
      // world.
      const response = await answer()
      await pause(fault.delayMs)
      return response
    }
    case 'slow':
      return slowDown(await answer(), fault.bytesPerSecond)
    case 'expire':
      return refused(new Refusal(403, 'address_expired'))
    case 'drop-request':
      return Response.error()
    case 'drop-answer':
      await answer()
      return Response.error()
    case 'drop-early':
      void pause(AT_WORK_MS).then(answer)
      return Response.error()
    case 'still-at-it': {
      const response = await answer()
      // The work is done by now, so a write that hears 409 has taken effect. A read that went well
      // gets `fields` laid over its data, where they win over equal names; a failed one passes
      // unchanged.
      if (request.method !== 'GET') return refuse({ status: 409, code: fault.code })
      return response.ok ? success({ ...(await dataOf(response)), ...fault.fields }) : response
    }
    case undefined:
      return answer()
  }
}

const refuse = ({ status, code = 'internal_error' }: FinalRefusal): Response => refused(new Refusal(status, code))

const dataOf = async (response: Response): Promise<object> => ((await response.json()) as { data: object }).data

/** Two requests with the same one ask for the same thing. */
async function contentOf(request: Request): Promise<string> {
  const { pathname, search } = new URL(request.url)
  // A body can be read only once; the clone leaves the request's own for the route.
  return `${request.method} ${pathname}${search} ${await request.clone().text()}`
}

function slowDown({ body, status, headers }: Response, bytesPerSecond: number): Response {
  const trickle = new TransformStream<Uint8Array, Uint8Array>({
    async transform(bytes, controller) {
      // One slice every 100 ms: at 1000 bytes per second that is 100 bytes, so a chunk of 2500
      // takes 2.5 s. Rounding up keeps the step above zero, with which the loop would never end.
      const size = Math.ceil(bytesPerSecond / 10)
      for (let start = 0; start < bytes.length; start += size) {
        await pause(100)
        controller.enqueue(bytes.subarray(start, start + size))
      }
    },
  })
  return new Response(body?.pipeThrough(trickle), { status, headers })
}

/** A star at the end stands for all that follows, any other for one id. */
function isMeantBy(path: string, pathname: string): boolean {
  const steps = path.split('/')
  const asked = pathname.split('/')
  const isOpen = path.endsWith('*')
  // `/api/v1/fi*` has four steps and fits `/api/v1/films/3` with five, but not `/api/v1` with
  // three. Without a star at the end the counts must be equal.
  if (isOpen ? asked.length < steps.length : asked.length !== steps.length) return false
  return steps.every((step, index) => {
    const isLast = isOpen && index === steps.length - 1
    return isLast ? asked[index]?.startsWith(step.slice(0, -1)) : step === '*' || step === asked[index]
  })
}

function takeFault(request: Request, world: World): Fault | undefined {
  const url = new URL(request.url)
  // An address without a time counts as given out at `Infinity`, so an `expire` order neither
  // strikes it nor is used up by it.
  const isMeant = ({ path, method, does, orderedAtMs }: Fault): boolean =>
    (method ?? request.method) === request.method &&
    isMeantBy(path, url.pathname) &&
    (does !== 'expire' || (givenAtMs(url) ?? Infinity) <= orderedAtMs)
  const fault = world.faults.find(isMeant)
  // An order without `times` stays. With 2 it falls to 1, then to 0, and leaves the list at the
  // second strike. Nothing here awaits, so two requests at once can't both take the last one.
  if (fault?.times) fault.times -= 1
  if (fault?.times === 0) world.faults.splice(world.faults.indexOf(fault), 1)
  return fault
}

export const faultRoutes: Routes = {
  'GET /dev/faults': ({ world }) => success(world.faults),
  'POST /dev/faults': ({ world, body }) => {
    const order = v.safeParse(faultSchema, body)
    if (!order.success) throw new Refusal(400, 'validation_error', order.issues[0].message)
    const fault: Fault = { ...order.output, id: randomUUID(), orderedAtMs: Date.now() }
    world.faults.push(fault)
    return success(fault)
  },
  /** `{"mood": "real-life", "seed": 7}`, `{"mood": "lagging"}` or `{"mood": "best"}`. Ordered faults stay. */
  'PUT /dev/faults': ({ world, body }) => {
    const order = v.safeParse(moodOrderSchema, body)
    if (!order.success) throw new Refusal(400, 'validation_error', order.issues[0].message)
    world.mood = order.output.mood === 'real-life' ? createMood(order.output.seed) : undefined
    setLagging(world, order.output.mood === 'lagging')
    return success(order.output)
  },
  /** What was refused for good stays so. */
  'DELETE /dev/faults': ({ world }) => {
    world.faults.length = 0
    return success({})
  },
}
