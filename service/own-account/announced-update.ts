/*
 * Describes an announced app update once, as a schema that checks it at run time and as the type
 * derived from it.
 */
import * as v from 'valibot'

/**
 * The key must be there, but may be null.
 */
const text = v.nullable(v.string())
export const updateSchema = v.object({
  hasUpdate: v.literal(true),
  latestVersion: v.string(),
  latestVersionCode: v.pipe(v.number(), v.integer(), v.minValue(1)),
  forceUpdate: v.boolean(),
  updateType: v.picklist(['wgt', 'full']),
  title: text,
  changelog: text,
  fileSize: text,
  wgtUrl: v.optional(v.string()),
  md5: v.optional(v.string()),
  downloadUrl: v.optional(v.string()),
  nativeMinVersionCode: v.optional(v.number()),
  nativeMaxVersionCode: v.optional(v.number()),
})
export type AnnouncedUpdate = v.InferOutput<typeof updateSchema>
