import * as v from 'valibot'
import { filledTrimmed, lenient, listOrEmpty, nonEmpty, textIfGiven } from '@/lib/decode'

// Profiles were written by many versions of the service: a field of another type counts as not set.

const asText = v.pipe(v.union([v.string(), v.number()]), v.transform(String))
const count = v.fallback(v.number(), 0)

export const genderSchema = v.picklist(['female', 'male', 'unspecified'])
export const educationSchema = v.object({
  stage: v.picklist(['primary', 'middle', 'high', 'university', 'other']),
  schoolName: v.pipe(asText, v.trim(), v.nonEmpty()),
})

export type ProfileGender = v.InferOutput<typeof genderSchema> | ''
export type ProfileEducation = v.InferOutput<typeof educationSchema>

/** What GET /profiles/{userId} gives. */
export const profileReplySchema = v.object({
  userId: lenient(asText),
  publicUserId: lenient(asText),
  displayName: textIfGiven,
  isCreator: lenient(v.boolean()),
  avatarUrl: textIfGiven,
  coverUrl: textIfGiven,
  coverMediaId: lenient(filledTrimmed),
  bio: textIfGiven,
  gender: lenient(genderSchema),
  birthday: lenient(asText),
  region: lenient(asText),
  regionCodes: listOrEmpty(v.pipe(v.string(), v.regex(/^\d{6}$/))),
  education: listOrEmpty(educationSchema),
  tags: listOrEmpty(filledTrimmed),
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
  userId: lenient(nonEmpty),
  publicUserId: lenient(asText),
  defaultNickname: textIfGiven,
  isCreator: lenient(v.boolean()),
  phoneMasked: textIfGiven,
  passwordConfigured: lenient(v.boolean()),
})

export type AccountReply = v.InferOutput<typeof accountReplySchema>
