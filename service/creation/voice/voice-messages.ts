/*
 * Serves voice messages: sending, looking up, retrying, deleting, adding the recording and playing
 * it. The sending routes share `answerSending`, which finds or creates the message and hands it to
 * `answerWhenDelivered`; that delivers at once if there is sound, and otherwise only says the
 * message was accepted. Sound that comes later arrives through the archive route, which starts the
 * delivery itself. Routes for a single message pass through `ofMessage`, which checks owner and
 * chat before the handler runs.
 */
import * as v from 'valibot'
import type { VoiceMessageInput } from '@/features/create/chat/voice/delivery/voice-message-records'
import { waveformSchema } from '@/features/create/chat/voice/waveform'
import { nonEmpty } from '@/lib/decode'
import { ADDRESS_MS, checkAddress, signMediaAddress } from '../../media-addresses'
import { shownMessages } from '../../mood'
import { Refusal, success } from '../../replies'
import type { Handler, Routes } from '../../router'
import { requirePoints, TURN_POINTS } from '../creation-points'
import { inChat, inCreation, requireChat, ROOT, type ChatCall, type CreationCall } from '../creation-call'
import { change, deliverVoice, noteMissingSound, showInHistory } from './deliver-voice'
import { hearFile } from './hearing'
import { voicesOf, type SpokenMessage } from './voice-world'

const MESSAGE = `${ROOT}/chats/:chatId/voice-messages/:voiceMessageId`
const ticket = v.optional(v.object({ attemptId: nonEmpty }))

/**
 * Unknown keys are dropped without a word, except in `creationDeliveryRef`, where a stray key
 * refuses the whole request.
 */
const sendingSchema = v.object({
  chatId: nonEmpty,
  clientRequestId: nonEmpty,
  voiceMessageId: nonEmpty,
  inputTicket: ticket,
  streamSessionId: v.optional(nonEmpty),
  creationDeliveryRef: v.optional(v.strictObject({ deliveryId: nonEmpty })),
  durationMs: v.optional(v.pipe(v.number(), v.gtValue(0))),
  waveform: v.optional(waveformSchema),
  mediaId: v.optional(nonEmpty),
})
type Sending = v.InferOutput<typeof sendingSchema>

function checked<Schema extends v.GenericSchema>(schema: Schema, body: unknown): v.InferOutput<Schema> {
  const result = v.safeParse(schema, body)
  if (!result.success) throw new Refusal(400, 'validation_error', v.summarize(result.issues))
  return result.output
}

/** Sound that this user has uploaded. */
function soundOf({ world, account }: CreationCall, mediaId: string): Uint8Array {
  const session = [...world.uploads.values()].find((one) => one.mediaId === mediaId)
  // An unknown id, somebody else's upload and one without any parts all end in the same 404, so
  // the answer doesn't tell them apart.
  const bytes = session?.ownerId === account.userId ? [...session.parts.values()].map((part) => part.bytes) : []
  if (bytes.length === 0) throw new Refusal(404, 'creation_voice_media_invalid')
  return Buffer.concat(bytes)
}

function startMessage(call: CreationCall, sending: Sending): SpokenMessage {
  const { chatId, clientRequestId, voiceMessageId, inputTicket, creationDeliveryRef, mediaId, waveform } = sending
  const createdAt = new Date().toISOString()
  const stream = voicesOf(call.world).streams.get(sending.streamSessionId ?? '')
  // An uploaded recording wins over a stream. A stream has sound only once it was finished, so a
  // message sent before that starts without any.
  const sound = mediaId ? hearFile(soundOf(call, mediaId)) : stream?.sound
  // A length that the client doesn't send is taken from the sound: 2.5 seconds become 2500.
  // Without sound it is 1, because a length has to be above 0.
  return {
    ownerId: call.account.userId,
    receivedAtMs: Date.now(),
    sound,
    status: {
      chatId,
      clientRequestId,
      voiceMessageId,
      deliveryRequestId: inputTicket?.attemptId ?? clientRequestId,
      deliveryRevision: 1,
      state: 'received',
      deliveryOutcome: 'pending',
      deliveryAttempted: false,
      mediaId: mediaId ?? null,
      archiveState: mediaId ? 'ready' : 'pending',
      archiveFailureCode: null,
      durationMs: sending.durationMs ?? Math.max(1, Math.round((sound?.seconds ?? 0) * 1000)),
      waveform: waveform ?? null,
      waveformState: waveform ? 'ready' : 'absent',
      transcript: '',
      userMessageEventId: null,
      failureCode: null,
      failureStage: null,
      createdAt,
      updatedAt: createdAt,
      ...(creationDeliveryRef && { creationDeliveryRef }),
    },
  }
}

/** The same attempt is the same message: its answer may have been lost. */
const answerSending: Handler<CreationCall> = async (call) => {
  const sending = checked(sendingSchema, call.body)
  const { messages } = voicesOf(call.world)
  const chat = requireChat(call, sending.chatId)
  const known = messages.get(sending.voiceMessageId)
  const attemptId = sending.inputTicket?.attemptId ?? sending.clientRequestId
  const intent = chat.intents.find((one) => one.attemptId === attemptId)
  // This check and the next spare a known message: a resend must get its answer even if its intent
  // was superseded or the points ran out since.
  if (!known && intent?.state === 'superseded') throw new Refusal(409, 'creation_input_superseded')
  if (!known) requirePoints(call.creation, chat.ownerId, TURN_POINTS)
  if (intent) intent.state = 'accepted'
  const message = known ?? startMessage(call, sending)
  // The client chooses the id, so it can hit a message of another user.
  if (message.ownerId !== call.account.userId) throw new Refusal(404, 'creation_voice_not_found')
  // Stored before delivery, so a message whose delivery fails can still be looked up and retried.
  messages.set(sending.voiceMessageId, message)
  return answerWhenDelivered({ ...call, chat }, message, known !== undefined)
}

async function answerWhenDelivered(call: ChatCall, message: SpokenMessage, isKnown: boolean): Promise<Response> {
  const { chat, world } = call
  // A known message is only reported, so a resend can't put the same words into the chat twice.
  if (message.status.state === 'received' && message.sound && !isKnown) {
    await deliverVoice({ ...call, voices: voicesOf(world) }, message)
  }
  // Still waiting for its sound, failed or deleted: none of these has an answer to show.
  if (message.status.state !== 'delivered') return success({ accepted: true })
  const { userMessageEventId } = message.status
  const messages = shownMessages(world, chat)
  const spoken = messages.find((one) => one.userMessageEventId === userMessageEventId)
  // Looked up by the event id, not by position. If no answer is among the shown messages, the
  // reply is empty and `readAloudRef` is left out.
  const answer = messages.find((one) => one.replyToUserMessageEventId === userMessageEventId)
  return success({
    voiceMessage: message.status,
    chat: {
      reply: answer?.text ?? '',
      userMessageEventId,
      messageSeq: spoken?.seq,
      replySeq: answer?.seq,
      lastSeq: messages.length,
      ...(answer && { readAloudRef: { kind: 'message', seq: answer.seq } }),
      ...message.outcome,
    },
    replayed: isKnown,
  })
}

type MessageCall = ChatCall & { message: SpokenMessage }

const ofMessage = (handler: Handler<MessageCall>): Handler =>
  inChat((call) => {
    const message = voicesOf(call.world).messages.get(decodeURIComponent(call.params.voiceMessageId ?? ''))
    const isOwn = message?.ownerId === call.account.userId && message.status.chatId === call.chat.chatId
    // A deleted message answers like one that was never there.
    if (!isOwn || message.status.state === 'deleted') throw new Refusal(404, 'creation_voice_not_found')
    // Must come before the handler, so that a lookup shows the timeout and a retry finds the
    // message failed.
    noteMissingSound(message)
    return handler({ ...call, message })
  })

const tell = ({ status }: SpokenMessage): Response =>
  success<{ voiceMessage: VoiceMessageInput }>({ voiceMessage: status })

const retry = ofMessage(async (call) => {
  const { message, body } = call
  const { inputTicket } = checked(v.object({ inputTicket: ticket }), body)
  // Only a failed message is started again; otherwise this reports how it stands, as a resend
  // would.
  if (message.status.state !== 'failed') return answerWhenDelivered(call, message, true)
  const isNext = { state: 'received', deliveryOutcome: 'pending', failureCode: null, failureStage: null } as const
  change(message, { ...isNext, retryAllowed: false, deliveryRequestId: inputTicket?.attemptId })
  // Starts the minute for missing sound anew. With the old time, the next request could fail the
  // message at once.
  message.receivedAtMs = Date.now()
  // Counts as not known, so sound that is already there is delivered now.
  return answerWhenDelivered(call, message, false)
})

export const voiceMessageRoutes: Routes = {
  [`POST ${ROOT}/voice-stream-commands`]: inCreation(answerSending),
  [`POST ${ROOT}/voice-message-commands`]: inCreation(answerSending),
  [`POST ${ROOT}/voice-messages`]: inCreation(answerSending),
  [`POST ${ROOT}/voice-messages/quote`]: inCreation(() =>
    success({ executable: true, reservedPoints: null, policyVersion: 1 }),
  ),

  [`GET ${MESSAGE}`]: ofMessage(({ message }) => tell(message)),
  [`POST ${MESSAGE}/retry-async`]: retry,
  [`POST ${MESSAGE}/retry`]: retry,
  [`DELETE ${MESSAGE}`]: ofMessage(({ message }) => {
    if (message.status.state === 'delivered') throw new Refusal(409, 'creation_voice_already_delivered')
    // The entry stays in the map, so a late resend of the same id finds it and isn't delivered.
    change(message, { state: 'deleted' })
    return success({})
  }),

  [`POST ${MESSAGE}/archive`]: ofMessage((call) => {
    const { message, chat, body } = call
    const { mediaId } = checked(v.object({ mediaId: nonEmpty }), body)
    // Set before `deliverVoice`, which reads the sound as soon as it is called.
    message.sound = hearFile(soundOf(call, mediaId))
    change(message, { mediaId, archiveState: 'ready' })
    // The words are in the chat already, so only the entry's voice details are renewed.
    if (message.status.state === 'delivered') showInHistory(chat, message)
    // Nobody waits for the answer here; a failure stands in the message's own state.
    else void deliverVoice({ ...call, voices: voicesOf(call.world) }, message).catch(() => undefined)
    // Although nobody awaits the delivery, it runs up to its pause first, so this already shows
    // `delivered` or `failed`.
    return tell(message)
  }),

  [`GET ${MESSAGE}/audio-url`]: ofMessage(({ message }) => {
    const { mediaId } = message.status
    if (!mediaId) throw new Refusal(409, 'creation_voice_media_not_ready')
    return success({ audioUrl: signMediaAddress(`/voices/${mediaId}`, Date.now() + ADDRESS_MS) })
  }),
  'GET /media/voices/:mediaId': ({ url, world, params }) => {
    // No user is known on this route, so the address itself has to pass before any upload is
    // looked up.
    checkAddress(url)
    const session = [...world.uploads.values()].find(({ mediaId }) => mediaId === params.mediaId)
    if (!session) throw new Refusal(404, 'not_found')
    const bytes = Buffer.concat([...session.parts.values()].map((part) => part.bytes))
    const headers = { 'Access-Control-Allow-Origin': '*', 'Content-Type': session.file.mimeType }
    return new Response(bytes, { headers })
  },
}
