import { computed, shallowRef } from 'vue'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { fetchConsumerIdentity } from '@/features/account/consumer-profile'
import { keepKnownAccount, readKnownAccount, type KnownAccount } from '@/features/account/known-account'
import { getConsumerLoginIdentity, type ConsumerLoginIdentity } from '@/features/account/login-identity'
import { scenarioOwnerOf } from '../../test-scenarios/test-scenario-state'
import type { Visit } from '../visit/visit'

/** What the sign-in has told. */
const nameOnly = ({ userId, defaultNickname = '' }: ConsumerLoginIdentity): KnownAccount => ({
  userId,
  name: defaultNickname.trim(),
  avatarUrl: '',
})

/** Knows who speaks in the chat. */
export function createChatPerson({ userId }: Pick<Visit, 'userId'>) {
  const profile = shallowRef<KnownAccount>({ userId: '', name: '', avatarUrl: '' })

  /** Name and picture of the signed-in person: as the phone knows them until the server has told, and empty before. */
  const person = computed((): KnownAccount => {
    const isMeant = (one: KnownAccount): boolean => one.userId === userId.value
    return [profile.value, readKnownAccount()].find(isMeant) ?? { userId: userId.value, name: '', avatarUrl: '' }
  })

  return {
    person,
    /** Names the owner of the chats, and fails when the server can't confirm who that is. */
    async resolveOwner(): Promise<string> {
      const identity = getConsumerLoginIdentity()
      const found = await fetchConsumerIdentity(getConsumerApiClient(), identity ?? undefined)
      if (getConsumerLoginIdentity()?.userId !== identity?.userId) throw new Error('consumer_session_changed')
      if (!found.ok || found.data.userId !== identity?.userId) {
        if (identity && !person.value.name) profile.value = nameOnly(identity)
        throw new Error('consumer_profile_unavailable')
      }
      keepKnownAccount(found.data)
      const { defaultNickname, avatarUrl = '' } = found.data
      profile.value = { userId: identity.userId, name: defaultNickname.trim(), avatarUrl: avatarUrl.trim() }
      return scenarioOwnerOf(identity.userId)
    },
  }
}
