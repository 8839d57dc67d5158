/*
 * Checks when the credits report their end and which lines they show. The first test drives fake
 * time and the animation event against one mounted screen, then unmounts another early. The second
 * mounts a fresh screen for each set of props and compares only its text.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { CeremonyContent } from '../../live/program-decode'
import ConferenceCreditsScreen from './ConferenceCreditsScreen.vue'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const unavailable = { tts: 'unavailable', video: 'unavailable', voice: 'unavailable', media: 'unavailable' } as const
const content: CeremonyContent = {
  kind: 'credits',
  storyTitle: '末班轮渡',
  creatorDisplayName: '林晚',
  creatorWords: null,
  curtainThanks: null,
  assetCreatedAt: '2025-06-08T16:30:00Z',
  aiDisclosure: 'known',
  contentState: 'confirmed',
  checkedInNames: ['小雨'],
  omittedCount: 12,
  ...unavailable,
}
const props = { presentation: 'production', durationSeconds: 28, offsetSeconds: 10 } as const

it('is over once: when its time is up, or when the last line has come', async () => {
  const screen = mount(ConferenceCreditsScreen, { props })
  // Of 28 seconds 10 are over, so 18,000 ms remain, and one millisecond earlier nothing may be
  // reported.
  vi.advanceTimersByTime(17_999)
  expect(screen.emitted('roll-complete')).toBeUndefined()
  // The roll ends first here. The minute that follows would bring a second event if the timer
  // still counted.
  await screen.get('.roll').trigger('animationend')
  vi.advanceTimersByTime(60_000)
  expect(screen.emitted('roll-complete')).toHaveLength(1)
  screen.unmount()

  const left = mount(ConferenceCreditsScreen, { props: { ...props, editorial: true } })
  // A screen that is gone must not report an end later.
  left.unmount()
  vi.advanceTimersByTime(60_000)
  expect(left.emitted('roll-complete')).toBeUndefined()
})

it('thanks whoever came, and says what it knows', () => {
  const textOf = (more: object): string => {
    const screen = mount(ConferenceCreditsScreen, { props: { ...props, ...more } })
    const text = screen.text()
    screen.unmount()
    return text
  }
  const known = textOf({ ceremonyContent: content })
  // 16:30 UTC on 8 June is 00:30 on 9 June at UTC+8, hence the later day.
  for (const line of ['小雨', '另有 12 位签到入场的观众', '2025年6月9日', '本故事含 AI 辅助创作内容'])
    expect(known).toContain(line)
  const unknown = textOf({})
  for (const line of ['感谢每位到场观众', '创作日期 · 暂不可用']) expect(unknown).toContain(line)
  expect(textOf({ editorial: true, ceremonyContent: content })).toContain('另有 12 位入场观众')
  // A page to be read leaves the date out when it is unknown, where the roll says that it is
  // unavailable.
  expect(textOf({ editorial: true })).not.toContain('创作日期')
})
