import * as v from 'valibot'
import { filledTrimmed, lenient, listOrEmpty, nonEmpty, textIfGiven } from '@/lib/decode'

// Profiles were written by many versions of the service: a field of another type counts as not set.

const asText = v.pipe(v.union([v.string(), v.number()]), v.transform(String))
const count = v.fallback(v.number(), 0)

// Its owner's profile is written back as a whole. So what newer versions choose from isn't narrowed to what this one offers.
export const educationSchema = v.looseObject({
  stage: nonEmpty,
  schoolName: v.pipe(asText, v.trim(), v.nonEmpty()),
})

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
  gender: textIfGiven,
  birthday: lenient(asText),
  region: lenient(asText),
  regionCodes: listOrEmpty(nonEmpty),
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
