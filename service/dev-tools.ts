import { openSampleSession } from './own-account/sample-devices'
import { findSamplePerson, signInPeople } from './people'
import { Refusal, success } from './replies'
import type { Routes } from './router'

/** Switches for developers and tests. Only this computer can reach them. */
export const devToolRoutes: Routes = {
  'GET /dev/sms-codes': ({ world }) =>
    success([...world.challenges.values()].map(({ phone, purpose, code }) => ({ phone, purpose, code })).reverse()),

  'GET /dev/sign-in': ({ world, url }) => {
    const person = findSamplePerson(url.searchParams.get('as') ?? '')
    if (!person) throw new Refusal(404, 'not_found', `Try ${signInPeople.map((one) => one.signInName).join(', ')}`)
    return success({ refreshToken: openSampleSession(world, person.userId, url.searchParams.get('phone') ?? '') })
  },

  /** Access tokens given from now on live this long; those given before end at once. */
  'POST /dev/access-tokens': ({ world, body }) => {
    if (typeof body.lifetimeSeconds !== 'number') throw new Refusal(400, 'validation_error')
    world.accessTokenSeconds = body.lifetimeSeconds
    for (const session of world.sessions.values()) session.accessTokens.clear()
    return success({})
  },

  /** Ends every session, so that the next refresh is refused. */
  'DELETE /dev/sessions': ({ world }) => {
    world.sessions.clear()
    return success({})
  },
}
