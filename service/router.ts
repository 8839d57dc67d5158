import type { Person } from './people'
import type { World } from './world'
import { findSession } from './sessions'
import { Refusal, refused } from './replies'

export interface Call {
  request: Request
  url: URL
  world: World
  /** The named pieces of the path. */
  params: Record<string, string>
  /** The body's JSON record, empty when the body is something else. */
  body: Record<string, unknown>
}

export type Handler<Context extends Call = Call> = (call: Context) => Response | Promise<Response>

/** "GET /api/v1/profiles/:userId" and what answers it. */
export type Routes = Record<string, Handler>

/** Wraps a handler that only somebody who is signed in may call. */
export const signedIn =
  (handler: Handler<Call & { account: Person }>): Handler =>
  (call) => {
    const session = findSession(call.world, call.request)
    const account = session && call.world.accounts.get(session.userId)
    if (!account) throw new Refusal(401, 'unauthorized', '请先登录')
    return handler({ ...call, account })
  }

export function createRouter(routes: Routes): (request: Request, world: World) => Promise<Response> {
  const table = Object.entries(routes).map(([name, handler]) => {
    const [method = '', path = ''] = name.split(' ')
    return { method, pattern: new RegExp(`^${path.replace(/\/:(\w+)/g, '/(?<$1>[^/]+)')}$`), handler }
  })
  return async (request, world) => {
    const url = new URL(request.url)
    try {
      for (const { method, pattern, handler } of table) {
        const match = method === request.method && pattern.exec(url.pathname)
        if (!match) continue
        const body = await readBody(request)
        return await handler({ request, url, world, params: { ...match.groups }, body })
      }
      throw new Refusal(404, 'not_found')
    } catch (error) {
      if (error instanceof Refusal) return refused(error)
      throw error
    }
  }
}

async function readBody(request: Request): Promise<Record<string, unknown>> {
  if (!request.headers.get('content-type')?.includes('json')) return {}
  try {
    const value: unknown = JSON.parse(await request.text())
    if (typeof value === 'object' && value !== null && !Array.isArray(value)) return { ...value }
  } catch {
    // Told below, like every other body that is no record.
  }
  throw new Refusal(400, 'invalid_request', 'The body must be a JSON record')
}
