import type { IncomingMessage, ServerResponse } from 'node:http'
import { Readable } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import { pipeline } from 'node:stream/promises'
import type { Connect } from 'vite'

/** A service is one function: a web request in, a response out. `Response.error()` stands for a cut connection. */
export interface WebService {
  answers(path: string): boolean
  answer(request: Request, client: { isLocal: boolean }): Promise<Response>
}

export function answerWith(load: () => Promise<WebService>): Connect.NextHandleFunction {
  return (request, response, next) => {
    answer(request, response, load).then((isAnswered) => isAnswered || next(), next)
  }
}

async function answer(incoming: IncomingMessage, outgoing: ServerResponse, load: () => Promise<WebService>) {
  const url = new URL(incoming.url ?? '/', `http://${incoming.headers.host}`)
  const service = await load()
  if (!service.answers(url.pathname)) return false
  const closing = new AbortController()
  outgoing.once('close', () => closing.abort())
  const client = { isLocal: /^(::1|(::ffff:)?127\..*)$/.test(incoming.socket.remoteAddress ?? '') }
  const request = await toRequest(url, incoming, closing.signal).catch(() => undefined)
  // A client that leaves while it speaks hears no answer.
  if (!request) return true
  const response = await service.answer(request, client)
  if (response.type === 'error') incoming.socket.destroy()
  else await send(response, outgoing)
  return true
}

async function toRequest(url: URL, incoming: IncomingMessage, signal: AbortSignal): Promise<Request> {
  const headers = new Headers()
  for (const [name, value] of Object.entries(incoming.headers)) headers.set(name, String(value))
  const hasBody = incoming.method !== 'GET' && incoming.method !== 'HEAD'
  // Also where nobody asks for it: until a body is read, the browser's next request may wait behind it for six seconds.
  const body = hasBody ? await buffer(incoming) : undefined
  return new Request(url, { method: incoming.method, headers, body, signal })
}

async function send(response: Response, outgoing: ServerResponse): Promise<void> {
  outgoing.statusCode = response.status
  outgoing.setHeaders(response.headers)
  if (!response.body) return void outgoing.end()
  // A client that leaves early is no fault of the server.
  await pipeline(Readable.fromWeb(response.body as Parameters<typeof Readable.fromWeb>[0]), outgoing).catch(() => {})
}
