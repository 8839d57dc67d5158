/*
 * Checks a premiere's program, and the item that is on now, with Valibot schemas. `itemWith`
 * builds the schema of an item: its type decides whether media fields must be there, must be
 * absent or may be either. The program list uses it bare, while the current item adds its place in
 * time and, for credits and curtain calls, ceremony content. Lazy schemas look at the type first
 * and then run a single branch, so errors come from the branch that fits.
 */
import * as v from 'valibot'
import {
  decodeAt,
  filledField,
  openRecord,
  strictInstantField,
  textOrNullField,
  wholeNumberField,
} from '@/lib/decode-at'
import { isObjectRecord } from '@/lib/object-record'
import { itemMediaOf } from './program-items'

const commonFields = {
  programItemId: filledField,
  type: filledField,
  durationSeconds: wholeNumberField(0),
  sequence: wholeNumberField(1),
  revision: wholeNumberField(1),
}
const mediaFields = { mediaId: filledField, mediaGeneration: wholeNumberField(1), deliveryId: filledField }
/**
 * Passes only when the key is missing or undefined; null is refused as well.
 */
const absent = v.optional(v.never(' must be absent for ceremony items'))
const withoutMedia = { mediaId: absent, mediaGeneration: absent, deliveryId: absent }

/**
 * A key counts even if its value is null or undefined.
 */
const hasMediaKeys = (item: object): boolean => Object.keys(mediaFields).some((key) => key in item)

/**
 * Compares strictly: `mediaGeneration: null` makes half a film, while a missing `deliveryId`
 * beside a good `mediaId` doesn't and is left to `mediaItem` to report.
 */
const isHalfFilm = (item: Record<string, unknown>): boolean =>
  hasMediaKeys(item) && (item.mediaId === '' || item.mediaGeneration === null || item.deliveryId === null)

function itemWith<Fields extends v.ObjectEntries>(fields: Fields) {
  const ceremonyItem = openRecord({ ...commonFields, ...withoutMedia, ...fields })
  const mediaItem = openRecord({ ...commonFields, ...mediaFields, ...fields })
  // Accepts anything and then fails, so half a film gets one fixed message. Its `never` output
  // adds nothing to the item's type.
  const halfFilm = v.pipe(
    v.custom<never>(() => true),
    v.check(() => false, '.mediaId must be absent for ceremony items'),
  )
  return v.lazy<typeof ceremonyItem | typeof mediaItem | typeof halfFilm>((item) => {
    // Not an object, so there is no type to read; any branch would do to report that.
    if (!isObjectRecord(item)) return mediaItem
    // A type that isn't a string takes the strictest way, the same as a kind that the app doesn't
    // know.
    const media = typeof item.type === 'string' ? itemMediaOf(item.type) : 'always'
    if (media !== 'maybe') return media === 'never' ? ceremonyItem : mediaItem
    // Has to come before the next line, where the keys alone would send it to `mediaItem` and
    // another message.
    if (isHalfFilm(item)) return halfFilm
    return hasMediaKeys(item) ? mediaItem : ceremonyItem
  })
}

export const programItemSchema = itemWith({})
export type ProgramItem = Readonly<v.InferOutput<typeof programItemSchema>>
export type MediaItem = ProgramItem & { mediaId: string; mediaGeneration: number; deliveryId: string }

/**
 * One field is enough to ask for: an item that passed the schema has all three or none.
 */
export const hasMediaIdentity = (item: ProgramItem): item is MediaItem => item.mediaId !== undefined

/**
 * Sequences must rise strictly but may have gaps: 1, 2, 5 passes and 1, 2, 2 fails. An empty list
 * passes.
 */
export const programSchema = openRecord(
  {
    items: v.pipe(
      v.array(programItemSchema, ' must be an array'),
      v.check(
        (items) => items.every(({ sequence }, index) => index === 0 || sequence > (items[index - 1]?.sequence ?? 0)),
        'program items must be ordered by sequence',
      ),
    ),
  },
  ' must be an object',
)

export function decodeProgram(value: unknown, premiereId: string): readonly ProgramItem[] {
  // Decoded before the id is looked at, so a broken program is reported first. The id is only
  // checked and isn't part of the result.
  const { items } = decodeAt('program', programSchema, value)
  if (!premiereId.trim()) throw new Error('premiereId is required for program mapping')
  return items
}

const unavailable = v.literal('unavailable', ' is invalid')
const names = v.custom<string[]>(
  (value) => Array.isArray(value) && value.every((name) => typeof name === 'string'),
  ' must be a string array',
)
const contentFields = {
  aiDisclosure: v.string(' must be a string'),
  contentState: v.string(' must be a string'),
  tts: unavailable,
  video: unavailable,
  voice: unavailable,
  media: unavailable,
  curtainVoice: v.optional(
    openRecord({
      status: v.string(' must be a string'),
      audioAssetId: v.nullable(v.string(' must be a string or null')),
    }),
  ),
  storyTitle: textOrNullField,
  creatorDisplayName: textOrNullField,
  assetCreatedAt: v.nullish(strictInstantField, null),
  checkedInNames: names,
  omittedCount: wholeNumberField(0),
}
/**
 * The order matters: with several keys missing, the first one here is named in the error.
 */
const CONTENT_KEYS = [
  'aiDisclosure',
  'checkedInNames',
  'omittedCount',
  'contentState',
  'tts',
  'video',
  'voice',
  'media',
] as const

/** All keys are looked for before any value is checked. */
function contentWith<Fields extends v.ObjectEntries>(fields: Fields) {
  const content = openRecord(fields)
  // Looks for the key, not the value: a key that holds undefined is left to the field's own
  // schema.
  const missingKey = (value: object) => CONTENT_KEYS.find((key) => !(key in value))
  // The steps build on each other: `in` needs an object, and Valibot doesn't go on to the
  // `content` schema once a check has failed.
  return v.pipe(
    v.custom<v.InferInput<typeof content>>(isObjectRecord, ' must be an object'),
    v.check(
      (value) => !missingKey(value),
      ({ input }) => `.${missingKey(input)} is required`,
    ),
    content,
  )
}

const creditsContent = v.pipe(
  contentWith({ ...contentFields, creatorWords: textOrNullField }),
  v.transform((content) => ({ kind: 'credits' as const, ...content, curtainThanks: null })),
)
const curtainContent = v.pipe(
  contentWith({ curtainMode: v.literal('text', ' is invalid'), ...contentFields, curtainThanks: textOrNullField }),
  v.transform((content) => ({ kind: 'curtain_call' as const, ...content, creatorWords: null })),
)
export type CeremonyContent = Readonly<v.InferOutput<typeof creditsContent | typeof curtainContent>>

/**
 * Needed for the item that is on, not for those in the program list.
 */
const placeInTime = {
  itemStartAt: strictInstantField,
  itemEndAt: strictInstantField,
  offsetSeconds: wholeNumberField(0),
}
const creditsItem = itemWith({ ...placeInTime, ceremonyContent: v.optional(creditsContent) })
const curtainItem = itemWith({ ...placeInTime, ceremonyContent: v.optional(curtainContent) })
/**
 * Content on any other type is an error and isn't silently dropped.
 */
const otherItem = itemWith({
  ...placeInTime,
  ceremonyContent: v.optional(v.never('ceremony content is unavailable for this program item type')),
})

/** What is on now, and since when. */
export const currentItemSchema = v.lazy<typeof creditsItem | typeof curtainItem | typeof otherItem>((item) => {
  // A value that isn't an object has no type and ends in `otherItem`, which refuses it.
  const type = isObjectRecord(item) ? item.type : undefined
  return type === 'credits' ? creditsItem : type === 'curtain_call' ? curtainItem : otherItem
})
export type CurrentProgramItem = Readonly<v.InferOutput<typeof currentItemSchema>>
