import * as v from 'valibot'
import { decodeOrNull, wholeNumber } from '@/lib/decode'

const materialCountSchema = v.object({ total: wholeNumber, scenes: wholeNumber })

/** What has been gathered from a message of the user for the story. */
export type MaterialCount = v.InferOutput<typeof materialCountSchema>

export const decodeMaterialCount = (value: unknown): MaterialCount | null => decodeOrNull(materialCountSchema, value)

export const materialCountLabel = ({ total, scenes }: MaterialCount): string =>
  `已沉淀 ${total} 条素材 · 场景 ${scenes}`
