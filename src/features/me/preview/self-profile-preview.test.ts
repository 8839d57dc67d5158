/*
 * Checks the preview of one's own page against a simulated phone: that it is asked for without the
 * account's right, what remains after different failures, and that a change of account clears it.
 * Requests for profiles are recorded on their way through `fetch`, which also shows when a new one
 * has gone out.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getAccountState } from '@/features/account/account-state'
import { invalidateProfileCache } from '@/features/consume/content/public-profile'
import { openCreationPhone, type CreationPhone } from '../../../../tests/support/creation-phone'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { useSelfProfilePreview } from './use-self-profile-preview'

let phone: CreationPhone
/** With whose right each profile was asked for. */
let rights: (string | null)[]

beforeEach(async () => {
  phone = await openCreationPhone('talk', 'linwan')
  rights = []
  // Taken after the phone was opened, so that recorded requests still reach it.
  const carry = fetch
  vi.stubGlobal('fetch', (address: string, init: RequestInit) => {
    if (address.includes('/profiles/')) rights.push(new Headers(init.headers).get('Authorization'))
    return carry(address, init)
  })
})
afterEach(() => {
  closePageSetups()
  phone.close()
})

async function openPreview() {
  const view = openPageSetup(useSelfProfilePreview)
  const { profile, isLoading, message } = view.result
  const look = () => ({ name: profile.value?.displayName, isLoading: isLoading.value, message: message.value })
  await vi.waitFor(() => expect(isLoading.value).toBe(false))
  /** Comes back when what was known is old. */
  async function showLater(): Promise<void> {
    // A cached profile could be shown without a new request, and the wait below would then run
    // out.
    invalidateProfileCache(getAccountState().getAccountId() ?? '')
    const known = rights.length
    view.show()
    await vi.waitFor(() => expect(rights.length).toBeGreaterThan(known))
    // The request has gone out, but its answer still has to reach the refs.
    await new Promise((resolve) => setTimeout(resolve, 20))
  }
  return { ...view, look, showLater }
}

it('shows one’s page as a stranger would get it', async () => {
  const { look, result } = await openPreview()
  expect(look()).toEqual({ name: '林晚', isLoading: false, message: '' })
  // Null means that the request had no Authorization header.
  expect(rights).toEqual([null])
  const [card] = result.profile.value?.cards ?? []
  if (card) result.openWork(card)
  // This release isn't among the cards shown, so just the first call opens a page.
  if (card) result.openWork({ ...card, releaseId: 'of-somebody-else' })
  expect(phone.opened).toEqual([expect.stringContaining(`releaseId=${card?.releaseId}`)])
})

it.each([
  [{ does: 'drop-request' }, { name: '林晚', message: '' }],
  [
    { does: 'refuse', status: 503 },
    { name: '林晚', message: '' },
  ],
  [
    { does: 'refuse', status: 404 },
    { name: undefined, message: '该主页当前对公开访客不可见' },
  ],
])('keeps the page while it only can’t be read, and no longer than others see it: %o', async (fault, seen) => {
  const { look, showLater } = await openPreview()
  // Set after the first reading succeeded, so there is a page to keep or to lose.
  await phone.call('/dev/faults', { path: '/api/v1/profiles/*', times: 9, ...fault })
  await showLater()
  expect(look()).toEqual({ isLoading: false, ...seen })
})

it('shows nobody the page of whoever had the phone before', async () => {
  const { look, show, result } = await openPreview()
  await phone.signInAs('chenmo')
  show()
  // Looked at without waiting: the old page has to go before the new one is asked for.
  expect(look()).toEqual({ name: undefined, isLoading: true, message: '' })
  await vi.waitFor(() => expect(result.isLoading.value).toBe(false))
  expect(look().name).toBe('陈默')
})
