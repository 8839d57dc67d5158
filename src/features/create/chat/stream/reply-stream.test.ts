/*
 * Runs replies from a scripted request through the mounted bridge component to the handlers, and
 * compares what was heard. Before each test a fresh app, a signed-in user and a chat screen are
 * set up; `openStream` then waits until a request is out or something is heard. Tests write to
 * entries of `ScriptedRequest.sent`, which stand in the order of sending. What they write arrives
 * in a later task, so `settle` must come before the record is read.
 */
import { mount, type VueWrapper } from '@vue/test-utils'
import { defineComponent, h } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getConsumerApiClient, getConsumerSession } from '@/api/consumer-auth'
import { copies } from '@/api/own-changes'
import { pause } from '@/lib/pause'
import { providePage } from '@/platform/page-host/use-page'
import { accessTokenOf, openAccountApp, signInAs, type AccountApp } from '../../../../../tests/support/account-app'
import CreateChatSseBridge from './CreateChatSseBridge.vue'
import { openReadAloudStream } from '../speech/read-aloud-stream'
import { openReplyStream } from './open-reply-stream'
import type { ChatStreamError } from './reply-stream-types'

/** A request whose answer the test writes. */
class ScriptedRequest {
  /**
   * A request joins the list when it is sent, not when it is made. The list outlives a test, so
   * `afterEach` has to empty it.
   */
  static readonly sent: ScriptedRequest[] = []
  url = ''
  headers: Record<string, string> = {}
  body?: string
  responseText = ''
  status = 0
  isAborted = false
  onprogress?: () => void
  onload?: () => void
  onerror?: () => void

  open(_method: string, url: string): void {
    this.url = url
  }
  setRequestHeader(name: string, value: string): void {
    this.headers[name] = value
  }
  send(body?: string): void {
    this.body = body
    ScriptedRequest.sent.push(this)
  }
  /**
   * Only notes the call and tells no handler, so a test can see which connections were dropped.
   */
  abort(): void {
    this.isAborted = true
  }
  write(text: string): void {
    // The text grows as in a browser, since the bridge cuts off what it has already passed on. It
    // must be added before the handler runs.
    this.responseText += text
    this.onprogress?.()
  }
  end(status = 200): void {
    // The bridge reads the status inside `onload`, so it has to be set first.
    this.status = status
    this.onload?.()
  }
}

const STREAM_PATH = '/api/v1/creation/chats/c1/messages/stream?clientRequestId=r1&afterSeq=0&autoRead=0'
const REFRESH = '/api/v1/auth/refresh'

let app: AccountApp
let refresh: () => object
const screens: VueWrapper[] = []

beforeEach(() => {
  refresh = () => ({ data: { accessToken: `${accessTokenOf('ana')}2`, refreshToken: 'next' } })
  // Looks `refresh` up at each request, so that a test can replace the answer after the app is
  // open.
  app = openAccountApp({ [REFRESH]: () => refresh() })
  vi.stubGlobal('XMLHttpRequest', ScriptedRequest)
  signInAs('ana')
  openChatScreen()
})
afterEach(() => {
  // `splice(0)` empties the list while it hands out the screens, those opened in the middle of a
  // test included.
  for (const screen of screens.splice(0)) screen.unmount()
  ScriptedRequest.sent.length = 0
  app.close()
})

function openChatScreen(): void {
  const page = { id: 1, route: 'pages/create/create-entry', fullPath: '', options: {} }
  const Page = defineComponent(() => {
    providePage(page)
    return () => h(CreateChatSseBridge)
  })
  screens.push(mount(Page))
}

/** Deliveries between a page and its view take a task or two. */
const settle = () => new Promise((resolve) => setTimeout(resolve, 10))

async function openStream(autoRead = false) {
  const heard: string[] = []
  const errors: ChatStreamError[] = []
  const sentBefore = ScriptedRequest.sent.length
  const stream = openReplyStream(
    { streamPath: STREAM_PATH, autoRead },
    {
      onChunk: ({ text }) => heard.push(text),
      onTool: ({ name }) => heard.push(`tool ${name}`),
      // Shows the reply when there is one and the number otherwise: 'done 好' here, but 'done 2'
      // for an empty reply.
      onDone: ({ reply, lastSeq }) => heard.push(`done ${reply || lastSeq}`),
      onTtsReady: () => heard.push('speech'),
      onTtsError: () => heard.push('no speech'),
      onError(error) {
        heard.push(`error ${error.error}`)
        errors.push(error)
      },
    },
  )
  // Either a new request or a word to the handlers ends the wait, since a stream that can't open
  // sends nothing. With one request sent before, the sum must reach 2.
  await vi.waitFor(() => expect(ScriptedRequest.sent.length + heard.length).toBeGreaterThan(sentBefore))
  return { stream, heard, errors }
}

const event = (name: string, data: object): string => `event: creation.${name}\ndata: ${JSON.stringify(data)}\n\n`
const chunk = (text: string): string => event('chunk', { seq: 2, text })
const done = event('done', { reply: '好', lastSeq: 2 })
const speech = event('tts-ready', {})

// Each piece is one write, and the request then ends with status 200. In the case of two ends the
// second one fails the order, so the chunk behind it is dropped. In the last case the reply is
// done but `autoRead` still waits for speech, so the end of the response is an error.
it.each<[what: string, pieces: string[], heard: string[], autoRead?: boolean]>([
  [
    'a whole reply',
    [event('tool', { name: 'read' }), chunk('后') + chunk('来'), done],
    ['tool read', '后', '来', 'done 好'],
  ],
  ['an event cut in many places', (chunk('外婆') + done).split(''), ['外婆', 'done 好']],
  ['an end without a blank line', [chunk('后'), done.trim()], ['后', 'done 好']],
  ['lines that end with CR LF', [(chunk('后') + done).replaceAll('\n', '\r\n')], ['后', 'done 好']],
  [
    'an event without a name, which keeps the last one',
    [chunk('后'), 'data: {"text":"来"}\n\n', done],
    ['后', '来', 'done 好'],
  ],
  ['data on two lines', ['event:creation.chunk\ndata:   {"text":\ndata:"后"}\n\n', done], ['后', 'done 好']],
  ['data that is no JSON', ['event: creation.chunk\ndata: oops\n\n', done], ['done 好']],
  ['comments and unknown events', [': ping\n\n', event('other', {}), done], ['done 好']],
  ['text after the end', [done, chunk('还有')], ['done 好', '还有']],
  ['two ends', [done, done, chunk('还有')], ['done 好', 'error stream_protocol_invalid']],
  ['speech before the end', [speech, done], ['error stream_protocol_invalid']],
  ['no end', [chunk('后')], ['后', 'error stream_ended_before_terminal_event']],
  ['an error of the server', [event('error', { error: 'failed', terminal: true }), done], ['error failed']],
  ['speech that was asked for', [done, speech], ['done 好', 'speech'], true],
  ['speech that never came', [done], ['done 好', 'error stream_ended_before_terminal_event'], true],
])('reads %s', async (_what, pieces, expected, autoRead) => {
  const { heard } = await openStream(autoRead)
  const [request] = ScriptedRequest.sent
  for (const piece of pieces) request?.write(piece)
  request?.end()
  await settle()
  expect(heard).toEqual(expected)
})

// The stream notes a change of the user's own when text arrives, and a read that follows has to
// wait until the copies have caught up.
it('lets reads wait for what a reply has changed, where copies lag behind', async () => {
  copies.lagMs = 200
  await openStream()
  ScriptedRequest.sent[0]?.write(done)
  await settle()
  const read = getConsumerApiClient()
    .request(REFRESH)
    .then(() => 'read')
  // After 100 ms of a lag of 200 ms the read must still be waiting, so the pause wins the race and
  // gives undefined.
  expect(await Promise.race([read, pause(100)])).toBeUndefined()
  expect(await read).toBe('read')
  // The lag belongs to an imported object and would slow the tests that follow.
  copies.lagMs = 0
})

it('begins anew with a fresh token when the old one is refused, and gives up when that is refused too', async () => {
  const { heard, errors } = await openStream()
  ScriptedRequest.sent[0]?.end(401)
  // The second request goes out only after the refresh has been answered, which takes longer than
  // one task.
  await vi.waitFor(() => expect(ScriptedRequest.sent).toHaveLength(2))
  expect(ScriptedRequest.sent.map(({ headers }) => headers.Authorization)).toEqual([
    `Bearer ${accessTokenOf('ana')}`,
    `Bearer ${accessTokenOf('ana')}2`,
  ])
  // Text that came before the refusal is still heard, ahead of the error.
  ScriptedRequest.sent[1]?.write(chunk('后来'))
  ScriptedRequest.sent[1]?.end(401)
  await settle()
  expect(heard).toEqual(['后来', 'error HTTP 401'])
  expect(errors).toMatchObject([{ status: 401, authRecoveryFailed: true }])
  // The second refusal must not lead to another refresh.
  expect(app.sent.filter(({ path }) => path === REFRESH)).toHaveLength(1)
})

it('does not refresh the session for a page that is hidden', async () => {
  // An answer that never comes keeps the recovery open until the page is hidden.
  refresh = () => new Promise(() => undefined)
  const { stream, errors } = await openStream()
  ScriptedRequest.sent[0]?.end(401)
  await settle()
  stream.suspendReconnect()
  // No `settle` before this: the error has to be told within the call itself.
  expect(errors).toEqual([{ error: 'stream_auth_recovery_suspended', authRecoveryFailed: true }])
})

// The first four cases end in one error. Signing out or changing the account expects silence, as
// the reply no longer concerns whoever is there.
it.each<[what: string, happens: () => void, heard: string[]]>([
  ['the connection breaks', () => ScriptedRequest.sent[0]?.onerror?.(), ['error stream_transport_error']],
  ['the server refuses', () => ScriptedRequest.sent[0]?.end(503), ['error HTTP 503']],
  ['another chat screen takes over', openChatScreen, ['error sse_bridge_detached']],
  ['the chat screen closes', () => screens[0]?.unmount(), ['error sse_bridge_detached']],
  ['the user signs out', () => getConsumerSession().clearSession(), []],
  ['somebody else signs in', () => signInAs('ben'), []],
])('tells once when %s, and nothing afterwards', async (_what, happens, expected) => {
  const { heard } = await openStream()
  happens()
  await settle()
  // A late text and a late end, neither of which may reach the handlers.
  ScriptedRequest.sent[0]?.write(chunk('迟了') + done)
  await settle()
  expect(heard).toEqual(expected)
})

it('reads several replies side by side, and drops the connection of a closed one', async () => {
  // Opened one after the other, so that the first request belongs to the first stream.
  const [first, second] = [await openStream(), await openStream()]
  first.stream.close()
  await settle()
  expect(ScriptedRequest.sent.map(({ isAborted }) => isAborted)).toEqual([true, false])
  ScriptedRequest.sent[1]?.write(chunk('后来'))
  await settle()
  // Closing is silent: the first stream hears no error, and the second goes on as before.
  expect([first.heard, second.heard]).toEqual([[], ['后来']])
})

it('says at once that nobody is signed in, or that no chat screen is there', async () => {
  screens[0]?.unmount()
  expect((await openStream()).heard).toEqual(['error sse_bridge_unavailable'])
  // The chat screen is still gone here, but the missing sign-in is what is told.
  getConsumerSession().clearSession()
  expect((await openStream()).errors).toEqual([{ error: 'HTTP 401', status: 401, authRecoveryFailed: true }])
})

it('has a message read aloud with a fresh token, and silences the one before', async () => {
  const heard: string[] = []
  const ending = new AbortController()
  const read = async (seq: number, chatId?: string): Promise<void> => {
    const callbacks = {
      onSegment: () => undefined,
      onComplete: () => heard.push(`all of ${seq}`),
      onError: ({ code, status }: { code: string; status?: number }) => heard.push(`${code} ${status}`),
    }
    const target = { kind: 'message', seq, chatId } as const
    openReadAloudStream({ chatId: 'c1', target, requestId: `read-${seq}` }, callbacks, ending.signal)
    await settle()
  }
  // Both messages share one signal, and the second one takes the place of the first without a word
  // to its callbacks.
  await read(3)
  await read(5, 'older chat')
  ScriptedRequest.sent[1]?.end(401)
  await vi.waitFor(() => expect(ScriptedRequest.sent).toHaveLength(3))
  // The requests are that for message 3, the refused one for message 5, and its repetition with
  // the new token.
  const [first, , again] = ScriptedRequest.sent
  expect(first?.isAborted).toBe(true)
  // The chat named in the target wins over 'c1' and is encoded into the path. It stays out of the
  // body, and the request keeps its ID when it is repeated.
  expect(again).toMatchObject({
    url: expect.stringMatching(/\/chats\/older%20chat\/read-aloud\/stream$/),
    headers: { Authorization: `Bearer ${accessTokenOf('ana')}2`, 'X-Request-ID': 'read-5' },
    body: '{"kind":"message","seq":5}',
  })
  again?.end(503)
  await settle()
  expect(heard).toEqual(['network_error 503'])

  await read(7)
  // Ending by the signal drops the connection and adds nothing to what was heard, which stays at
  // the one error.
  ending.abort()
  await settle()
  expect([ScriptedRequest.sent.at(-1)?.isAborted, heard.length]).toEqual([true, 1])
})
