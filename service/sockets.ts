import type { Person } from './people'
import { findSession } from './sessions'
import type { World } from './world'

/** One open connection. */
export interface ServiceSocket {
  send(text: string): void
  close(): void
  onMessage(listener: (message: string | Uint8Array) => void): void
}

export interface SocketCall {
  world: World
  account: Person
  params: Record<string, string>
  socket: ServiceSocket
}

/** By their paths, "/api/v1/rooms/:roomId". */
export type SocketRoutes = Record<string, (call: SocketCall) => void | Promise<void>>

/**
 * Browsers can't send headers with a socket, neither a token nor the name of a test's world: the token travels as a
 * sub-protocol, and is known in one world only.
 */
export function createSocketRouter(routes: SocketRoutes, worlds: () => Iterable<World>) {
  const table = Object.entries(routes).map(([path, open]) => ({
    pattern: new RegExp(`^${path.replace(/:(\w+)/g, '(?<$1>[^/]+)')}$`),
    open,
  }))
  return (request: Request, socket: ServiceSocket): void => {
    const path = new URL(request.url).pathname
    for (const { pattern, open } of table) {
      const match = pattern.exec(path)
      const owner = match && findOwner(request, worlds())
      if (owner) return void open({ ...owner, params: { ...match.groups }, socket })
    }
    socket.close()
  }
}

function findOwner(request: Request, worlds: Iterable<World>): Pick<SocketCall, 'world' | 'account'> | undefined {
  const tokens = (request.headers.get('sec-websocket-protocol') ?? '').split(/,\s*/)
  const given = tokens.find((token) => token.startsWith('bearer.'))?.slice('bearer.'.length)
  const headers = given ? { authorization: `Bearer ${given}` } : request.headers
  const named = new Request(request.url, { headers })
  for (const world of worlds) {
    const session = findSession(world, named)
    const account = session && world.accounts.get(session.userId)
    if (account) return { world, account }
  }
  return undefined
}
