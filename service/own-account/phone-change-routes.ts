/*
 * Moves an account to a new phone number in three calls. A code sent to the current number is
 * traded for a short-lived proof, kept in the person's settings, and the last call needs that
 * proof together with a code for the new number. It then writes the number and ends the person's
 * other sessions.
 */
import { randomUUID } from 'node:crypto'
import { findByPhone, readPhone, readText } from '../auth'
import { describeChallenge, sendCode, useCode } from '../challenges'
import { Refusal, success } from '../replies'
import { signedIn, type Routes } from '../router'
import { findSession } from '../sessions'
import { settingsOf } from './account-settings'

const PROOF_MS = 5 * 60_000
const CURRENT = 'phone_change_current'
const CODE = '/api/v1/auth/phone-change/current-challenge'

export const phoneChangeRoutes: Routes = {
  [`POST ${CODE}`]: signedIn(({ world, account }) =>
    success(describeChallenge(sendCode(world, account.phone, CURRENT, randomUUID()))),
  ),
  [`POST ${CODE}/:challengeId/verify`]: signedIn(({ world, account, params, body }) => {
    const { phone, userId } = account
    const id = decodeURIComponent(params.challengeId ?? '')
    // Tied to the account's own number. A refused code stops here, before a proof exists.
    useCode(world, { id, code: readText(body, 'code'), phone, purpose: CURRENT })
    const proof = { token: randomUUID(), untilMs: Date.now() + PROOF_MS }
    // There is one place for a proof, so a new one makes the one before it useless.
    settingsOf(world, userId).phoneProof = proof
    return success({ currentPhoneProof: proof.token })
  }),
  /** The proof is used up only when it has served. All other phones have to sign in with the new number. */
  'POST /api/v1/auth/phone-change': signedIn(({ world, account, body, request }) => {
    const settings = settingsOf(world, account.userId)
    const { phoneProof } = settings
    if (!phoneProof || phoneProof.token !== body.currentPhoneProof) throw new Refusal(400, 'phone_change_proof_invalid')
    // A proof is good for five minutes, its last millisecond included.
    if (phoneProof.untilMs < Date.now()) throw new Refusal(400, 'phone_change_proof_expired')
    // +8613900001234 becomes 13900001234, the form that accounts store. Any other text leaves the
    // reading to readPhone.
    const phone = /^\+86(1\d{10})$/.exec(readText(body, 'newPhoneE164'))?.[1] ?? readPhone(body)
    // Checked before the code is used, so a taken number doesn't cost the person their code.
    if (findByPhone(world, phone)) throw new Refusal(409, 'phone_taken', '新手机号已被占用')
    const [id, code] = [readText(body, 'newPhoneChallengeId'), readText(body, 'newCode')]
    useCode(world, { id, code, phone, purpose: 'phone_change' })
    // From here on nothing refuses any more, so proof, number and sessions change together.
    delete settings.phoneProof
    account.phone = phone
    const current = findSession(world, request)
    const others = [...world.sessions.values()].filter((one) => one.userId === account.userId && one !== current)
    for (const session of others) world.sessions.delete(session.id)
    const newPhoneMasked = phone.replace(/^(\d{3})\d{4}/, '$1****')
    return success({ changed: true, userId: account.userId, sessionsRevoked: others.length, newPhoneMasked })
  }),
}
