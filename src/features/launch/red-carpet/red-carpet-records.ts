/*
 * Holds the limits and shapes of red carpet data and decodes the server's answers against them.
 * Each decoder runs an unknown value through a valibot schema and throws if it doesn't fit, so
 * code behind it can also rely on the rules between fields.
 */
import * as v from 'valibot'
import { decode } from '@/lib/decode'

export const MAX_PHOTO_BYTES = 8_388_608
export const CONSENT_VERSION = 'red-carpet-v1'

/**
 * The stages of a job follow this order, and its length is the number of photos a succeeded job
 * must have.
 */
export const RED_CARPET_ANGLES = ['left', 'front', 'right'] as const

/** Taken as it is or not at all. */
export const identifierText = v.pipe(
  v.string(),
  v.minLength(1),
  v.check((text) => text === text.trim()),
)

/**
 * Takes a full http or https address or a path with one leading slash. "//elsewhere/a.svg" is
 * refused, because two slashes would name another host.
 */
const mediaFields = { mediaId: identifierText, url: v.pipe(identifierText, v.regex(/^(https?:\/\/|\/(?!\/))/)) }
const outputSchema = v.object({ ...mediaFields, angle: v.picklist(RED_CARPET_ANGLES) })

export const redCarpetCapabilitySchema = v.object({
  enabled: v.boolean(),
  payer: v.literal('platform'),
  consentVersion: v.literal(CONSENT_VERSION),
  /** A job needs no ticket. */
  diagnosticsAllowed: v.boolean(),
  maxInputBytes: v.pipe(v.number(), v.safeInteger(), v.minValue(1), v.maxValue(MAX_PHOTO_BYTES)),
})
export type RedCarpetCapability = v.InferOutput<typeof redCarpetCapabilitySchema>

/**
 * A job may have fewer photos on its way, but no side twice. Success needs all three and the stage
 * `completed`; the reverse isn't demanded, so `completed` passes with other statuses too.
 */
export const redCarpetJobSchema = v.pipe(
  v.object({
    jobId: identifierText,
    /** `unknown`: the server itself can't tell. */
    status: v.picklist(['uploading', 'queued', 'running', 'succeeded', 'failed', 'unknown', 'cancelled', 'expired']),
    /** What is being made: the styled portrait first, then the photo from each side. */
    stage: v.picklist(['look', ...RED_CARPET_ANGLES, 'completed']),
    look: v.nullable(v.object(mediaFields)),
    outputs: v.pipe(
      v.array(outputSchema),
      v.check((outputs) => new Set(outputs.map(({ angle }) => angle)).size === outputs.length),
    ),
    payer: v.literal('platform'),
    failureMessage: v.nullable(v.string()),
    errorCode: v.nullable(v.string()),
  }),
  v.check(
    ({ status, stage, outputs }) =>
      status !== 'succeeded' || (outputs.length === RED_CARPET_ANGLES.length && stage === 'completed'),
  ),
)
export type RedCarpetJob = v.InferOutput<typeof redCarpetJobSchema>

export const decodeRedCarpetCapability = (value: unknown): RedCarpetCapability =>
  decode(redCarpetCapabilitySchema, value)
export const decodeRedCarpetJob = (value: unknown): RedCarpetJob => decode(redCarpetJobSchema, value)

/**
 * `unknown` is left out: such a job may still turn out either way.
 */
const FINAL: readonly RedCarpetJob['status'][] = ['succeeded', 'failed', 'cancelled', 'expired']
export const isFinalJob = ({ status }: RedCarpetJob): boolean => FINAL.includes(status)

/** The ticket that somebody walks the carpet with. */
export interface RedCarpetGenerationContext {
  premiereId: string
  ticketId: string
}
