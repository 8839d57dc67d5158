import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { WebSocketServer, type RawData, type WebSocket } from 'ws'
import type { ServiceSocket } from '../service/sockets.ts'

/** The second way into a service: a request that stays open in both directions. */
export interface SocketService {
  connect(request: Request, socket: ServiceSocket): void
}

/** A server that tells of upgrades, as Node's own do. */
interface UpgradingServer {
  on(event: 'upgrade', listener: (request: IncomingMessage, connection: Duplex, head: Buffer) => void): unknown
}

/** Takes the sockets below `/api/`. All others belong to somebody else, such as the development server itself. */
export function acceptSockets(server: UpgradingServer | null, load: () => Promise<SocketService>): void {
  // The client also names its token as a protocol; that one is never given back.
  const sockets = new WebSocketServer({ noServer: true, handleProtocols: (names) => [...names][0] ?? false })
  server?.on('upgrade', (incoming, connection, head) => {
    if (!incoming.url?.startsWith('/api/')) return
    sockets.handleUpgrade(incoming, connection, head, (socket) => {
      load().then(
        ({ connect }) => connect(toRequest(incoming), describe(socket)),
        () => socket.close(),
      )
    })
  })
}

function toRequest({ url, headers }: IncomingMessage): Request {
  const given = new Headers()
  for (const [name, value] of Object.entries(headers)) given.set(name, String(value))
  return new Request(new URL(url ?? '/', `http://${headers.host}`), { headers: given })
}

function describe(socket: WebSocket): ServiceSocket {
  // A connection that breaks is closed by itself.
  socket.on('error', () => undefined)
  return {
    send: (text) => socket.send(text),
    close: () => socket.close(),
    onMessage: (listener) =>
      socket.on('message', (data: RawData, isBinary) => {
        const bytes = Buffer.isBuffer(data) ? data : Buffer.concat(Array.isArray(data) ? data : [Buffer.from(data)])
        listener(isBinary ? bytes : bytes.toString())
      }),
  }
}
