/*
 * Follows the curtain call from thanks through closing to cta, by way of the data-phase attribute.
 * Voice state and mode come in as props, and fake time stands for the waiting between them.
 * Together the tests fix which of these may end the thanks: a voice that ends, a long silence or a
 * click.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import ConferenceCurtainCallScreen from './ConferenceCurtainCallScreen.vue'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * Mounts a real premiere unless the props say otherwise. phaseAfter moves the clock, lets Vue
 * render and then reads the phase, so a wait of 0 tells the phase right now.
 */
function open(props: InstanceType<typeof ConferenceCurtainCallScreen>['$props']) {
  const screen = mount(ConferenceCurtainCallScreen, { props: { presentation: 'production', ...props } })
  const phaseAfter = async (ms: number): Promise<string | undefined> => {
    vi.advanceTimersByTime(ms)
    await nextTick()
    return screen.attributes('data-phase')
  }
  return { screen, phaseAfter }
}

it('hears the author out, however late the voice begins and however long it takes', async () => {
  const { screen, phaseAfter } = open({ mode: 'voice', voiceState: 'loading' })
  expect(await phaseAfter(6000)).toBe('thanks')
  // Nobody knows yet how long it is.
  expect(screen.text()).not.toContain('—')
  await screen.setProps({ voiceState: 'playing' })
  // The 18 seconds granted to a silent voice run out during this minute, and that must not cut off
  // a voice that is playing.
  expect(await phaseAfter(60_000)).toBe('thanks')
  await screen.setProps({ voiceState: 'ended' })
  expect([await phaseAfter(0), await phaseAfter(1600)]).toEqual(['closing', 'cta'])
  screen.unmount()
})

it('lets the curtain fall when no voice comes, and waits for whoever reads', async () => {
  const silent = open({ mode: 'voice', voiceState: 'loading' })
  // 17,999 ms and one more make exactly 18 seconds of silence.
  expect([await silent.phaseAfter(17_999), await silent.phaseAfter(1)]).toEqual(['thanks', 'closing'])
  // The house goes dark but keeps its room, or the stage would jump.
  expect(silent.screen.find('.house--dark').exists()).toBe(true)
  silent.screen.unmount()

  const { screen, phaseAfter } = open({ mode: 'voice', voiceState: 'loading' })
  // Changing to text must call off the silence limit, or the thanks would vanish while they are
  // read. From then on only the button ends them.
  await screen.setProps({ mode: 'text' })
  expect(await phaseAfter(600_000)).toBe('thanks')
  await screen.get('.app-button').trigger('click')
  expect(await phaseAfter(1600)).toBe('cta')
  screen.unmount()
})

it('never calls thanks missing while they are heard', async () => {
  const { screen } = open({ mode: 'voice', voiceState: 'playing' })
  expect(screen.text()).not.toContain('主创致谢暂不可用')
  await screen.setProps({ mode: 'text' })
  expect(screen.text()).toContain('主创致谢暂不可用')
  screen.unmount()
})
