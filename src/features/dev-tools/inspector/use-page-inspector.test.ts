/*
 * Drives the page inspector on a test phone whose navigation is replaced by a recorder, so the
 * tests read which addresses were asked for and decide how each attempt ends. What the inspector
 * saves lives in its module and outlasts one opening of the page; the tests about leaving, losing
 * access and changing the account rest on that.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { pageNavigator } from '@/platform/page-host/host'
import type { NavigationCall, NavigationOutcome } from '@/platform/page-host/page-types'
import { overPages } from '@/platform/over-pages'
import { openOwnPhone, type OwnPhone } from '../../../../tests/support/own-phone'
import { clearInspectorReturn } from './inspector-return'
import { INSPECTOR_ROUTES } from './inspector-routes'
import { INSPECTOR_REQUIRED_PARAMETERS } from './inspector-url'
import { usePageInspector } from './use-page-inspector'

const CAPABILITY = '/api/v1/creation/test-scenarios/capability'
const LOBBY = 'pages/launch/conference-lobby'

let phone: OwnPhone
let calls: NavigationCall[]
let outcome: NavigationOutcome | Promise<NavigationOutcome>

const pageOf = (route: string) => {
  const page = INSPECTOR_ROUTES.find((one) => one.route === route)
  if (!page) throw new Error(`no page ${route}`)
  return page
}

/**
 * Access is checked asynchronously, and open() does nothing before it is granted, so the tests
 * wait for it here.
 */
async function openInspector() {
  const view = phone.open(usePageInspector)
  await vi.waitFor(() => expect(view.result.state.access).toBe('granted'))
  return { ...view, ...view.result }
}

beforeEach(async () => {
  phone = await openOwnPhone()
  calls = []
  outcome = { ok: true }
  // The outcome is read at each call, so a test may replace it after this setup. A pending promise
  // keeps the navigation hanging.
  vi.spyOn(pageNavigator, 'run').mockImplementation(async (call) => {
    calls.push(call)
    return outcome
  })
})
// A visit that succeeds stays armed for the return, which would otherwise reach into the next
// test.
afterEach(() => {
  clearInspectorReturn()
  phone.close()
})

it.each(Object.entries(INSPECTOR_REQUIRED_PARAMETERS))('fills %s by one tap', async (route, keys) => {
  // Everybody but its author has a ticket for it.
  await phone.ask('POST', '/dev/premieres', { dramaId: 'drama-last-act' })
  const inspector = await openInspector()
  inspector.select(pageOf(route))
  await inspector.loadSamples('premiere')
  const [sample] = inspector.state.samples
  if (sample) inspector.chooseSample(sample)
  // The order counts here: chooseSample keeps the sample's own order, and the query is built in
  // that order.
  expect(Object.keys(inspector.state.values)).toEqual(keys)
  await inspector.open()
  expect(calls).toEqual([expect.objectContaining({ kind: 'navigate', url: expect.stringContaining(`/${route}?`) })])
})

it('offers only works that fit the page, with what it reads of them', async () => {
  const inspector = await openInspector()
  inspector.select(pageOf('pages/consume/player'))
  await inspector.loadSamples('feed')
  const kinds = new Set(inspector.state.samples.map(({ contentKind }) => contentKind))
  const releases = inspector.state.samples.map(({ values }) => values.releaseId)
  // A Set as large as the list means that no releaseId occurs twice.
  expect([[...kinds], new Set(releases).size]).toEqual([['drama'], releases.length])
  await inspector.loadSamples('premiere')
  expect([inspector.state.samples, inspector.state.message]).toEqual([[], expect.stringContaining('暂无匹配')])
  inspector.select(pageOf('pages/consume/author-profile'))
  await inspector.loadSamples('feed')
  const [author] = inspector.state.samples
  if (author) inspector.chooseSample(author)
  expect(Object.keys(inspector.state.values)).toEqual(['userId'])
})

it('keeps what was typed when the access is lost on the way', async () => {
  const inspector = await openInspector()
  inspector.select(pageOf(LOBBY))
  inspector.setValue('premiereId', 'typed')
  await phone.fail({ path: CAPABILITY, does: 'refuse', status: 503 })
  const opening = inspector.open()
  // open() took its values before this line, but the refusal saves the state as it stands when the
  // answer arrives, so this text is kept too.
  inspector.setValue('ticketId', 'typed meanwhile')
  await opening
  expect([inspector.state.access, calls]).toEqual(['refused', []])
  // Hiding saves only while access is granted. After the refusal the page is empty, and saving
  // that would wipe what the refusal had just kept.
  inspector.hide()
  await phone.clearFaults()
  inspector.show()
  await vi.waitFor(() => expect(inspector.state.access).toBe('granted'))
  expect([inspector.state.selected?.route, inspector.state.values]).toEqual([
    LOBBY,
    { premiereId: 'typed', ticketId: 'typed meanwhile' },
  ])
})

it('opens nothing once the tester has left, and shows the same page on the way back', async () => {
  const inspector = await openInspector()
  inspector.setFilter('message')
  inspector.select(pageOf(LOBBY))
  inspector.setValue('ticketId', 't1')
  inspector.setValue('premiereId', 'p1')
  const opening = inspector.open()
  // Hiding raises the rounds while open() still waits for its access check, so the answer is
  // dropped before any navigation.
  inspector.hide()
  await opening
  expect(calls).toEqual([])
  const again = await openInspector()
  expect([again.state.filter, again.state.selected?.route, again.state.values]).toEqual([
    'message',
    LOBBY,
    { ticketId: 't1', premiereId: 'p1' },
  ])
  // Saved state belongs to one owner: the check finds another id and starts again from the empty
  // state.
  await phone.signInAs('chenmo')
  const other = await openInspector()
  expect([other.state.filter, other.state.selected]).toEqual(['home', null])
})

it('is closed to people who are no testers', async () => {
  await phone.signInAs('chujian')
  // openInspector cannot be used here, since it waits for an access that never comes.
  const { result } = phone.open(usePageInspector)
  await vi.waitFor(() => expect(result.state.access).toBe('refused'))
})

it('drops samples that come after another page was chosen', async () => {
  const inspector = await openInspector()
  inspector.select(pageOf(LOBBY))
  const loading = inspector.loadSamples('premiere')
  // Choosing a page raises the load round and ends the loading mark itself; the late answer then
  // touches neither samples nor message.
  inspector.select(pageOf('pages/consume/player'))
  await loading
  expect([inspector.state.samples, inspector.state.message, inspector.state.isLoadingSamples]).toEqual([[], '', false])
})

// A name is trimmed, then must begin with a letter and go on with letters, digits or underscores.
// "1st" fails at its digit and "a-b" at its hyphen, while " from_2 " is added with an empty value.
it.each([
  ['1st', '请输入参数名，例如 premiereId', {}],
  ['a-b', '请输入参数名，例如 premiereId', {}],
  [' from_2 ', '', { from_2: '' }],
])('takes "%s" for the name of a parameter, or says why not', async (name, message, values) => {
  const inspector = await openInspector()
  inspector.select(pageOf('pages/consume/search'))
  inspector.setExtraKey(name)
  inspector.addParameter()
  expect([inspector.state.message, inspector.state.values]).toEqual([message, values])
})

it('steps back to the list first, also while a page is loading that never comes', async () => {
  const inspector = await openInspector()
  inspector.select(pageOf('pages/me/settings'))
  let giveUp: (outcome: NavigationOutcome) => void = () => undefined
  // A promise runs its executor at once, so giveUp is the real resolve before open() is called.
  outcome = new Promise((resolve) => (giveUp = resolve))
  const opening = inspector.open()
  await vi.waitFor(() => expect(calls).toHaveLength(1))
  // The entries are evaluated from left to right: the first call closes the page, the second finds
  // the list already there.
  expect([inspector.takesBack(), inspector.state.selected, inspector.takesBack()]).toEqual([true, null, false])
  giveUp({ ok: false, reason: 'cancelled' })
  await opening
  // The cancelled visit does yield a failure message, but closing the page has raised the opening
  // round, so it is not shown.
  inspector.show()
  expect([inspector.state.message, overPages.value]).toEqual(['', undefined])
})

it('says that a page could not be opened, and leaves no way back from nowhere', async () => {
  const inspector = await openInspector()
  inspector.select(pageOf('pages/me/mine-home'))
  outcome = { ok: false, reason: 'failed' }
  await inspector.open()
  // A tab page is reached by switchTab, and its address carries no query.
  expect(calls).toEqual([expect.objectContaining({ kind: 'switchTab', url: '/pages/me/mine-home' })])
  expect([inspector.state.message, overPages.value]).toEqual(['页面打开失败，请返回目录重试', undefined])
})
