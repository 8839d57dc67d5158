import { reactive } from 'vue'
import { fetchConsumerProfile } from '../fetch-consumer-profile'
import { usePageVisit } from '../page-visit'
import { accountSecuritySnapshot, securityFactsOf, type PasswordState } from './account-security-snapshot'

/** Nobody has told yet. */
const OPEN = { maskedPhone: '', passwordState: 'unavailable' as PasswordState, isLoading: true, error: '' }

/** The phone that codes are sent to, and whether there is a password. Shown at once when another page has read it before. */
export function useSecurityFacts(sessionChanged: () => void) {
  const facts = reactive({ ...OPEN })
  function forget(): void {
    Object.assign(facts, OPEN)
    sessionChanged()
  }
  // What was read also counts when the page is covered by then.
  const visit = usePageVisit(forget, () => true)

  /** A minute long, what is known will do, unless somebody asks for it anew. */
  async function read({ isForced = false } = {}): Promise<void> {
    const isCurrent = visit.begin()
    const known = accountSecuritySnapshot.read()
    Object.assign(facts, known?.facts, { isLoading: !known, error: '' })
    if (known?.isFresh && !isForced) return
    const profile = await fetchConsumerProfile()
    if (!isCurrent()) return
    facts.isLoading = false
    if (profile.ok) {
      accountSecuritySnapshot.write(securityFactsOf(profile.data))
      Object.assign(facts, securityFactsOf(profile.data))
    } else if (!known) {
      facts.error = '账号信息暂时无法读取，请重试'
    }
  }
  return { facts, read }
}
