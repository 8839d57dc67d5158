/*
 * Keeps a minor mode for each user: whether it is on, the hash of its PIN, and how much of a
 * 30-minute viewing allowance the current round has used. The signed-in routes fetch the user's
 * record through `accountOf`, change it in place and answer with `statusOf`. A round is known by
 * its start time, so `startRound` both empties the viewing map and gives the round a new start,
 * and viewing reports that name another start are not counted.
 */
import { createHash } from 'node:crypto'
import type { minorModeReplySchema } from '@/features/minor-mode/minor-mode-decode'
import { Refusal, success, type Reply } from './replies'
import { signedIn, type Routes } from './router'
import type { MinorModeAccount, World } from './world'

const ROUND_MS = 30 * 60_000

/**
 * `String` makes the number 1234 and the text "1234" give the same hash.
 */
const hashOf = (pin: unknown): string =>
  createHash('sha256')
    .update(`minor-mode ${String(pin)}`)
    .digest('hex')
const isPin = (pin: unknown): boolean => /^\d{4}$/.test(String(pin))

function accountOf({ minorModes }: World, userId: string): MinorModeAccount {
  // The new record is stored at once, because callers change the returned object and rely on the
  // map holding that same one.
  const known = minorModes.get(userId) ?? {
    enabled: false,
    pinHash: '',
    roundStartedAtMs: Date.now(),
    viewing: new Map<number, number>(),
  }
  minorModes.set(userId, known)
  return known
}

function startRound(account: MinorModeAccount): void {
  // The start must grow with each round, since it tells rounds apart. Two starts within the same
  // millisecond, say 5000, give 5000 and then 5001.
  account.roundStartedAtMs = Math.max(Date.now(), account.roundStartedAtMs + 1)
  account.viewing.clear()
}

function statusOf({ enabled, roundStartedAtMs, viewing }: MinorModeAccount): Response {
  // Viewings of 10 and 5 minutes leave 15; anything beyond the allowance leaves 0, not a negative
  // number.
  const watchedMs = [...viewing].reduce((total, [from, to]) => total + to - from, 0)
  const remainingMs = Math.max(0, ROUND_MS - watchedMs)
  return success<Reply<typeof minorModeReplySchema>>({
    enabled,
    roundStartedAtMs,
    remainingMs,
    // A round may have been started a moment ahead, so that it is later than the one before.
    serverTimeMs: Math.max(Date.now(), roundStartedAtMs),
  })
}

function checkPin(account: MinorModeAccount, pin: unknown): void {
  if (account.pinHash !== hashOf(pin)) throw new Refusal(403, 'minor_mode_credential_incorrect', '监护密码不正确')
}

export const minorModeRoutes: Routes = {
  'GET /api/v1/minor-mode': signedIn(({ world, account }) => statusOf(accountOf(world, account.userId))),

  'POST /api/v1/minor-mode/enable': signedIn(({ world, account, body }) => {
    // The comparison is strict, so a PIN sent as text and a confirmation sent as a number are
    // refused.
    if (!isPin(body.pin) || body.pin !== body.confirmation) throw new Refusal(400, 'validation_error', '两次输入不一致')
    const minorMode = accountOf(world, account.userId)
    // A child would choose a PIN of their own, and end the mode with it.
    if (minorMode.enabled) throw new Refusal(409, 'minor_mode_already_enabled', '未成年人模式已开启')
    minorMode.enabled = true
    minorMode.pinHash = hashOf(body.pin)
    startRound(minorMode)
    return statusOf(minorMode)
  }),

  'POST /api/v1/minor-mode/manage': signedIn(({ world, account, body }) => {
    const minorMode = accountOf(world, account.userId)
    checkPin(minorMode, body.pin)
    // An action other than these two changes nothing, but still gets the status once the PIN has
    // matched.
    if (body.action === 'disable') minorMode.enabled = false
    if (body.action === 'continue') startRound(minorMode)
    return statusOf(minorMode)
  }),

  'POST /api/v1/minor-mode/viewing': signedIn(({ world, account, body }) => {
    const minorMode = accountOf(world, account.userId)
    const [from, to] = [Number(body.startedAtMs), Number(body.endedAtMs)]
    // Written as a negation so that NaN, from a missing or unreadable time, is refused too.
    if (!(to > from)) throw new Refusal(400, 'validation_error')
    const isOfRound = body.roundStartedAtMs === minorMode.roundStartedAtMs
    // Viewings are keyed by their start, so a growing report replaces the earlier one: 1000 to
    // 4000 and then 1000 to 9000 count as 8000 ms, not 11000. `Math.max` keeps a shorter report
    // that arrives late from taking time back.
    if (isOfRound) minorMode.viewing.set(from, Math.max(to, minorMode.viewing.get(from) ?? 0))
    return statusOf(minorMode)
  }),
}

/** Switches minor mode on or off for everybody, with the PIN 1234. */
export const minorModeTools: Routes = {
  'POST /dev/minor-mode': ({ world, body }) => {
    for (const userId of world.accounts.keys()) {
      const minorMode = accountOf(world, userId)
      // The PIN is set when switching off too, so it is the same for everybody whatever they had
      // chosen before.
      Object.assign(minorMode, { enabled: body.enabled === true, pinHash: hashOf('1234') })
      startRound(minorMode)
    }
    return success({ pin: '1234' })
  },
}
