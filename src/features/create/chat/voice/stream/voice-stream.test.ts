/*
 * Runs openVoiceStream against a scripted server under fake timers and checks what that server is
 * told, in order. openStream supplies the ports and appends whatever reaches the server to one
 * list, told, while take, say and lose play the server's part. A scenario goes through take, which
 * lets the line open, and then say('ready'), which lets waiting frames leave.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openVoiceStream, type VoiceFrame } from './voice-stream'

// The stream starts its twelve-second timer as soon as it is opened, so the fake clock must be in
// place before openStream runs.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const frame = (sequence: number, bytes = 4): VoiceFrame => ({ sequence, base64: 'x'.repeat(bytes) })

/** A server that listens, and everything that it is told. */
function openStream() {
  const told: string[] = []
  const server = { isCreated: true, isActive: true, takes: true }
  const final = vi.fn()
  let answer: (isTaken: boolean) => void = () => undefined
  let listener: Parameters<Parameters<typeof openVoiceStream>[0]['connect']>[0] | undefined
  const stream = openVoiceStream({
    sessionId: 's1',
    create: () => new Promise((resolve) => (answer = resolve)),
    connect(own) {
      listener = own
      told.push('connect')
      return {
        async send(message) {
          // A send that never settles holds up the queue until the stream's own eight-second limit
          // ends it.
          if (!server.takes) await new Promise(() => undefined)
          const isText = typeof message === 'string'
          // A frame is noted as its sequence number and its sound bytes without the four-byte
          // header: frame(3, 6400) becomes "3:6400".
          told.push(isText ? message : `${new DataView(message.buffer).getUint32(0)}:${message.length - 4}`)
        },
        close: () => void told.push('close'),
      }
    },
    terminate: async (reason) => void told.push(reason),
    decode: (text) => new Uint8Array(text.length),
    isActive: () => server.isActive,
    onFinal: final,
  })
  // Even with 0 ms this lets pending promises run, which the stream's asynchronous steps need
  // before told can be checked.
  const pass = (durationMs = 0) => vi.advanceTimersByTimeAsync(durationMs)
  return {
    stream,
    told,
    final,
    server,
    pass,
    async take(isTaken = true) {
      answer(isTaken)
      await pass()
    },
    async say(type: string, more = {}) {
      listener?.onText(JSON.stringify({ type, sessionId: 's1', ...more }))
      await pass()
    },
    lose: () => listener?.onEnd(),
  }
}

it('sends a take in its order, and is heard to its end', async () => {
  const { stream, told, final, pass, take, say } = openStream()
  stream.push([frame(1), frame(2)])
  await take()
  await say('ready')
  stream.push([frame(3, 6400)])
  // 4 + 4 + 6400 bytes make 6408; any other total would end the stream as incomplete.
  stream.finish(6408)
  await pass()
  expect(told).toEqual(['connect', '1:4', '2:4', '3:6400', '{"type":"finish","lastSequence":3,"pcmBytes":6408}'])
  await say('final', { pcmBytes: 6408, timings: { heardMs: 12 } })
  expect(final).toHaveBeenCalledWith({ sessionId: 's1', pcmBytes: 6408, heardMs: 12 })
  stream.cancel()
  expect(told).toHaveLength(5)
})

type Opened = ReturnType<typeof openStream>

it.each<[string, (opened: Opened) => unknown]>([
  ['a frame is missing', ({ stream }) => stream.push([frame(1), frame(2), frame(4)])],
  ['a frame is too long', ({ stream }) => stream.push([frame(1, 6401)])],
  ['a frame is half', ({ stream }) => stream.push([frame(1, 3)])],
  ['there was no sound', ({ stream }) => stream.finish(0)],
  ['sound is missing', ({ stream }) => (stream.push([frame(1)]), stream.finish(8))],
  ['the recorder gives up', ({ stream }) => stream.abandon()],
  ['the line breaks', ({ lose }) => lose()],
  ['the server talks of another take', ({ say }) => say('ready', { sessionId: 's2' })],
  ['the page is left', ({ server, stream }) => ((server.isActive = false), stream.push([frame(1)]))],
  [
    'nothing leaves the phone',
    ({ server, stream, pass }) => ((server.takes = false), stream.push([frame(1)]), pass(8000)),
  ],
  ['nobody says that all was heard', ({ stream, pass }) => (stream.push([frame(1)]), stream.finish(4), pass(22_000))],
])('gives up when %s', async (_name, happen) => {
  const opened = openStream()
  await opened.take()
  await opened.say('ready')
  await happen(opened)
  await opened.pass()
  // Some cases send frames or a finish first, so just the last two entries are compared: the line
  // closes before the server hears of the abort.
  expect(opened.told.slice(-2)).toEqual(['close', 'abort'])
})

it('keeps fifty frames for a server that is not ready, and waits twelve seconds for it', async () => {
  const { stream, told, take, pass } = openStream()
  await take()
  stream.push(Array.from({ length: 50 }, (_, index) => frame(index + 1)))
  await pass(11_999)
  expect(told).toEqual(['connect'])
  await pass(1)
  expect(told).toEqual(['connect', 'close', 'abort'])
  const full = openStream()
  await full.take()
  // The 51st frame finds fifty waiting and fails the stream within push itself, so no time has to
  // pass before the check.
  full.stream.push(Array.from({ length: 51 }, (_, index) => frame(index + 1)))
  expect(full.told).toEqual(['connect', 'close', 'abort'])
})

it('opens no line for a take that was cancelled, and tells the server', async () => {
  const { stream, told, take } = openStream()
  stream.cancel()
  expect(told).toEqual([])
  // The server can be told of the cancel once it has answered create, and no connect comes before
  // it.
  await take()
  expect(told).toEqual(['cancel'])
})
