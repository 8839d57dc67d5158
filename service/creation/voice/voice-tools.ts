import * as v from 'valibot'
import { Refusal, success } from '../../replies'
import type { Routes } from '../../router'
import { STREAM_FAULTS, voicesOf } from './voice-world'

const orderSchema = v.strictObject({
  /** What the next speakers say, one after the other. Without it, the length of a recording decides. */
  texts: v.optional(v.array(v.string())),
  /** The next streams say nothing, close after the first sound, or never say that they have heard all. */
  streamFaults: v.optional(v.array(v.picklist(STREAM_FAULTS))),
})

export const voiceTools: Routes = {
  'GET /dev/voice': ({ world }) => {
    const { messages, streams } = voicesOf(world)
    const heard = [...streams.values()].map(({ sessionId, sound }) => ({ sessionId, sound }))
    return success({ messages: [...messages.values()].map(({ status }) => status), streams: heard })
  },
  'POST /dev/voice': ({ world, body }) => {
    const order = v.safeParse(orderSchema, body)
    if (!order.success) throw new Refusal(400, 'validation_error', order.issues[0].message)
    const voices = voicesOf(world)
    voices.nextTexts.push(...(order.output.texts ?? []))
    voices.streamFaults.push(...(order.output.streamFaults ?? []))
    return success({})
  },
}
