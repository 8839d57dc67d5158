/*
 * Turns a sign-in reply into the app's session, then remembers who signed in and, where a
 * registration was possible, arms the welcome reward. The order matters: the identity is written
 * only after the session is committed and still current, and the reward compares itself with that
 * identity.
 */
import { getConsumerApiClient, getConsumerSession, type SessionLease, type SignInHandle } from '@/api/consumer-auth'
import { captureConsumerScope } from '@/api/service-runtime'
import { decode } from '@/lib/decode'
import { accountConnections } from './account-connections'
import { returnGuestWords } from './kept-words'
import { getConsumerLoginIdentity, readTokenSubject, rememberConsumerLoginIdentity } from './login-identity'
import { authReplySchema, type AuthReply } from './sign-in-decode'

/** Makes the reply to these credentials the app's session. Gives nothing when there is no session to be had from it. */
export async function commitAuthSession(
  reply: unknown,
  handle: SignInHandle,
  credentials: Record<string, unknown>,
  options: { mayHaveRegistered?: boolean } = {},
): Promise<SessionLease | undefined> {
  const signIn = await commit(reply, handle, credentials)
  if (!signIn) return undefined
  const { auth, lease } = signIn
  // A newer session has taken over, so this user must not be remembered over the newer one. The
  // caller still gets the lease and can see that it is no longer current.
  if (!lease.isCurrent()) return lease
  // The reply may lack a subject; the user id is then read from the access token.
  const userId = auth.subject?.userId ?? readTokenSubject(auth.session.accessToken)
  rememberConsumerLoginIdentity(userId ? { ...auth.subject, userId } : undefined)
  if (options.mayHaveRegistered && auth.registrationWelcomePending && userId)
    armWelcomeReward(userId, auth, handle, lease)
  return lease
}

async function commit(
  reply: unknown,
  handle: SignInHandle,
  credentials: Record<string, unknown>,
): Promise<{ auth: AuthReply; lease: SessionLease } | null> {
  // An unreadable reply and a refused commit end alike, as null. The `await` has to stay inside
  // the `try`, or a rejected commit would escape the catch.
  try {
    const auth = decode(authReplySchema, reply)
    returnGuestWords(credentials, readTokenSubject(auth.session.accessToken))
    return { auth, lease: await handle.commit(auth.session) }
  } catch {
    return null
  }
}

/** Those who heard of the new session may have replaced it already, so everything is looked at again. */
function armWelcomeReward(userId: string, auth: AuthReply, handle: SignInHandle, lease: SessionLease): void {
  const scope = captureConsumerScope()
  const isSameUser = (): boolean => getConsumerLoginIdentity()?.userId === userId
  const isHeld = getConsumerSession().getAccessToken() === auth.session.accessToken
  if (!isHeld || scope.origin !== handle.origin || !isSameUser()) return
  accountConnections.welcomeReward?.arm({
    userId,
    // Asked later, whenever the reward needs to know: it turns false once the session, the service
    // scope or the remembered user is another one. The scope is compared as the same object, not
    // by its contents.
    isCurrent: () => lease.isCurrent() && captureConsumerScope() === scope && isSameUser(),
    read: readReward,
  })
}

/**
 * Takes the client at the time of reading, not of arming, and hands the data on undecoded, hence
 * `unknown`.
 */
const readReward = async (): Promise<unknown> =>
  (await getConsumerApiClient().request('/api/v1/points/rewards/registration-welcome')).data
