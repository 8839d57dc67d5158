import * as v from 'valibot'
import { decodeOrNull, filled, lenient, lenientOrNull } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'

const MODES = ['turn', 'background', 'resume'] as const

const safeInteger = v.pipe(v.number(), v.safeInteger())
const shortfallSchema = v.object({
  availablePoints: lenientOrNull(safeInteger),
  requiredPoints: v.pipe(safeInteger, v.minValue(0)),
  /** "gt": the balance must exceed the requirement; "gte": it must reach it. */
  comparison: v.picklist(['gt', 'gte']),
  mode: v.fallback(v.optional(v.picklist(MODES), 'turn'), 'turn'),
  startIntentId: lenient(filled),
})

/** How many points a step needs that the account doesn't have. */
export type PointsShortfall = v.InferOutput<typeof shortfallSchema>

/** Takes a failed request, or what a reply says about missing points. Null when no points are missing. */
export function decodePointsShortfall(
  source: unknown,
  { requireExplicitMode = false }: { requireExplicitMode?: boolean } = {},
): PointsShortfall | null {
  const missing = pointsEntryOf(source)
  if (!isObjectRecord(missing)) return null
  if (requireExplicitMode && !MODES.some((mode) => mode === missing.mode)) return null
  return decodeOrNull(shortfallSchema, missing)
}

function pointsEntryOf(source: unknown): unknown {
  const fieldErrors = isObjectRecord(source) ? source.fieldErrors : undefined
  if (!Array.isArray(fieldErrors)) return source
  return fieldErrors.find((entry) => isObjectRecord(entry) && entry.field === 'points')
}

const REFUSALS: readonly unknown[] = ['insufficient_available', 'creation_points_required']

/** True when the server has refused a request for lack of points. */
export const isPointsInsufficientError = (error: unknown): boolean =>
  isObjectRecord(error) && error.status === 422 && REFUSALS.includes(error.serverCode)
