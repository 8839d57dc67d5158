import { isObjectRecord } from '@/lib/object-record'
import { parseJson } from '@/lib/parse-json'
import { settleWithin } from '@/lib/settle-within'

/** A piece of sound as the recorder hands it out. */
export interface VoiceFrame {
  /** 1, 2, 3 … */
  sequence: number
  base64: string
}

/** What the server has heard, and how long it took. */
export interface FinalRecord {
  sessionId: string
  pcmBytes: number
  [timing: string]: unknown
}

export interface VoiceStreamSocket {
  /** Settles once the message has left. */
  send(message: string | Uint8Array<ArrayBuffer>): Promise<void>
  close(): void
}

export interface VoiceStreamPorts {
  sessionId: string
  /** Registers the stream. True when the server takes it. */
  create(): Promise<boolean>
  connect(listener: { onText(text: string): void; onEnd(): void }): VoiceStreamSocket
  /** Tells the server that the stream isn't wanted, or can't go on. */
  terminate(reason: 'cancel' | 'abort'): Promise<unknown>
  decode(base64: string): Uint8Array
  isActive(): boolean
  onFinal(record: FinalRecord): void
}

/** Sends a take while it is spoken. It never fails for its owner: the recording itself is what counts. */
export interface VoiceStream {
  push(frames: readonly VoiceFrame[]): void
  /** No more frames come; together they have this many bytes. */
  finish(pcmBytes: number): void
  cancel(): void
  /** The recorder has lost some of the sound. */
  abandon(): void
}

const READY_WITHIN_MS = 12_000
const SENT_WITHIN_MS = 8000
const FINAL_WITHIN_MS = 22_000
const MAX_WAITING_FRAMES = 50
const MAX_FRAME_BYTES = 6400
const SEQUENCE_BYTES = 4

export function openVoiceStream(ports: VoiceStreamPorts): VoiceStream {
  const { sessionId, isActive } = ports
  const waiting: VoiceFrame[] = []
  let state: 'open' | 'final' | 'cancelled' | 'failed' = 'open'
  let socket: VoiceStreamSocket | undefined
  let isCreated = false
  let isReady = false
  let isSending = false
  let isFinishSent = false
  let pushed = 0
  let sent = { sequence: 0, bytes: 0 }
  let expectedBytes: number | undefined
  let deadline: ReturnType<typeof setTimeout> | undefined

  const isOpen = (): boolean => state === 'open'
  const fail = (): void => end('failed')
  const failAfter = (limitMs: number): void => {
    clearTimeout(deadline)
    deadline = setTimeout(fail, limitMs)
  }

  function end(next: 'cancelled' | 'failed'): void {
    if (state === next || state === 'final' || state === 'cancelled') return
    state = next
    waiting.length = 0
    clearTimeout(deadline)
    const close = (): void => socket?.close()
    if (next === 'cancelled' && isCreated) return void ports.terminate('cancel').then(close, close)
    close()
    tellServer()
  }

  /** A stream that the server has never taken needs no end. */
  function tellServer(): void {
    if (isCreated) ports.terminate(state === 'cancelled' ? 'cancel' : 'abort').catch(() => undefined)
  }

  async function start(): Promise<void> {
    const isTaken = await ports.create()
    isCreated = true
    if (!isOpen()) return tellServer()
    if (!isTaken || !isActive()) return fail()
    socket = ports.connect({ onText: receive, onEnd: () => isOpen() && fail() })
  }

  function receive(text: string): void {
    if (!isOpen()) return
    const message = parse(text)
    if (message?.sessionId !== sessionId) return fail()
    if (message.type === 'ready') {
      isReady = true
      clearTimeout(deadline)
      void sendWaiting()
    } else if (message.type === 'final' && isFinishSent && message.pcmBytes === expectedBytes) {
      state = 'final'
      clearTimeout(deadline)
      const timings = isObjectRecord(message.timings) ? message.timings : {}
      ports.onFinal({ ...timings, sessionId, pcmBytes: sent.bytes })
    } else fail()
  }

  /** One at a time, each after the server's end has taken the one before. What comes meanwhile is sent along. */
  async function sendWaiting(): Promise<void> {
    if (!isReady || !isOpen() || isSending || !socket) return
    isSending = true
    try {
      for (let frame = waiting.shift(); frame; frame = waiting.shift()) await sendFrame(socket, frame)
      if (isOpen() && expectedBytes !== undefined && !isFinishSent) await sendFinish(socket)
    } catch {
      fail()
    } finally {
      isSending = false
    }
  }

  const deliver = (to: VoiceStreamSocket, message: string | Uint8Array<ArrayBuffer>): Promise<void> =>
    settleWithin(to.send(message), SENT_WITHIN_MS, () => new Error('voice_stream_send_timeout'))

  async function sendFrame(to: VoiceStreamSocket, { sequence, base64 }: VoiceFrame): Promise<void> {
    if (!isActive()) throw new Error('voice_stream_inactive')
    const pcm = ports.decode(base64)
    if (pcm.length === 0 || pcm.length > MAX_FRAME_BYTES || pcm.length % 2 === 1) throw new Error('voice_frame_invalid')
    const message = new Uint8Array(SEQUENCE_BYTES + pcm.length)
    new DataView(message.buffer).setUint32(0, sequence)
    message.set(pcm, SEQUENCE_BYTES)
    await deliver(to, message)
    sent = { sequence, bytes: sent.bytes + pcm.length }
  }

  async function sendFinish(to: VoiceStreamSocket): Promise<void> {
    if (expectedBytes !== sent.bytes || sent.sequence === 0) throw new Error('voice_stream_incomplete')
    isFinishSent = true
    clearTimeout(deadline)
    await deliver(to, JSON.stringify({ type: 'finish', lastSequence: sent.sequence, pcmBytes: sent.bytes }))
    if (isOpen()) failAfter(FINAL_WITHIN_MS)
  }

  failAfter(READY_WITHIN_MS)
  start().catch(fail)

  return {
    push(frames) {
      for (const frame of frames) {
        if (!isOpen()) return
        const isNext = frame.sequence === pushed + 1 && expectedBytes === undefined
        if (!isNext || waiting.length >= MAX_WAITING_FRAMES) return fail()
        pushed = frame.sequence
        waiting.push(frame)
      }
      void sendWaiting()
    },
    finish(pcmBytes) {
      expectedBytes ??= pcmBytes
      void sendWaiting()
    },
    cancel: () => end('cancelled'),
    abandon: fail,
  }
}

function parse(text: string): Record<string, unknown> | undefined {
  const message = parseJson(text)
  return isObjectRecord(message) ? message : undefined
}
