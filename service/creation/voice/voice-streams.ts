/*
 * Receives a recording over a socket while it is being made. A session is opened by POST first;
 * the socket then collects its pieces until a `finish` message says how many pieces and bytes were
 * sent. If both agree with what arrived, the stream gets its `sound`, which a voice message can
 * pick up by the session's id.
 */
import { setTimeout as pause } from 'node:timers/promises'
import * as v from 'valibot'
import { nonEmpty } from '@/lib/decode'
import { Refusal, success } from '../../replies'
import type { Handler, Routes } from '../../router'
import type { SocketCall, SocketRoutes } from '../../sockets'
import { inCreation, requireChat, ROOT, type CreationCall } from '../creation-call'
import { hearPcm } from './hearing'
import { voicesOf, type VoiceStream } from './voice-world'

const STREAM = `${ROOT}/voice-streams/:sessionId`
const PIECE_HEADER_BYTES = 4
const streamSchema = v.object({
  sessionId: nonEmpty,
  voiceMessageId: nonEmpty,
  clientRequestId: nonEmpty,
  chatId: nonEmpty,
})
const finishSchema = v.object({ type: v.literal('finish'), lastSequence: v.number(), pcmBytes: v.number() })

const endStream: Handler<CreationCall> = ({ world, params }) => {
  voicesOf(world).streams.delete(decodeURIComponent(params.sessionId ?? ''))
  return success({})
}

export const voiceStreamRoutes: Routes = {
  [`POST ${ROOT}/voice-streams`]: inCreation((call) => {
    const order = v.safeParse(streamSchema, call.body)
    if (!order.success) throw new Refusal(400, 'validation_error', order.issues[0].message)
    const { sessionId, chatId } = order.output
    requireChat(call, chatId)
    // Opening the same session again replaces it, with whatever it had collected.
    voicesOf(call.world).streams.set(sessionId, { sessionId, ownerId: call.account.userId, pieces: [] })
    return success({ state: 'created' })
  }),
  [`DELETE ${STREAM}`]: inCreation(endStream),
  [`POST ${STREAM}/abort`]: inCreation(endStream),
}

export const voiceSockets: SocketRoutes = { [`${STREAM}/audio`]: listenToStream }

/** Takes sound in numbered pieces, and says at the end that all of it was heard. */
async function listenToStream({ world, account, params, socket }: SocketCall): Promise<void> {
  const voices = voicesOf(world)
  const sessionId = decodeURIComponent(params.sessionId ?? '')
  const stream = voices.streams.get(sessionId)
  // An unknown session has no owner and is closed here too.
  if (stream?.ownerId !== account.userId) return socket.close()
  const fault = voices.streamFaults.shift()
  // The socket stays open, but no `ready` comes and no piece is taken.
  if (fault === 'silent') return
  const tell = (type: string, more = {}): void => socket.send(JSON.stringify({ type, sessionId, ...more }))
  // Listening starts before `ready` is told, so a piece sent straight after it isn't missed.
  socket.onMessage((message) => {
    if (typeof message !== 'string') {
      // The first four bytes hold the piece's number, big-endian and counted from 1: with two
      // pieces here, the next must say 3.
      const isNext = Buffer.from(message).readUInt32BE(0) === stream.pieces.length + 1
      stream.pieces.push(message.subarray(PIECE_HEADER_BYTES))
      if (!isNext || fault === 'close') socket.close()
      return
    }
    const pcmBytes = finish(stream, message)
    if (pcmBytes === undefined) socket.close()
    else if (fault !== 'no-final') tell('final', { pcmBytes, timings: {} })
  })
  await pause(20)
  tell('ready')
}

/** Gives how much was heard; nothing when that isn't what was sent. */
function finish(stream: VoiceStream, message: string): number | undefined {
  const pcm = Buffer.concat(stream.pieces)
  const order = v.safeParse(finishSchema, JSON.parse(message))
  // Headers don't count. Three pieces of 3204 bytes make 9600 bytes of sound, which is 0.3 seconds
  // at 16,000 samples of two bytes.
  const isWhole = order.success && order.output.pcmBytes === pcm.length
  if (!isWhole || order.output.lastSequence !== stream.pieces.length) return undefined
  stream.sound = hearPcm(pcm)
  // Only the measured sound is kept; the bytes are let go.
  stream.pieces = []
  return pcm.length
}
