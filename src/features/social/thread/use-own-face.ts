import { shallowRef, watch, type Ref } from 'vue'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { fetchPublicProfile, readLastProfilePage } from '@/features/consume/content/public-profile'
import type { ConversationPeer } from '../inbox/inbox-records'

/** Name and picture of the signed-in person, as their profile has them now. Null until they are known. */
export function useOwnFace(isShown: () => boolean): Readonly<Ref<Omit<ConversationPeer, 'userId'> | null>> {
  const { userId = '', defaultNickname = '', defaultAvatarUrl = null } = getConsumerLoginIdentity() ?? {}
  const face = shallowRef<Omit<ConversationPeer, 'userId'> | null>(readLastProfilePage(userId))

  async function read(): Promise<void> {
    const result = await fetchPublicProfile(userId)
    if (result.ok) face.value = result.data
    // The sign-in has told how they looked then.
    else face.value ??= { displayName: defaultNickname, avatarUrl: defaultAvatarUrl }
  }
  watch(isShown, (shown) => void (shown && userId && read()), { immediate: true })
  return face
}
