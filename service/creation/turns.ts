/*
 * Runs a typed chat turn in memory and streams its answer as server-sent events. `startTurn`
 * stores the message and the turn, then leaves `write` running in the background; `tell` adds each
 * event to the turn's list and wakes the listeners. `streamTurn` plays that list from where its
 * reader stands, so a reader can join late or come back. A turn leaves `pending` once, and its
 * state must change before its last event is told, because a stream decides whether to close when
 * that event wakes it.
 */
import { randomUUID } from 'node:crypto'
import { setTimeout as pause } from 'node:timers/promises'
import { createListeners } from '@/lib/listeners'
import { Refusal } from '../replies'
import { requirePoints, TURN_POINTS } from './creation-points'
import type { Chat, ChatMessage, CreationWorld, Turn, TurnFault } from './creation-world'
import type { MessageOrder, StoryReply } from './stories/story-reply'
import { answerMessage } from './stories/story-turns'

const TOOL_AFTER_MS = 500
const FIRST_TEXT_AFTER_MS = 500
const BREATH_MS = 260
const BLANK: StoryReply = { text: '', receipt: () => ({}) }
const EVENTS_BEFORE_A_FAULT = 4

/** The same request is the same turn: its answer may have been lost. */
export function startTurn(
  creation: CreationWorld,
  chat: Chat,
  order: MessageOrder & { clientRequestId: string },
): Turn {
  const { clientRequestId, text } = order
  const known = chat.turns.get(clientRequestId)
  // Returns before points are checked or a fault is taken, so a resend uses up neither and adds no
  // second message.
  if (known) return known
  requirePoints(creation, chat.ownerId, TURN_POINTS)
  const fault = creation.faults.shift()
  // Thrown before anything is stored, so the same `clientRequestId` can start a fresh turn
  // afterwards.
  if (fault === 'refuse') throw new Refusal(503, 'creation_chat_unavailable', '创作服务暂时不可用')
  const message: ChatMessage = {
    seq: chat.messages.length + 1,
    role: 'user',
    text,
    createdAt: new Date().toISOString(),
    userMessageEventId: randomUUID(),
    inputAttemptId: clientRequestId,
    clientRequestId,
  }
  chat.messages.push(message)
  // `Array.from` splits by code points, so cutting at 12 can't halve an emoji's surrogate pair.
  chat.title ||= Array.from(text).slice(0, 12).join('')
  for (const intent of chat.intents) if (intent.attemptId === clientRequestId) intent.state = 'accepted'
  const turn: Turn = {
    clientRequestId,
    message,
    state: 'pending',
    hasStarted: false,
    events: [],
    listeners: createListeners(),
    streamFault: fault === 'cut' || fault === 'silent' ? fault : undefined,
  }
  chat.turns.set(clientRequestId, turn)
  // Runs at once up to its first await. With `fail-before-start` there is none, so the turn has
  // already failed when it is returned.
  void write(creation, chat, turn, order, fault)
  return turn
}

function tell(turn: Turn, name: string, data: object, times = 1): void {
  const event = `event: creation.${name}\ndata: ${JSON.stringify(data)}\n\n`
  for (let time = 0; time < times; time += 1) turn.events.push(event)
  turn.listeners.tell()
}

/** Writes the reply as a person would: a thought, a first word, then a few characters at a time. */
async function write(
  creation: CreationWorld,
  chat: Chat,
  turn: Turn,
  order: MessageOrder,
  fault?: TurnFault,
): Promise<void> {
  const wait = (durationMs: number): Promise<void> => pause(durationMs * creation.pace)
  if (fault === 'fail-before-start') {
    // Nobody has heard it, so it isn't a part of the talk.
    chat.messages.splice(chat.messages.indexOf(turn.message), 1)
    // Comes after the removal, so that `lastSeq` in the error no longer counts the message.
    return fail(chat, turn)
  }
  turn.hasStarted = true
  await wait(TOOL_AFTER_MS)
  tell(turn, 'tool', { name: 'story_ingest' })
  await wait(FIRST_TEXT_AFTER_MS)
  if (fault === 'fail') return fail(chat, turn)
  // The whole answer exists before its first piece is told. `fail` has returned by now, so a
  // failed turn never reaches `answerMessage`.
  const answer = fault === 'blank' ? BLANK : answerMessage(creation, chat, order)
  const { text } = answer
  const seq = chat.messages.length + 1
  for (const piece of cutForWriting(text)) {
    tell(turn, 'chunk', { seq, text: piece })
    // The pause comes from the character itself, so the same text keeps the same rhythm. A lone
    // line break has code 10: 70 % 50 is 20, so it waits 40 + 20 + 260 = 320 ms, times the pace.
    await wait(40 + ((piece.charCodeAt(0) * 7) % 50) + (/[。？\n]$/.test(piece) ? BREATH_MS : 0))
  }
  finish(creation, chat, turn, answer, fault === 'second-done' ? 2 : 1)
}

/** Pieces of two to five characters that end where a breath would be taken. */
function cutForWriting(text: string): string[] {
  return text.match(/[^。？\n]{1,4}[。？\n]?|[。？\n]/gu) ?? []
}

function finish(creation: CreationWorld, chat: Chat, turn: Turn, { text, receipt }: StoryReply, times: number): void {
  const { userMessageEventId, seq: messageSeq } = turn.message
  const parts = splitReply(creation, text)
  const replies = parts.map((part, index) => {
    const answer: ChatMessage = {
      seq: chat.messages.length + 1 + index,
      role: 'assistant',
      text: part,
      createdAt: new Date().toISOString(),
      replyToUserMessageEventId: userMessageEventId,
    }
    return answer
  })
  chat.messages.push(...replies)
  const lastSeq = chat.messages.length
  // Undefined for a blank answer, which then has no `readAloudRef`.
  const replySeq = replies[0]?.seq
  const items = replies.map(({ seq, role, text: part, createdAt }) => ({
    seq,
    role,
    text: part,
    createdAt,
    replyToUserMessageEventId: userMessageEventId,
    readAloudRef: { kind: 'message', seq },
  }))
  // The story's own receipt is spread last, so its fields win over those of the same name.
  turn.receipt = {
    reply: text,
    replySeq,
    lastSeq,
    userMessageEventId,
    messageSeq,
    ...(replySeq && { readAloudRef: { kind: 'message', seq: replySeq } }),
    ...(items.length > 1 && { replyItems: items }),
    ...receipt(replies.at(-1)),
  }
  turn.state = 'succeeded'
  tell(turn, 'done', turn.receipt, times)
}

function splitReply(creation: CreationWorld, text: string): string[] {
  if (!text) return []
  // The count is spent by one answer; a blank one has returned above and leaves it for the next.
  const count = creation.replyItemsToCome
  creation.replyItemsToCome = 0
  const sentences = text.match(/[^。？]+[。？]?/gu) ?? [text]
  if (count < 2 || sentences.length < 2) return [text]
  // Rounded up, so there may be fewer parts than asked for, but not more: five sentences for two
  // parts give 3 and 2, four for three parts give 2 and 2.
  const size = Math.ceil(sentences.length / count)
  return Array.from({ length: Math.ceil(sentences.length / size) }, (_, index) =>
    sentences.slice(index * size, (index + 1) * size).join(''),
  )
}

function fail(chat: Chat, turn: Turn): void {
  turn.state = 'failed'
  const lastSeq = chat.messages.length
  tell(turn, 'error', { error: 'creation_chat_turn_failed', terminal: true, lastSeq })
}

/** Tells a turn from its beginning, and goes on as it is written. One that has ended only says how. */
export function streamTurn(turn: Turn): Response {
  const isOver = (): boolean => turn.state !== 'pending'
  const { streamFault: fault } = turn
  // Only the first stream of a turn breaks; whoever connects again gets it whole.
  delete turn.streamFault
  // Of twelve events in an ended turn, reading starts at index 11, the last.
  let told = isOver() ? turn.events.length - 1 : 0
  let stop = (): void => undefined
  const body = new ReadableStream<string>({
    start(controller) {
      const push = (): void => {
        for (const event of turn.events.slice(told)) controller.enqueue(event)
        told = turn.events.length
        const isBroken = fault !== undefined && told > EVENTS_BEFORE_A_FAULT
        if (!isBroken && !isOver()) return
        // Unsubscribes first, since a later push into a closed stream would throw.
        stop()
        if (!isBroken) controller.close()
        else if (fault === 'cut') controller.error(new Error('The connection was cut'))
      }
      // Set before the first `push`, which may already need `stop` when the turn is over.
      stop = turn.listeners.add(push)
      push()
    },
    cancel: () => stop(),
  })
  return new Response(body.pipeThrough(new TextEncoderStream()), { headers: { 'Content-Type': 'text/event-stream' } })
}
