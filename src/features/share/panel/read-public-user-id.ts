import { getConsumerApiClient } from '@/api/consumer-auth'
import { accountReplySchema } from '@/features/account/profile-decode'
import { decodeOrNull } from '@/lib/decode'

const TIMEOUT_MS = 3500

/** The number that invites others in this user's name; "" when it can't be read now. */
export async function readPublicUserId(accountId: string): Promise<string> {
  try {
    const { data } = await getConsumerApiClient().request('/api/v1/auth/me', { timeoutMs: TIMEOUT_MS })
    const account = decodeOrNull(accountReplySchema, data)
    return account?.userId === accountId ? (account.publicUserId ?? '') : ''
  } catch {
    return ''
  }
}
