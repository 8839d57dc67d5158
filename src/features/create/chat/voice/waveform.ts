import * as v from 'valibot'
import { decodeOrNull } from '@/lib/decode'

export const waveformSchema = v.object({
  version: v.pipe(v.number(), v.integer(), v.minValue(1)),
  values: v.pipe(v.array(v.pipe(v.number(), v.minValue(0), v.maxValue(1))), v.length(40)),
})

/** How loud a recording is, in forty steps from its start to its end. */
export type Waveform = v.InferOutput<typeof waveformSchema>

const STEPS = 40

/** The loudest of each fortieth of a recording. Nothing when nothing was measured. */
export function downsampleWaveform(levels: readonly number[]): Waveform | undefined {
  if (levels.length === 0) return undefined
  const values = Array.from({ length: STEPS }, (_, step) => {
    const from = Math.floor((step * levels.length) / STEPS)
    const to = Math.max(from + 1, Math.floor(((step + 1) * levels.length) / STEPS))
    const loudest = Math.max(...levels.slice(from, to).map((level) => (Number.isFinite(level) ? level : 0)))
    return Math.min(1, Math.max(0, loudest))
  })
  return { version: 1, values }
}

export const decodeWaveform = (value: unknown): Waveform | null => decodeOrNull(waveformSchema, value)
