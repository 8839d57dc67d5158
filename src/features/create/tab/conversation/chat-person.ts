import { computed, shallowRef } from 'vue'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { fetchConsumerIdentity } from '@/features/account/consumer-profile'
import { getConsumerLoginIdentity, type ConsumerLoginIdentity } from '@/features/account/login-identity'
import { scenarioOwnerOf } from '../../test-scenarios/test-scenario-state'
import type { Visit } from '../visit/visit'

interface ChatPerson {
  userId: string
  name: string
  avatarUrl: string
}

/** What the sign-in has told. */
const nameOnly = ({ userId, defaultNickname = '' }: ConsumerLoginIdentity): ChatPerson => ({
  userId,
  name: defaultNickname.trim(),
  avatarUrl: '',
})

/** Knows who speaks in the chat. */
export function createChatPerson({ userId }: Pick<Visit, 'userId'>) {
  const profile = shallowRef<ChatPerson>({ userId: '', name: '', avatarUrl: '' })

  return {
    /** Name and picture of the signed-in person; empty until they are known. */
    person: computed(() => {
      const isOwn = profile.value.userId === userId.value
      return isOwn ? profile.value : { userId: userId.value, name: '', avatarUrl: '' }
    }),
    /** Names the owner of the chats, and fails when the server can't confirm who that is. */
    async resolveOwner(): Promise<string> {
      const identity = getConsumerLoginIdentity()
      const found = await fetchConsumerIdentity(getConsumerApiClient(), identity ?? undefined)
      if (getConsumerLoginIdentity()?.userId !== identity?.userId) throw new Error('consumer_session_changed')
      if (!found.ok || found.data.userId !== identity?.userId) {
        if (identity && profile.value.userId !== identity.userId) profile.value = nameOnly(identity)
        throw new Error('consumer_profile_unavailable')
      }
      const { defaultNickname, avatarUrl = '' } = found.data
      profile.value = { userId: identity.userId, name: defaultNickname.trim(), avatarUrl: avatarUrl.trim() }
      return scenarioOwnerOf(identity.userId)
    },
  }
}
