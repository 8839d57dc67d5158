/*
 * Turns input that doesn't fit into a refusal with 400, for valibot schemas as well as for
 * decoders that throw.
 */
import * as v from 'valibot'
import { Refusal } from '../replies'

export function checked<Schema extends v.GenericSchema>(schema: Schema, body: unknown): v.InferOutput<Schema> {
  const result = v.safeParse(schema, body)
  if (!result.success) throw new Refusal(400, 'validation_error', v.summarize(result.issues))
  return result.output
}

/** Reads a record as the app does. */
export function decoded<Value>(decode: (body: unknown) => Value, body: unknown): Value {
  try {
    return decode(body)
  } catch (error) {
    // Something thrown that isn't an Error has no message to pass on.
    throw new Refusal(400, 'validation_error', error instanceof Error ? error.message : '')
  }
}
