import { shallowRef, type Ref } from 'vue'
import { onLoad } from '@/platform/page-host'
import { fetchConsumerProfile } from './fetch-consumer-profile'
import { getConsumerLoginIdentity } from './login-identity'
import { usePageVisit } from './page-visit'
import { captureSessionCurrency } from './session-currency'

/** What somebody is called who has chosen no pen name: as remembered from the sign-in, then as the server has it. */
export function useDefaultNickname(): Readonly<Ref<string>> {
  const nickname = shallowRef('')

  async function read(): Promise<void> {
    const identity = getConsumerLoginIdentity()
    nickname.value = identity?.defaultNickname?.trim() ?? ''
    if (!identity) return
    const isCurrent = captureSessionCurrency()
    const profile = await fetchConsumerProfile()
    if (profile.ok && isCurrent()) nickname.value = profile.data.defaultNickname.trim() || nickname.value
  }
  onLoad(read)
  usePageVisit(() => void read())
  return nickname
}
