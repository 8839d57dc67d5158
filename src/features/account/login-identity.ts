import { getConsumerSession } from '@/api/consumer-auth'
import { decodeBase64UrlUtf8 } from '@/lib/encoding'
import { isObjectRecord } from '@/lib/object-record'

/** What the app knows of the signed-in user without asking the server. */
export interface ConsumerLoginIdentity {
  userId: string
  defaultNickname?: string
  defaultAvatarUrl?: string | null
  isCreator?: boolean
}

/** The user id that an access token carries. The server checks the signature, the app has no use for it. */
export function readTokenSubject(accessToken: string | undefined): string | null {
  const [claims, signature, ...rest] = (accessToken ?? '').split('.')
  if (!claims || !signature || rest.length) return null
  try {
    const decoded: unknown = JSON.parse(decodeBase64UrlUtf8(claims) ?? '')
    const subject = isObjectRecord(decoded) ? decoded.sub : undefined
    return typeof subject === 'string' && subject && subject === subject.trim() ? subject : null
  } catch {
    return null
  }
}

export function createLoginIdentity(readAccessToken: () => string | undefined) {
  let remembered: ConsumerLoginIdentity | undefined
  return {
    /** The details of the last sign-in count only while the held token belongs to the same user. */
    get(): ConsumerLoginIdentity | null {
      const userId = readTokenSubject(readAccessToken())
      if (!userId) return null
      return remembered?.userId === userId ? remembered : { userId }
    },
    /** No identity, or one without a user id, forgets the remembered one. */
    remember(identity: ConsumerLoginIdentity | undefined): void {
      const userId = identity?.userId.trim()
      remembered = userId ? { ...identity, userId } : undefined
    },
  }
}

const loginIdentity = createLoginIdentity(() => getConsumerSession().getAccessToken())

export const getConsumerLoginIdentity = loginIdentity.get
export const rememberConsumerLoginIdentity = loginIdentity.remember
