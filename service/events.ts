/*
 * Gives clients the events of a stream in two ways: as a list to poll, or as server-sent events
 * over an open response. Both find the stream by the streamId in the address and skip what the
 * client already has by its afterSequence. An open response registers a listener with the stream
 * and reads it again whenever it is told of news.
 */
import { danmakuStream } from './danmaku'
import { readNumber, type EventStream } from './event-streams'
import { premiereStream } from './premieres/evening'
import { Refusal, success } from './replies'
import type { Call, Routes } from './router'

const PAGE_SIZE = 100
/** How often a stream says that it is still there. */
const HEARTBEAT_MS = 15_000

function findStream({ world, url }: Call): EventStream {
  // Splits at the first colon: "danmaku:r1/episodes/e1" gives the kind "danmaku" and the id
  // "r1/episodes/e1". An unknown form leaves the kind undefined and ends in the 404 below.
  const [, kind, id = ''] = /^(danmaku|premiere):(.+)$/.exec(url.searchParams.get('streamId') ?? '') ?? []
  const stream =
    kind === 'danmaku'
      ? danmakuStream(world, id)
      : kind && premiereStream(world, id, url.searchParams.get('cursorScope'))
  if (!stream) throw new Refusal(404, 'stream_not_found')
  return stream
}

const eventsAfter = (stream: EventStream, last: number) => stream.read().filter(({ sequence }) => sequence > last)

/** Sends each event as soon as it happens. */
function streamEvents(call: Call): Response {
  const stream = findStream(call)
  // Moves on with each event sent, so push can run any number of times without sending one twice.
  let last = readNumber(call.url, 'afterSequence', 0)
  // Holds a harmless function until start puts the real clean-up in its place.
  let stop = (): void => undefined
  const body = new ReadableStream<string>({
    start(controller) {
      const push = (): void => {
        for (const event of eventsAfter(stream, last)) {
          controller.enqueue(`data: ${JSON.stringify(event)}\n\n`)
          last = event.sequence
        }
      }
      const heartbeat = setInterval(() => controller.enqueue(': still here\n\n'), HEARTBEAT_MS)
      const remove = stream.listeners.add(push)
      stop = () => {
        clearInterval(heartbeat)
        remove()
      }
      // Lines that begin with a colon are comments to a client of server-sent events, so this and
      // the heartbeat send bytes without making an event.
      controller.enqueue(': hello\n\n')
      // Sends what happened after the client's position but before this connection; the listener
      // covers the rest.
      push()
    },
    // The arrow looks stop up when the client leaves; passing stop itself would hand over the
    // empty function from above.
    cancel: () => stop(),
  })
  // A response body has to consist of bytes, so the strings are encoded on their way out.
  return new Response(body.pipeThrough(new TextEncoderStream()), { headers: { 'Content-Type': 'text/event-stream' } })
}

export const eventRoutes: Routes = {
  'GET /api/v1/events': (call) => {
    // The oldest events come first, so a client with more to fetch asks again with the last
    // sequence it received.
    const events = eventsAfter(findStream(call), readNumber(call.url, 'afterSequence', 0))
    return success({ items: events.slice(0, readNumber(call.url, 'limit', PAGE_SIZE)) })
  },
  'GET /api/v1/events/stream': streamEvents,
}
