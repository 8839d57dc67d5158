import type * as v from 'valibot'

/** A refusal that the router turns into the reply every client knows: `{ error: { code, message } }`. */
export class Refusal extends Error {
  constructor(
    readonly status: number,
    readonly code: string,
    message: string = code,
    readonly headers: Record<string, string> = {},
    /** What is wrong with which field. */
    readonly fieldErrors?: readonly object[],
    /** The order that stands in the way. */
    readonly details?: { orderId: string },
  ) {
    super(message)
  }
}

/** What the app's own schema takes. Name it at `success`, so that a wrong reply does not compile. */
export type Reply<Schema extends v.GenericSchema> = v.InferInput<Schema>

export const success = <Data>(data: Data, headers: Record<string, string> = {}): Response =>
  Response.json({ data }, { headers })

export const refused = ({ status, code, message, headers, fieldErrors, details }: Refusal): Response =>
  Response.json({ error: { code, message, fieldErrors, details } }, { status, headers })
