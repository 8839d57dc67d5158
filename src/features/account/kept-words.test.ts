/*
 * Checks how unsent words are kept for each account, field and place, and when they go: once sent,
 * after 30 days, or with the account. Stored notes are read through newly made fields, as after a
 * start. Fields that take text from guests are tested on open pages, since those notes live in
 * memory and pass to whoever signs in next. The phone begins each test with linwan signed in.
 */
import * as v from 'valibot'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { clearLocalAccountData } from '@/features/settings/clear-local-account-data'
import { emitAppVisibility } from '@/platform/app-visibility'
import { forgetServerTime, monotonicNowMs, noteServerTime } from '@/platform/clock'
import { effectScope, nextTick, ref } from 'vue'
import { openOwnPhone, type OwnPhone } from '../../../tests/support/own-phone'
import { getAccountState } from './account-state'
import { createKeptChanges } from './kept-changes'
import { createKeptWords, forgetAllWords, forgetOldWords, keptText } from './kept-words'

let phone: OwnPhone
beforeEach(async () => void (phone = await openOwnPhone()))
afterEach(() => {
  phone.close()
  vi.useRealTimers()
  window.localStorage.clear()
})

function endSession(): void {
  getConsumerSession().clearSession()
  getAccountState().expire()
}

/** As after a start: nothing but the storage remembers anything. */
const openField = () => createKeptWords('stars', v.object({ stars: v.number() }))

it('gives back, for each place, what still fits', () => {
  // A string doesn't fit the schema that openField uses, so this place reads as undefined and
  // isn't listed.
  createKeptWords('stars', v.string()).keep('an older form', 'a')
  openField().keep({ stars: 3 }, 'b')
  // The name begins like the other field's. The colon behind the field name keeps "stars:" from
  // finding it.
  createKeptWords('stars-reply', v.string()).keep('another field', 'c')
  expect([openField().read('a'), openField().read('b'), openField().places()]).toEqual([undefined, { stars: 3 }, ['b']])
  openField().forget('b')
  expect(openField().places()).toEqual([])
})

it('keeps them for their owner, until they close their account', async () => {
  openField().keep({ stars: 3 })
  endSession()
  // This field has no way to join texts, so nothing is kept while nobody is signed in.
  openField().keep({ stars: 1 })
  expect(openField().read()).toBeUndefined()
  await phone.signInAs('chenmo')
  expect(openField().read()).toBeUndefined()
  openField().keep({ stars: 5 })
  await phone.signInAs('linwan')
  expect(openField().read()).toEqual({ stars: 3 })
  // Takes the words out of sight but leaves them on the phone: they are back with the next
  // sign-in.
  await clearLocalAccountData()
  expect(openField().read()).toBeUndefined()
  await phone.signInAs('linwan')
  expect(openField().read()).toEqual({ stars: 3 })
  // Deletes by the prefix of this account, so chenmo's five stars outlast it.
  forgetAllWords(getAccountState().getAccountId() ?? '')
  expect(openField().read()).toBeUndefined()
  await phone.signInAs('chenmo')
  expect(openField().read()).toEqual({ stars: 5 })
})

it('has changes until the server has them, and never puts them over what is changed elsewhere after that', () => {
  const openForm = () => createKeptChanges('story', v.object({ title: v.string(), intro: v.string() }))
  const [before, saved] = [
    { title: '雨', intro: '旧' },
    { title: '雨夜', intro: '旧' },
  ]
  openForm().keep(saved, before)
  const elsewhere = { title: '雨', intro: '新' }
  // The title was changed here and the intro elsewhere, so both changes are shown and nothing
  // overlaps.
  expect(openForm().takeUp(elsewhere)).toEqual({
    values: { title: '雨夜', intro: '新' },
    hasOverlap: false,
    hasChanges: true,
  })
  // Both sides changed the title from "雨". The one typed here is shown, and the overlap is
  // reported.
  expect(openForm().takeUp({ title: '雪', intro: '旧' })).toMatchObject({ values: saved, hasOverlap: true })
  // The server now has the same, so this call also forgets the kept form. Otherwise the next one
  // would put "雨夜" over the later "雪夜".
  expect(openForm().takeUp(saved)).toMatchObject({ hasChanges: false })
  const later = { title: '雪夜', intro: '旧' }
  expect(openForm().takeUp(later)).toEqual({ values: later, hasOverlap: false, hasChanges: false })
})

const DAY_MS = 86_400_000

it('forgets them after 30 days', () => {
  vi.useFakeTimers({ toFake: ['Date', 'performance'] })
  noteServerTime(Date.now(), monotonicNowMs())
  openField().keep({ stars: 3 }, 'old')
  vi.advanceTimersByTime(20 * DAY_MS)
  openField().keep({ stars: 4 }, 'new')
  // The first note is now 30 days and a millisecond old, the second 10 days and a millisecond.
  vi.advanceTimersByTime(10 * DAY_MS + 1)
  expect(openField().places()).toEqual(['new'])
  // Listing the places only passes over the old note. It is still stored, and counted, until
  // forgetOldWords runs.
  const count = window.localStorage.length
  forgetOldWords()
  expect(count - window.localStorage.length).toBe(1)
})

// The days by which the phone's clock is off when the words are written, and later. In both cases
// that clock makes them look 31 days old, one more than the limit, though no time has passed.
it.each([
  ['ahead', 0, 31],
  ['behind, and is right again', -31, 0],
])("keeps today's words on a phone whose clock is 31 days %s", (_how, daysAhead, laterDaysAhead) => {
  const today = Date.now()
  vi.useFakeTimers({ toFake: ['Date', 'performance'], now: today + daysAhead * DAY_MS })
  noteServerTime(today, monotonicNowMs())
  openField().keep({ stars: 3 })
  // In the phone's settings.
  emitAppVisibility('hidden')
  vi.setSystemTime(today + laterDaysAhead * DAY_MS)
  emitAppVisibility('visible')
  const expectKept = (): void => {
    forgetOldWords()
    expect(openField().read()).toEqual({ stars: 3 })
  }
  expectKept()
  // After a start, until the server has answered.
  forgetServerTime()
  // With the phone's clock alone to go by, the note has to stay as well.
  expectKept()
})

it('lets a text wait for whoever wrote it, in each place', async () => {
  const work = ref('a')
  const open = () => phone.open(() => keptText('remark', () => work.value)).result
  const text = open()
  text.value = '好看'
  work.value = 'b'
  await nextTick()
  expect(text.value).toBe('')
  work.value = 'a'
  await nextTick()
  expect([text.value, open().value]).toEqual(['好看', '好看'])
  // The field now shows the guest's note, which is empty, while linwan's waits in the storage.
  endSession()
  expect(text.value).toBe('')
  text.value = '还没登录'
  await phone.signInAs('chenmo')
  expect([text.value, open().value]).toEqual(['还没登录', '还没登录'])
  // What the guest typed went to chenmo, who signed in first, so linwan finds only the older text.
  await phone.signInAs('linwan')
  expect(text.value).toBe('好看')
  endSession()
  text.value = '还想再看一遍'
  await phone.signInAs('linwan')
  // This time there was an older text, and the guest's goes behind it on a new line.
  expect([text.value, open().value]).toEqual(['好看\n还想再看一遍', '好看\n还想再看一遍'])
  text.value = ''
  expect(open().value).toBe('')
})

it('is one note on two pages and in another window: after each letter, and once it is sent', () => {
  const [first, second] = [1, 2].map(() => phone.open(() => keptText('remark', () => 'a')).result)
  if (!first || !second) throw new Error('There are no fields')
  first.value = '好'
  // Reads "好" through the second field before adding to it, so a stale copy there would lose the
  // first letter.
  second.value += '看'
  expect(first.value).toBe('好看')
  // The other window writes to the same storage.
  const [key = ''] = Object.keys(window.localStorage).filter((one) => one.endsWith('remark:a'))
  const other = (window.localStorage.getItem(key) ?? '').replace('好看', '真好看')
  window.localStorage.setItem(key, other)
  // A browser doesn't send this event to the window that did the writing, so the test sends it.
  window.dispatchEvent(new StorageEvent('storage', { key }))
  expect([first.value, second.value]).toEqual(['真好看', '真好看'])
  const sending = first.beginSending()
  second.value = '真好看！'
  // What was sent was "真好看". The field has changed since, so the arrival leaves it alone.
  sending.hasArrived()
  expect(first.value).toBe('真好看！')
  // Nothing was typed between the start and the arrival, so both fields are emptied.
  first.beginSending().hasArrived()
  expect([first.value, second.value]).toEqual(['', ''])
})

it.each([
  ['', ''],
  ['昨天写的', '昨天写的'],
  ['好看', ''],
])('has sent the words of a guest who becomes known meanwhile, and leaves "%s" from before', async (before, left) => {
  const text = phone.open(() => keptText('remark', () => 'a')).result
  text.value = before
  endSession()
  text.value = '好看'
  const sending = text.beginSending()
  await phone.signInAs('linwan')
  // Signing in joined "昨天写的" and "好看" in one note and remembered the older text as what stays. If
  // the older text was "好看" too, joining gives the same words once, and nothing stays behind.
  sending.hasArrived()
  expect(text.value).toBe(left)
})

it('keeps what a guest has typed when the panel with the field is closed, until their page ends', () => {
  endSession()
  const open = () => keptText('remark', () => 'a')
  const page = phone.open(() => effectScope())
  const panel = page.result.run(open)
  if (panel) panel.value = '好看'
  // Ends the panel's scope but not the page. The note belongs to the page that was on top when it
  // was first written.
  page.result.stop()
  const next = phone.open(open)
  expect(next.result.value).toBe('好看')
  // Closing a page that has only read the note doesn't take it away.
  next.close()
  expect(open().value).toBe('好看')
  page.close()
  expect([open().value, next.result.value]).toEqual(['', ''])
})
