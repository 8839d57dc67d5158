// @vitest-environment node
import { randomUUID } from 'node:crypto'
import { expect, it } from 'vitest'
import { createDanmakuTransport } from '@/features/consume/danmaku/danmaku-transport'
import type { DanmakuItem } from '@/features/consume/danmaku/danmaku-records'
import { answer } from './index'

/** The app's own transport, signed in at a back end of its own. */
async function openService() {
  // The object is shared by all requests of this service and filled in later. The random world id
  // keeps one service apart from the next.
  const headers: Record<string, string> = { 'x-service-world': randomUUID() }
  const send = async (path: string, options: RequestInit = {}) => {
    const body = options.body && { 'content-type': 'application/json' }
    const request = new Request(`http://localhost${path}`, { ...options, headers: { ...headers, ...body } })
    return answer(request, { isLocal: true })
  }
  // Unwraps the data of a reply and turns an error reply into a thrown error that carries its
  // code.
  const ask = async (path: string, options?: RequestInit) => {
    const { data, error } = (await (await send(path, options)).json()) as { data: unknown; error?: { code: string } }
    if (error) throw new Error(error.code)
    return data
  }
  const { refreshToken } = (await ask('/dev/sign-in?as=xiaoman')) as { refreshToken: string }
  const session = { refreshToken, clientChannel: 'native' }
  const tokens = await ask('/api/v1/auth/refresh', { method: 'POST', body: JSON.stringify(session) })
  // Requests before this point go out unsigned. As send reads the shared headers each time, those
  // after it, including the transport's, carry the token.
  headers.Authorization = `Bearer ${(tokens as { accessToken: string }).accessToken}`
  const transport = createDanmakuTransport({
    client: {
      request: async (path, { method, body } = {}) => {
        const data = await ask(path, { method, body })
        // A fixed status of 200 will do, because ask has already thrown if the reply held an
        // error.
        return { data, status: 200, requestId: '', headers: { get: () => null } }
      },
    },
  })
  return { ask, send, transport }
}

const episode = { releaseId: 'r1', episodeId: 'e1' }
type Transport = Awaited<ReturnType<typeof openService>>['transport']

async function readAll(transport: Transport, fromMs = 0, toMs = 600_000) {
  const items: DanmakuItem[] = []
  let cursor: string | null = null
  do {
    // The type is written out because the cursor passed in comes from the previous page, and the
    // compiler cannot infer a type that depends on itself.
    const page: Awaited<ReturnType<Transport['history']>> = await transport.history({
      ...episode,
      fromMs,
      toMs,
      cursor,
    })
    items.push(...page.items)
    cursor = page.nextCursor
  } while (cursor)
  return items
}

it('has the same lively danmaku for a video after every restart', async () => {
  const items = await readAll((await openService()).transport)
  // The second service has a world of its own, so equal items must come from the video's key and
  // not from kept state.
  expect(await readAll((await openService()).transport)).toEqual(items)
  // Distinct ids also show that no item was given on two pages.
  expect(new Set(items.map(({ danmakuId }) => danmakuId)).size).toBe(items.length)
  expect(items.length).toBeGreaterThan(200)
  // Array.from counts code points, so an emoji such as 😭 counts as one, just as in the pattern
  // that checks sent messages.
  expect(items.every(({ content }) => content && Array.from(content).length <= 40)).toBe(true)
  expect(new Set(items.map(({ actorRole }) => actorRole))).toEqual(new Set(['audience', 'creator']))
})

it('gives back what was sent: once, in the history, the events and the stream', async () => {
  const { transport, send, ask } = await openService()
  // This position is taken before anything is sent, so a subscription that starts from it has to
  // deliver both messages.
  const { realtime } = await transport.history({ ...episode, fromMs: 0, toMs: 1000, cursor: null })
  // Opened ahead of the sending, so the messages reach it while it is open.
  const stream = await send(`/api/v1/events/stream?${new URLSearchParams({ streamId: realtime.streamId })}`)
  const position = { kind: 'episode', playbackMs: 77 } as const
  const own = { ...episode, clientMessageId: 'cm-1', position, content: '我来了' }
  const { item } = await transport.sendVod(own)
  // Repeating the same clientMessageId returns the first item and adds none.
  expect(await transport.sendVod(own)).toEqual({ danmakuId: item.danmakuId, item, deduplicated: true })
  await ask('/dev/danmaku', { method: 'POST', body: JSON.stringify({ ...episode, playbackMs: 78, content: '我也是' }) })

  // Sample remarks start at 400 ms, so the window from 77 to 78 holds just the two messages sent
  // here.
  expect((await readAll(transport, 77, 78)).map(({ content }) => content)).toEqual(['我来了', '我也是'])
  const heard = await new Promise((resolve) => {
    // The callback below uses stop, so it must not run before subscribe has returned.
    const stop = transport.subscribe({
      cursor: realtime,
      // A lost connection resolves to a text, so the comparison fails at once and the test does
      // not hang.
      onDisconnect: () => resolve('disconnected'),
      onEvents(events) {
        stop()
        resolve(events.map((event) => `${event.sequence} ${event.item?.content}`))
      },
    })
  })
  expect(heard).toEqual(['1 我来了', '2 我也是'])

  const reader = stream.body?.pipeThrough(new TextDecoderStream()).getReader()
  let streamed = ''
  // A chunk may hold part of an event or several, so the text is gathered until the second message
  // has appeared.
  while (!streamed.includes('我也是')) streamed += (await reader?.read())?.value
  await reader?.cancel()
  expect(streamed.match(/"sequence":\d/g)).toEqual(['"sequence":1', '"sequence":2'])
})

it('remembers whether somebody wants danmaku', async () => {
  const { transport } = await openService()
  expect(await transport.getPreference()).toEqual({ enabled: true, revision: 0, updatedAt: null })
  await transport.putPreference(false)
  // The first choice moves the revision from 0 to 1.
  expect(await transport.getPreference()).toMatchObject({ enabled: false, revision: 1 })
})
