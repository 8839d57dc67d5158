/*
 * Tests the privacy calls and the two page composables built on them, on a phone from the test
 * support. The cases are those where shown and stored state could drift apart: people let back
 * while pages are read, two phones with the same revision, choices this version doesn't know, and
 * saves whose answer goes wrong.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { everybody } from '../../../../service/audience'
import { neighbourhood } from '../../../../service/social/neighbourhood'
import { openCreationPhone, type CreationPhone } from '../../../../tests/support/creation-phone'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { MessageLayer } from '@/platform/messages'
import { authorizationScopeLabel, formatAuthorizationTime } from './authorization-texts'
import { fetchPrivacyPreferences, savePrivacyPreferences } from './privacy-calls'
import type { PrivacyPreferences } from './privacy-preferences'
import { usePrivacyBlacklist } from './use-privacy-blacklist'
import { usePrivacySettings } from './use-privacy-settings'

let phone: CreationPhone
beforeEach(async () => {
  phone = await openCreationPhone()
})
afterEach(() => {
  // Pages go first, while the phone they talk to is still open.
  closePageSetups()
  phone.close()
})

/**
 * 60 people are more than one page of 50, so there is something left to load.
 */
const blocked = [...everybody.slice(3), ...neighbourhood].slice(0, 60).map(({ userId }) => userId)

it('shows everybody who is blocked, also when somebody is let back while more are read', async () => {
  for (const userId of blocked) await phone.call(`/api/v1/privacy/blacklist/${userId}`, {}, 'PUT')
  const questions = mount(MessageLayer)
  const { result } = openPageSetup(usePrivacyBlacklist)
  await vi.waitFor(() => expect(result.list.value.items).toHaveLength(50))
  // The first round removes somebody while the list is at rest, the second while `loadMore` is
  // under way.
  for (const isReadingMore of [false, true]) {
    const [first] = result.list.value.items
    // Not awaited here: `remove` waits for the answer to its question, which is only clicked
    // further down.
    const removing = first && result.remove(first)
    await vi.waitFor(() => expect(questions.text()).toContain('确定要解除'))
    if (isReadingMore) result.loadMore()
    await questions
      .findAll('button')
      .find((button) => button.text() === '解除')
      ?.trigger('click')
    await removing
    expect(result.list.value.items).not.toContain(first)
    // The removal starts a refresh that nobody awaits, so the next round has to wait until the
    // list is at rest.
    await vi.waitFor(() => expect(result.list.value.running).toBeNull())
  }
  const shown = result.list.value.items.map(({ userId }) => userId)
  // 60 blocked less 2 let back leaves 58 different people. Each removal moves those behind it up
  // by one, and nobody may slip through between two pages.
  expect([new Set(shown).size, result.total.value, result.more.value]).toEqual([58, 58, null])
  questions.unmount()
})

it('overwrites nothing that another phone has changed', async () => {
  const seen = (await fetchPrivacyPreferences()) as { ok: true; data: PrivacyPreferences }
  expect(await savePrivacyPreferences(seen.data, { dmPermission: 'off' })).toMatchObject({ ok: true })
  // Sent with the same `seen` as before, whose revision the first save has already used up, hence
  // the conflict.
  expect(await savePrivacyPreferences(seen.data, { profileVisibility: 'private' })).toMatchObject({ isConflict: true })
  expect(await fetchPrivacyPreferences()).toMatchObject({
    data: { dmPermission: 'off', profileVisibility: 'everyone' },
  })
})

it('leaves alone what only newer versions can choose', async () => {
  const { data } = (await fetchPrivacyPreferences()) as { ok: true; data: PrivacyPreferences }
  const { revision: expectedRevision, updatedAt: _updatedAt, ...choices } = data
  // Plays a newer version: `commentPermission` isn't in this version's table, yet it has to
  // survive when another choice is saved.
  await phone.call(PREFERENCES, { ...choices, commentPermission: 'friends', expectedRevision }, 'PUT')
  const { result } = openPageSetup(usePrivacySettings)
  await vi.waitFor(() => expect(result.preferences.value.status).toBe('ready'))
  await result.save({ dmPermission: 'off' })
  expect(await fetchPrivacyPreferences()).toMatchObject({
    data: { commentPermission: 'friends', dmPermission: 'off' },
  })
})

// In both cases the first try holds on the server while the app hears of a failure, so the page
// must find out by reading. The table can name `sendTwice` before its place in the file because
// function declarations are hoisted; PREFERENCES is only read once a test runs.
it.each([
  ['its answer gets lost', () => phone.call('/dev/faults', { path: PREFERENCES, method: 'PUT', does: 'drop-answer' })],
  ['the web view sends it twice', sendTwice],
])('shows what was chosen when %s', async (_what, goWrong) => {
  const { result } = openPageSetup(usePrivacySettings)
  await vi.waitFor(() => expect(result.preferences.value.status).toBe('ready'))
  await goWrong()
  await result.save({ profileVisibility: 'private' })
  expect(result.preferences.value).toMatchObject({
    status: 'ready',
    message: '',
    data: { profileVisibility: 'private' },
  })
})
const PREFERENCES = '/api/v1/privacy/preferences'
async function sendTwice(): Promise<void> {
  // Kept before the stub takes its place, or the stub would call itself without end.
  const send = fetch
  vi.stubGlobal('fetch', async (address: string, init: RequestInit) => {
    // The first answer is thrown away. The app gets the second one, a conflict with the revision
    // that the first try has raised.
    if (init.method === 'PUT') await send(address, init)
    return send(address, init)
  })
}

it('says what was allowed, in words', () => {
  // 'voice' has no words in the table and stays a code.
  expect(authorizationScopeLabel('promo_preview,promo_publish,voice')).toBe('宣发预览、宣发发布、voice')
  expect([authorizationScopeLabel(''), formatAuthorizationTime(null)]).toEqual(['未记录', '未记录'])
})
