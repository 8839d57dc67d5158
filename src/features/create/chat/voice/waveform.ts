import * as v from 'valibot'
import { decodeOrNull } from '@/lib/decode'

export const waveformSchema = v.object({
  version: v.pipe(v.number(), v.integer(), v.minValue(1)),
  values: v.pipe(v.array(v.pipe(v.number(), v.minValue(0), v.maxValue(1))), v.length(40)),
})

/** How loud a recording is, in forty steps from its start to its end. */
export type Waveform = v.InferOutput<typeof waveformSchema>

export const decodeWaveform = (value: unknown): Waveform | null => decodeOrNull(waveformSchema, value)
