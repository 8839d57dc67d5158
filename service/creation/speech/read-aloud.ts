/*
 * Turns a message of a chat into sound: requireText finds the text that the body refers to, speak
 * makes a WAV of it, and addSound keeps that on the world under a random id. One route answers
 * with a single address for the whole text. The streaming one makes a file for each sentence and
 * sends the addresses as server-sent events while it works. The bytes themselves are fetched from
 * the media route, which reads the same map.
 */
import { randomUUID } from 'node:crypto'
import { setTimeout as pause } from 'node:timers/promises'
import * as v from 'valibot'
import { readAloudRefSchema, type ReadAloudRef } from '@/features/create/chat/api/chat-records'
import type { ReadAloudSegment } from '@/features/create/chat/speech/read-aloud-events'
import { ADDRESS_MS, checkAddress, signMediaAddress } from '../../media-addresses'
import { Refusal, success } from '../../replies'
import type { Routes } from '../../router'
import type { World } from '../../world'
import { WELCOME } from '../chats'
import { inChat, inCreation, ROOT, type ChatCall } from '../creation-call'
import type { Chat } from '../creation-world'
import { speak } from './speak'

/**
 * Waited before each sentence and scaled by the pace: at pace 1, three sentences take 900 ms of
 * waiting in all.
 */
const MAKING_MS = 300

// Kept with the world that it belongs to, which outlives an edit of these modules.
interface WithSpeech {
  speech?: Map<string, Uint8Array<ArrayBuffer>>
}

function speechOf(world: World): Map<string, Uint8Array<ArrayBuffer>> {
  const holder: World & WithSpeech = world
  return (holder.speech ??= new Map())
}

/**
 * The default end is worked out at each call, so asking again for the same sound gives an address
 * with a full term.
 */
export const soundAddress = (mediaId: string, untilMs = Date.now() + ADDRESS_MS): string =>
  signMediaAddress(`/creation-speech/${mediaId}.wav`, untilMs)

/** Gives the id by which the file can be heard. */
export function addSound(world: World, file: Uint8Array<ArrayBuffer>): string {
  const mediaId = randomUUID()
  speechOf(world).set(mediaId, file)
  return mediaId
}

function findText({ messages }: Chat, ref: ReadAloudRef): string | undefined {
  if (ref.kind === 'welcome') return WELCOME
  // Undefined makes requireText answer 404, just as for a seq that no message has.
  if (ref.kind === 'creation_delivery') return undefined
  return messages.find(({ seq }) => seq === ref.seq)?.text
}

function requireText({ chat, body }: ChatCall): string {
  const ref = v.safeParse(readAloudRefSchema, body)
  if (!ref.success) throw new Refusal(400, 'validation_error', ref.issues[0].message)
  const text = findText(chat, ref.output)
  // Blank text counts as missing, so there is always something to split or speak after this.
  if (!text?.trim()) throw new Refusal(404, 'creation_tts_source_not_found')
  return text
}

/** A sentence is heard while the next one is made. */
async function* tellSegments(world: World, text: string, pace: number): AsyncGenerator<string> {
  // A sentence needs at least one letter or digit and takes its closing marks and quotes along:
  // '你好。走吧！”' gives '你好。' and '走吧！”'. Text made of marks alone has no match and is read as one
  // piece, so the total is at least 1.
  const sentences = text.match(/[^。！？\n]*[\p{L}\p{N}][^。！？\n]*[。！？”’]*/gu) ?? [text]
  const total = sentences.length
  for (const [index, sentence] of sentences.entries()) {
    await pause(MAKING_MS * pace)
    const mediaId = addSound(world, speak(sentence))
    const audio = { mediaId, audioUrl: soundAddress(mediaId), mimeType: 'audio/wav' } as const
    const segment: ReadAloudSegment = { index, total, ...audio }
    yield `event: segment\ndata: ${JSON.stringify(segment)}\n\n`
  }
  // The empty line at the end of each event is what tells the client that the event is complete.
  yield `event: complete\ndata: ${JSON.stringify({ total })}\n\n`
}

function streamOf(events: AsyncGenerator<string>): ReadableStream<Uint8Array> {
  const encoder = new TextEncoder()
  return new ReadableStream({
    // Runs when the stream has room for more, so sentences are made at the rate at which they are
    // read, not all at once.
    async pull(controller) {
      const { value, done } = await events.next()
      if (done) controller.close()
      else controller.enqueue(encoder.encode(value))
    },
    // Ends the generator when the listener leaves; a sentence already in the making is finished,
    // but no further one is started.
    cancel: () => void events.return(undefined),
  })
}

export const speechRoutes: Routes = {
  [`GET ${ROOT}/tts/capability`]: inCreation(() => success({ available: true, voiceKey: 'local' })),
  [`POST ${ROOT}/chats/:chatId/read-aloud/stream`]: inChat((call) => {
    // requireText runs here at once, while the generator waits for its first pull. A refusal
    // therefore still goes out as an ordinary error and not in the middle of a stream.
    const events = tellSegments(call.world, requireText(call), call.creation.pace)
    return new Response(streamOf(events), { headers: { 'Content-Type': 'text/event-stream' } })
  }),
  [`POST ${ROOT}/chats/:chatId/read-aloud`]: inChat((call) =>
    success({ state: 'ready', audioUrl: soundAddress(addSound(call.world, speak(requireText(call)))) }),
  ),
  [`GET ${ROOT}/tts/audio/:mediaId/access`]: inCreation(({ world, params: { mediaId = '' } }) => {
    if (!speechOf(world).has(mediaId)) throw new Refusal(404, 'creation_tts_media_not_found')
    return success({ audioUrl: soundAddress(mediaId) })
  }),
  'GET /media/creation-speech/:mediaId.wav': ({ url, world, params }) => {
    checkAddress(url)
    const file = speechOf(world).get(params.mediaId ?? '')
    if (!file) throw new Refusal(404, 'not_found')
    const headers = { 'Access-Control-Allow-Origin': '*', 'Content-Type': 'audio/wav', 'Cache-Control': 'no-store' }
    return new Response(file, { headers })
  },
}
