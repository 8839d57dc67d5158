/*
 * Tests the deadline text of a slot and then the mounted application screen, which has three
 * steps. `open` mounts it with one free and one full slot and returns helpers that press its main
 * button and read the step and whether that button is enabled. The screen gets its data as props
 * and answers with events, so the tests play the parent: they set props and look at what was
 * emitted.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { poseZone } from '../../../../tests/support/phone-zone'
import { buildApplyPageContext } from './apply-page-context'
import type { CeremonyRecorderView } from './apply-view'
import ConferenceApplyScreen from './ConferenceApplyScreen.vue'
import type { PremiereSlotOffer } from './premiere-booking'
import { formatSlotDeadline } from './steps/slot-deadline'

const slot = (slotId: string, more: Partial<PremiereSlotOffer> = {}): PremiereSlotOffer => ({
  slotId,
  startsAt: '2026-12-31T20:00:00+08:00',
  capacity: 1,
  reservedCount: 0,
  label: slotId,
  ...more,
})

// The hours run from the deadline to the start on 31 December at 20:00: two days give 48, a year
// gives 365 × 24 = 8760. The deadlines at 18:30 and at the start itself get no such ending. With
// the phone's zone at -8 the text names Beijing time.
it.each([
  ['2026-12-29T20:00:00+08:00', '助力截止于 12月29日 20:00 · 档前48小时'],
  ['2026-12-31T18:30:00+08:00', '助力截止于 12月31日 18:30'],
  ['2026-12-31T20:00:00+08:00', '助力截止于 12月31日 20:00'],
  ['2025-12-31T20:00:00+08:00', '助力截止于 2025年12月31日 20:00 · 档前8760小时'],
  ['2026-12-29T20:00:00+08:00', '助力截止于 12月29日 20:00（北京时间） · 档前48小时', -8],
  [undefined, '助力截止时间待确认', -8],
])('says until when friends can help, for %s', (deadlineAt, text, zone = 8) => {
  poseZone(zone)
  expect(formatSlotDeadline(slot('a', { deadlineAt }))).toBe(text)
})

const noVoice = { waveform: null, playbackProgress: 0, appRequired: false, canChooseAudio: true }
const voiceOf = (phase: CeremonyRecorderView['phase'], hasUploadedSample = false) => ({
  ...noVoice,
  hasUploadedSample,
  recorderState: { phase, recording: null },
})

function open(words: [string, string], more: object = {}) {
  const [creatorWords, curtainThanks] = words
  const slots = [slot('free'), slot('full', { reservedCount: 1 })]
  const props = { context: buildApplyPageContext({ creatorWords, curtainThanks, slots }), ...more }
  const screen = mount(ConferenceApplyScreen, { props })
  const next = () => screen.get('.action-bar button')
  return {
    screen,
    next,
    step: () => screen.get('[role=progressbar]').attributes('aria-valuenow'),
    canGoOn: () => next().attributes('disabled') === undefined,
    // Counts from step 1, so it suits a freshly mounted screen. A disabled button ignores the
    // click, and the screen would then stay where it is.
    async goTo(step: number) {
      for (let at = 1; at < step; at += 1) await next().trigger('click')
    },
  }
}

it.each<[string, [string, string], object, boolean]>([
  ['both texts and the default voice', ['你好', '谢谢'], {}, true],
  ['a text of blanks', ['你好', '  '], {}, false],
  ['an own voice that was never spoken', ['你好', '谢谢'], { voiceMode: 'custom', voice: voiceOf('idle') }, false],
  ['a sample on the server', ['你好', '谢谢'], { voiceMode: 'custom', voice: voiceOf('idle', true) }, true],
  ['a recording that goes on', ['你好', '谢谢'], { voice: voiceOf('recording') }, false],
])('says whether the speeches are ready: %s', async (_name, words, more, isReady) => {
  const page = open(words)
  await page.goTo(2)
  await page.screen.setProps(more)
  expect([page.step(), page.canGoOn()]).toEqual(['2', isReady])
})

it('asks for an evening that is offered, and lets nobody choose a full one', async () => {
  // The chosen slot isn't in the offered list, so having an id is not enough to go on.
  const { screen, goTo, canGoOn, next } = open(['你好', '谢谢'], { selectedSlotId: 'gone' })
  await goTo(3)
  const [free, full] = screen.findAll('.slot')
  // An empty string means that the attribute is there, undefined that it is missing.
  expect([canGoOn(), free?.attributes('disabled'), full?.attributes('disabled')]).toEqual([false, undefined, ''])
  await free?.trigger('click')
  expect(screen.emitted('selectSlot')).toEqual([['free']])
  // The click only emitted the choice; the button is enabled once the parent passes it back.
  await screen.setProps({ selectedSlotId: 'free' })
  await next().trigger('click')
  expect(screen.emitted('submit')).toHaveLength(1)
})

it('lets an author ask what became of their application, and change nothing until then', async () => {
  // The empty thanks would block step 2 in a new application, but not while an outcome is open.
  const { screen, goTo, next } = open(['你好', ''], { outcomeOpen: true })
  await goTo(2)
  expect(screen.findAll('textarea').map((field) => field.attributes('disabled'))).toEqual(['', ''])
  await next().trigger('click')
  expect(screen.findAll('.slot').every((one) => one.attributes('disabled') === '')).toBe(true)
  await next().trigger('click')
  expect(screen.emitted('submit')).toHaveLength(1)
})

it('goes back step by step, and not at all while something is sent', async () => {
  const { screen, goTo, step } = open(['你好', '谢谢'])
  await goTo(3)
  const back = () => screen.get('.page-header button').trigger('click')
  await screen.setProps({ submitting: true })
  await back()
  expect(step()).toBe('3')
  // Now it only asks what became of an earlier one.
  await screen.setProps({ outcomeOpen: true, submissionPhase: 'idle' })
  // From step 3 two presses lead to step 1, and the third emits `back`.
  for (let press = 0; press < 3; press += 1) await back()
  expect([step(), screen.emitted('back')?.length]).toEqual(['1', 1])
})
