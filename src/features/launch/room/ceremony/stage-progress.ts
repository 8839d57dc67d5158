/*
 * Keeps in storage how far each speech was heard, so that somebody who comes back can go on from
 * there. The whole list lives under one key, and a write reads it, puts the changed scope in front
 * and stores it again. Reading checks each entry and then each speech by itself, because stored
 * data may be old or broken. A failing storage reads as an empty list, and a failed write is
 * swallowed.
 */
import * as v from 'valibot'
import { decodeOrNull } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { ageMs } from '@/platform/clock'
import { storage } from '@/platform/storage'
import { CEREMONY_KINDS, CEREMONY_MOTIONS, type CeremonyKind } from './ceremony-phases'

export const STAGE_PROGRESS_KEY = 'lumo-premiere-stage-progress-v1'
const KEPT_MS = 15 * 60_000
const ENTRIES = 8

const progressSchema = v.object({
  kind: v.picklist(CEREMONY_KINDS),
  itemId: v.string(),
  motion: v.picklist(CEREMONY_MOTIONS),
  positionSeconds: v.pipe(v.number(), v.finite(), v.minValue(0)),
  /** Until then the speech can be asked for again with the token. */
  expiresAt: v.nullable(v.string()),
  token: v.nullable(v.string()),
})
/** How far somebody has heard a speech. */
export type CeremonyProgress = Readonly<v.InferOutput<typeof progressSchema>>
export type StageProgress = Readonly<Partial<Record<CeremonyKind, CeremonyProgress>>>

const entrySchema = v.object({
  scope: v.string(),
  keepUntilMs: v.pipe(v.number(), v.finite()),
  value: v.optional(v.unknown()),
})
export type StageProgressEntry = v.InferOutput<typeof entrySchema>

/** Newest first. */
export function readStageProgressEntries(): StageProgressEntry[] {
  const stored = readStored()
  if (!Array.isArray(stored)) return []
  return stored.flatMap((value) => {
    const entry = decodeOrNull(entrySchema, value)
    // Taking KEPT_MS off again gives the moment of writing, so an entry is dropped once it is
    // fifteen minutes old.
    return entry && ageMs(entry.keepUntilMs - KEPT_MS) < KEPT_MS ? [entry] : []
  })
}

function readStored(): unknown {
  try {
    return storage.get(STAGE_PROGRESS_KEY)
  } catch {
    return undefined
  }
}

/** What can't be read of one speech costs nothing of the other. */
export function readStageProgress(scope: string): StageProgress {
  const value = readStageProgressEntries().find((entry) => entry.scope === scope)?.value
  const progress: Partial<Record<CeremonyKind, CeremonyProgress>> = {}
  for (const kind of CEREMONY_KINDS) {
    const known = isObjectRecord(value) && decodeOrNull(progressSchema, value[kind])
    // A record stored under the wrong kind is ignored, as if nothing had been heard.
    if (known && known.kind === kind) progress[kind] = known
  }
  return progress
}

export function writeStageProgress(scope: string, value: StageProgress): void {
  const others = readStageProgressEntries().filter((entry) => entry.scope !== scope)
  // The written scope moves to the front with fifteen new minutes, so a ninth scope pushes out the
  // one written longest ago.
  const entries = [{ scope, keepUntilMs: Date.now() + KEPT_MS, value }, ...others].slice(0, ENTRIES)
  try {
    storage.set(STAGE_PROGRESS_KEY, entries)
  } catch {
    // The speech then begins anew after a return.
  }
}
