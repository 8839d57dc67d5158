/*
 * Runs the show and hide hooks with noting functions in place of the neighbouring features, and
 * compares the order of their calls. A visibility listener writes to the same list, which shows
 * where the announcement falls between the features.
 */
import { afterEach, expect, it } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { emitAppVisibility, onAppVisibility } from '@/platform/app-visibility'
import { signInAs } from '../../tests/support/account-app'
import { appHooks } from './app-lifecycle'
import { neighbours } from './neighbours'

const steps: string[] = []
/**
 * Only a boolean argument is written down, so refresh(true) becomes "badge refreshed true" and a
 * call without arguments leaves just its name.
 */
const note =
  (name: string) =>
  (value?: unknown): void =>
    void steps.push(typeof value === 'boolean' ? `${name} ${value}` : name)

const stopListening = onAppVisibility((visibility) => note(visibility)())

afterEach(() => {
  // The listener goes first, or the reset to visible below would be noted as well.
  stopListening()
  // The other tests share this module.
  emitAppVisibility('visible')
  getConsumerSession().clearSession()
  for (const name of Object.keys(neighbours)) Reflect.deleteProperty(neighbours, name)
})

it('wakes the features in order when it comes to the foreground, and puts them to rest when it leaves', async () => {
  signInAs('ana')
  Object.assign(neighbours, {
    setPaymentWaitForeground: note('payment'),
    welcomeReward: { setForeground: note('reward'), refresh: () => undefined },
    inboxBadge: { startSync: note('badge'), setVisible: note('badge shown'), refresh: note('badge refreshed') },
    checkLegalConsent: note('legal consent'),
    voiceOutbox: { start: note('voices'), stop: note('voices stopped') },
    settlePendingApplePurchases: note('purchases'),
    promoUploads: {
      restoreForCurrentOwner: async () => note('uploads restored')(),
      pauseActive: async () => note('uploads paused')(),
    },
  })
  appHooks.show?.()
  await Promise.resolve()
  // Reading with splice empties the list, so the second comparison sees only what hide did.
  // "voices" stands before "visible" because with consent ready the outbox starts without awaiting
  // anything.
  expect(steps.splice(0)).toEqual([
    'payment true',
    'reward true',
    'badge',
    'badge shown true',
    'badge refreshed true',
    'legal consent',
    'voices',
    'visible',
    'purchases',
    'uploads restored',
  ])
  appHooks.hide?.()
  await new Promise((resolve) => setTimeout(resolve))
  expect(steps).toEqual([
    'payment false',
    'reward false',
    'badge shown false',
    'voices stopped',
    'hidden',
    'uploads paused',
  ])
})
