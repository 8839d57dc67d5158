import * as v from 'valibot'
import { decode } from '@/lib/decode'

const snapshotSchema = v.object({
  takeId: v.string(),
  ownerId: v.string(),
  frames: v.array(v.object({ sequence: v.number(), base64: v.string() })),
  error: v.optional(v.unknown()),
  amplitude: v.optional(v.number(), 0),
  /** Some of the sound was lost on its way to the app. The file has all of it. */
  overflow: v.optional(v.boolean(), false),
  stopped: v.optional(v.boolean(), false),
  filePath: v.optional(v.string(), ''),
  sha256: v.optional(v.string(), ''),
  pcmBytes: v.optional(v.number(), 0),
  durationMs: v.optional(v.number()),
  firstFrameElapsedMs: v.optional(v.number()),
})

/** What the phone's recorder has to say since it was asked last. */
export type TakeSnapshot = v.InferOutput<typeof snapshotSchema>

interface TakeOwner {
  ownerId: string
  voiceMessageId: string
}

/** Fails when the recorder has failed, or speaks of another take. A take that broke off is good as far as it goes. */
export function readSnapshot(json: string, { ownerId, voiceMessageId }: TakeOwner): TakeSnapshot {
  const snapshot = decode(snapshotSchema, JSON.parse(json))
  const isOwn = snapshot.takeId === voiceMessageId && snapshot.ownerId === ownerId
  const hasFile = snapshot.stopped && snapshot.filePath !== '' && snapshot.sha256 !== ''
  if (!isOwn || (snapshot.error && !hasFile)) throw new Error('recording_snapshot_invalid')
  if (snapshot.stopped && !hasFile) throw new Error('recording_original_missing')
  return snapshot
}
