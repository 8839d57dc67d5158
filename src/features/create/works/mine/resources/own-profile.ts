/*
 * Reads the profile of the signed-in person and lets it through only when it belongs to the
 * account that asked. A kept copy has to pass the same test of ownership.
 */
import * as v from 'valibot'
import { keepKnownAccount } from '@/features/account/known-account'
import { fetchConsumerIdentity, type ConsumerProfile } from '@/features/account/consumer-profile'
import { educationSchema } from '@/features/account/profile-decode'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { filled, wholeNumber } from '@/lib/decode'
import { textOrNone } from '../../stored-work'
import type { MineResource } from './mine-resource'

const texts = v.array(v.string())

const storedSchema = v.object({
  userId: filled,
  isCreator: v.boolean(),
  publicUserId: v.string(),
  defaultNickname: v.string(),
  defaultAvatarInitial: v.string(),
  maskedPhone: v.string(),
  phoneE164: v.string(),
  avatarUrl: textOrNone,
  coverUrl: textOrNone,
  coverMediaId: textOrNone,
  bio: textOrNone,
  birthday: textOrNone,
  region: textOrNone,
  passwordConfigured: v.optional(v.boolean()),
  gender: textOrNone,
  tags: v.optional(texts),
  regionCodes: v.optional(texts),
  education: v.optional(v.array(educationSchema)),
  receivedDetails: v.optional(v.record(v.string(), v.unknown())),
  stats: v.optional(
    v.object({
      followingCount: wholeNumber,
      followerCount: wholeNumber,
      likeCount: wholeNumber,
      releaseCount: wholeNumber,
      favoriteCount: v.optional(wholeNumber),
    }),
  ),
} satisfies Record<keyof ConsumerProfile, v.GenericSchema>)

export const ownProfile: MineResource<ConsumerProfile> = {
  async load({ client, signal, accountId }) {
    // `fetchConsumerIdentity` gets a client that has nothing but `request`. The signal comes after
    // the spread options, so it replaces one given there, and these requests are tied to the load.
    const withSignal: Pick<typeof client, 'request'> = {
      request: (path, options) => client.request(path, { ...options, signal }),
    }
    const profile = await fetchConsumerIdentity(withSignal, getConsumerLoginIdentity() ?? undefined)
    // The owner is checked before `keepKnownAccount`, so a profile of somebody else is not handed
    // on to it.
    if (!profile.ok || profile.data.userId !== accountId) throw new Error('资料暂不可用')
    keepKnownAccount(profile.data)
    return profile.data
  },
  // The schema goes first: `userId` can be read only once the copy has the right shape.
  canShowCopy: (copy, accountId) => v.is(storedSchema, copy) && copy.userId === accountId,
}
