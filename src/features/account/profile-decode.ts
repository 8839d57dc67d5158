import * as v from 'valibot'
import { lenient, readableEntries } from '@/lib/decode'

// Profiles were written by many versions of the service: a field of another type counts as not set.

const filled = v.pipe(v.string(), v.trim(), v.nonEmpty())
const asText = v.pipe(v.union([v.string(), v.number()]), v.transform(String))
const count = v.fallback(v.number(), 0)

const genderSchema = v.picklist(['female', 'male', 'unspecified'])
const educationSchema = v.object({
  stage: v.picklist(['primary', 'middle', 'high', 'university', 'other']),
  schoolName: v.pipe(asText, v.trim(), v.nonEmpty()),
})

export type ProfileGender = v.InferOutput<typeof genderSchema> | ''
export type ProfileEducation = v.InferOutput<typeof educationSchema>

const entriesOf = <Schema extends v.GenericSchema>(schema: Schema) =>
  v.fallback(v.optional(readableEntries(schema), []), [])

/** What GET /profiles/{userId} gives. */
export const profileReplySchema = v.object({
  userId: lenient(asText),
  publicUserId: lenient(asText),
  displayName: lenient(v.string()),
  isCreator: lenient(v.boolean()),
  avatarUrl: lenient(v.string()),
  coverUrl: lenient(v.string()),
  coverMediaId: lenient(filled),
  bio: lenient(v.string()),
  gender: lenient(genderSchema),
  birthday: lenient(asText),
  region: lenient(asText),
  regionCodes: entriesOf(v.pipe(v.string(), v.regex(/^\d{6}$/))),
  education: entriesOf(educationSchema),
  tags: entriesOf(filled),
  stats: lenient(
    v.object({
      followingCount: count,
      followerCount: count,
      likeCount: count,
      releaseCount: count,
      favoriteCount: lenient(v.number()),
    }),
  ),
})

/** What GET /auth/me gives. */
export const accountReplySchema = v.object({
  userId: lenient(v.pipe(v.string(), v.nonEmpty())),
  publicUserId: lenient(asText),
  defaultNickname: lenient(v.string()),
  isCreator: lenient(v.boolean()),
  phoneMasked: lenient(v.string()),
  passwordConfigured: lenient(v.boolean()),
})

export type AccountReply = v.InferOutput<typeof accountReplySchema>
