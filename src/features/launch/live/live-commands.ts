/*
 * Sends what a person does at a premiere to the server and turns each answer into a result. A
 * command is checked against a schema by its kind, posted under its premiere's path, and its
 * receipt is checked in turn; refused commands never reach the network, and failed requests come
 * back as values. Above this, an act sender gives each act a client id and remembers the id when
 * the act may have arrived, so that a repetition is not counted twice. That memory belongs to one
 * sender and is not shared with others.
 */
import * as v from 'valibot'
import { failureFacts, isWorthRetrying } from '@/api/api-client-error'
import { loadConsumerApiClient } from '@/api/load-consumer-api-client'
import type { RequestClient } from '@/api/request-client'
import { codePointLength } from '@/lib/code-points'
import { decodeOrNull, positiveInteger } from '@/lib/decode'
import type { Result } from '@/lib/result'
import { premierePath } from '../wire-rules'
import { exactStringOrNull, safeIdOrNull } from '@/lib/safe-id'
import { createLiveCommandClientId } from './live-command-values'
import { createUnansweredIds } from './unanswered-ids'

export type LiveCommandKind = 'applause' | 'moved' | 'dominate' | 'comment' | 'question' | 'flower'

/** What somebody does at a premiere, for all to hear. */
export interface LiveAct {
  premiereId: string
  kind: LiveCommandKind
  payload: Readonly<Record<string, unknown>>
}

export interface LiveCommand extends LiveAct {
  /** The server counts it once, however often it is sent. */
  clientEventId: string
}

/**
 * Counted in UTF-16 units of the trimmed text, so an emoji such as 🎬 takes two of the 500.
 */
export const MAX_COMMENT_LENGTH = 500
const LONGEST_CLIENT_ID = 128

const text = (isAllowed: (value: string) => boolean) =>
  v.custom<string>((value) => typeof value === 'string' && isAllowed(value))
const isComment = (content: string): boolean => content.trim().length > 0 && content.trim().length <= MAX_COMMENT_LENGTH

/**
 * Runs of white space count as one character and those at the ends as none: "  a  " has length 1
 * and is refused, "a   b" has 3 and passes. This only measures; the content itself is sent as it
 * was given.
 */
function isDominateMessage(content: string): boolean {
  const length = codePointLength(content.trim().replace(/\s+/g, ' '))
  return length >= 2 && length <= 60
}

/**
 * The premiere's id becomes part of a path, so it must be a safe id: "p 1" passes, "p1 " and
 * "p%41" don't.
 */
const common = {
  premiereId: text((id) => safeIdOrNull(id) !== null),
  clientEventId: text((id) => exactStringOrNull(id) !== null && id.length <= LONGEST_CLIENT_ID),
}
/**
 * `kind` chooses the one shape that is tried. Strict payloads refuse unknown keys, so applause
 * with `{ x: 1 }` fails; loose ones let further keys through, and these are sent along.
 */
export const liveCommandSchema = v.variant('kind', [
  v.object({ ...common, kind: v.picklist(['applause', 'moved']), payload: v.strictObject({}) }),
  v.object({ ...common, kind: v.literal('dominate'), payload: v.strictObject({ content: text(isDominateMessage) }) }),
  v.object({
    ...common,
    kind: v.picklist(['comment', 'question']),
    payload: v.looseObject({ content: text(isComment) }),
  }),
  v.object({ ...common, kind: v.literal('flower'), payload: v.looseObject({ flowerType: v.string() }) }),
])

export const liveReceiptSchema = v.object({
  eventId: text((id) => safeIdOrNull(id) !== null),
  kind: v.string(),
  /** Its place among all that has happened at this premiere. */
  sequence: positiveInteger,
})
export type LiveCommandReceipt = Readonly<v.InferOutput<typeof liveReceiptSchema>>

/**
 * The server's kinds carry a prefix: a "flower" must be answered by "premiere.flower". A receipt
 * for something else is treated like an unreadable one, as null.
 */
export function decodeLiveCommandReceipt(value: unknown, kind: LiveCommandKind): LiveCommandReceipt | null {
  const receipt = decodeOrNull(liveReceiptSchema, value)
  return receipt?.kind === `premiere.${kind}` ? receipt : null
}

export type LiveCommandResult = Result<LiveCommandReceipt, 'invalid' | 'decode' | 'admission-required' | 'network'>

export const INVALID_COMMAND: LiveCommandResult = {
  ok: false,
  kind: 'invalid',
  message: 'premiere_live_command_invalid',
}

export function createLiveCommandClient(client: Pick<RequestClient, 'request'>) {
  async function submitPremiereLiveCommand(command: LiveCommand): Promise<LiveCommandResult> {
    // `v.is` only answers yes or no and changes nothing, so what is sent below is the caller's own
    // command, untrimmed.
    if (!v.is(liveCommandSchema, command)) return INVALID_COMMAND
    const { premiereId, clientEventId, kind, payload } = command
    const body = JSON.stringify({ clientEventId, kind, payload })
    try {
      const path = premierePath(premiereId, 'live-events')
      const receipt = decodeLiveCommandReceipt((await client.request(path, { method: 'POST', body })).data, kind)
      if (receipt) return { ok: true, data: receipt }
      // The request itself succeeded, so the command may well have been taken; `mayHaveArrived`
      // counts this kind among those to repeat under the same id.
      return { ok: false, kind: 'decode', message: 'premiere_live_command_decode_failed' }
    } catch (error) {
      return failureOf(error)
    }
  }
  return { submitPremiereLiveCommand }
}

function failureOf(error: unknown): LiveCommandResult {
  const { status, serverCode } = failureFacts(error)
  // Both must match: a 403 with another code falls through to "network" and keeps its status.
  if (status === 403 && serverCode === 'premiere_admission_required') {
    return { ok: false, kind: 'admission-required', message: '检票后可参与互动', status }
  }
  const failure = { ok: false, kind: 'network', message: 'premiere_live_command_failed' } as const
  // The status is left out when no answer came. `mayHaveArrived` hands this result to
  // `isWorthRetrying`, which can so tell a lost connection from a 422.
  return typeof status === 'number' ? { ...failure, status } : failure
}

export const sendPremiereLiveCommand = async (command: LiveCommand): Promise<LiveCommandResult> =>
  createLiveCommandClient(await loadConsumerApiClient()).submitPremiereLiveCommand(command)

/** The server may have taken a command although its answer says nothing of it. */
export const mayHaveArrived = (result: LiveCommandResult): boolean =>
  !result.ok && (result.kind === 'decode' || (result.kind === 'network' && isWorthRetrying(result)))

/** What is done again because its answer was lost goes out under its first id. */
export function createActSender(submit: (command: LiveCommand) => Promise<LiveCommandResult>) {
  const unanswered = createUnansweredIds()
  return async ({ premiereId, kind, payload }: LiveAct): Promise<LiveCommandResult> => {
    // Two acts are the same if premiere, kind and payload give the same JSON, so the order of the
    // payload's keys matters.
    const act = JSON.stringify([premiereId, kind, payload])
    const clientEventId = unanswered.take(act, () => createLiveCommandClientId(premiereId, kind))
    const result = await submit({ premiereId, clientEventId, kind, payload })
    // The id has to be put back after each unclear answer, as `take` gives it away. After a
    // success or a clear refusal it is gone, and the same act done again counts as a new one.
    if (mayHaveArrived(result)) unanswered.keep(act, clientEventId)
    return result
  }
}
