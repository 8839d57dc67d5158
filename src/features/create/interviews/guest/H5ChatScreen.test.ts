/*
 * Mounts the chat screen alone, with a hand-made session and props, to check what it shows in a
 * given phase. Nothing is sent: the test plays the parent and sets the busy state itself.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { createAnswerSession } from '../invitation/answer-session'
import H5ChatScreen from './H5ChatScreen.vue'

it.each([
  ['查询提交结果', '查询中…'],
  ['重试原回答', '提交中…'],
])('shows that it works on "%s", while nobody knows yet whether an answer has arrived', async (label, waitLabel) => {
  const session = { ...createAnswerSession('i1'), phase: 'unknown' as const }
  const screen = mount(H5ChatScreen, {
    props: { session, loading: false, recoveryBusy: false, canRetryOriginal: true },
  })
  const button = screen.findAll('button').find((one) => one.text() === label)
  await button?.trigger('click')
  await screen.setProps({ recoveryBusy: true })
  // Comparing the whole list proves that exactly one element is busy and that it carries the wait
  // label of the pressed button.
  expect(screen.findAll('[aria-busy]').map((one) => one.text())).toEqual([expect.stringContaining(waitLabel)])
})

it.each([
  ['chatting', '', true],
  ['exhausted', '', false],
  ['unknown', '我说过的话', false],
] as const)('asks for an answer only where one can be written (%s)', (phase, draftText, isAsked) => {
  // The token is there in each case, so the outcome hangs on phase and draft.
  const session = { ...createAnswerSession('i1'), capabilityToken: 'token', phase, draftText }
  const screen = mount(H5ChatScreen, {
    props: { session, loading: false, recoveryBusy: false, canRetryOriginal: true },
  })
  expect(screen.text().includes('请在下方填写采访回答')).toBe(isAsked)
})
