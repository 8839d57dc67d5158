import { reactive } from 'vue'
import { fetchConsumerProfile } from '../fetch-consumer-profile'
import { usePageVisit } from '../page-visit'
import { useSignedInPage } from '../use-signed-in-page'
import { accountSecuritySnapshot, securityFactsOf, type PasswordState } from './account-security-snapshot'
import { listDeviceSessions } from './device-sessions'

const OPEN = {
  maskedPhone: '',
  passwordState: 'unavailable' as PasswordState,
  profileLoaded: false,
  deviceCount: null as number | null,
  loading: true,
  error: '',
}

/** Phone, password and devices at a glance. What was read once stays, also when it can't be read again. */
export function useAccountSecurity() {
  const state = reactive({ ...OPEN })
  const forget = (): void => void Object.assign(state, OPEN)
  // What was read also counts when the page is covered by then.
  const visit = usePageVisit(forget, () => true)
  const isAllowed = useSignedInPage(() => void read())

  async function read(): Promise<void> {
    const isCurrent = visit.begin()
    // Another page may just have changed it.
    const known = accountSecuritySnapshot.read()
    if (known) Object.assign(state, known.facts, { profileLoaded: true })
    state.loading = !state.profileLoaded && state.deviceCount === null
    state.error = ''
    const [profile, devices] = await Promise.all([fetchConsumerProfile(), listDeviceSessions()])
    if (!isCurrent()) return
    state.loading = false
    if (profile.ok) {
      Object.assign(state, securityFactsOf(profile.data), { profileLoaded: true })
      accountSecuritySnapshot.write(securityFactsOf(profile.data))
    }
    if (devices.ok) state.deviceCount = devices.data.length
    if (!state.profileLoaded || state.deviceCount === null) state.error = '部分账号安全信息暂无法读取，请重试'
  }
  return { state, isAllowed, read }
}
