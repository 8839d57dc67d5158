/*
 * Takes a guest through the theater: the arrival at the seat, the way into the premiere and the
 * sheet for words to the author. The arrival is measured in fake time, with a pause in the middle.
 * The other tests use the buttons and the exposed handleBack, which tells by its result whether it
 * had something to close.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import ConferenceTheaterScreen from './ConferenceTheaterScreen.vue'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const TICKET = { presentation: 'production', seatLabel: '亲友团票席', seatCode: 'B-08', guestName: '小雨' } as const

async function afterMs(ms: number): Promise<void> {
  vi.advanceTimersByTime(ms)
  await nextTick()
}

it('leads to the own seat, lights it and says so, and waits while nobody looks', async () => {
  const screen = mount(ConferenceTheaterScreen, { props: TICKET })
  // Three things at once: the part of the header after the dot, whether the own seat is lit, and
  // whether a status is announced.
  const seen = (): string[] => [
    /· (.*)$/.exec(screen.get('header p').text())?.[1] ?? '',
    screen.find('.seat--own').exists() ? 'lit' : 'dark',
    screen.find('[role=status]').exists() ? 'announced' : 'silent',
  ]
  // Before anybody is seated isArriving is true already, though nothing is lit or announced.
  expect([...seen(), screen.vm.isArriving]).toEqual(['等待入座', 'dark', 'silent', true])

  await screen.setProps({ seated: true })
  expect(seen()).toEqual(['本人入座', 'dark', 'silent'])
  await afterMs(500)
  await screen.setProps({ paused: true })
  // This minute is spent paused and doesn't count: 500 ms before it and 499 after it make 999, one
  // short of the reveal.
  await afterMs(60_000)
  await screen.setProps({ paused: false })
  await afterMs(499)
  expect(seen()).toEqual(['本人入座', 'dark', 'silent'])
  await afterMs(1)
  expect(seen()).toEqual(['本人入座', 'lit', 'announced'])
  // 1000 ms to the reveal and 1600 more make 2600, when the arrival is over. The seat stays lit,
  // only the announcement goes.
  await afterMs(1600)
  expect([...seen(), screen.vm.isArriving]).toEqual(['等待开场', 'lit', 'silent', false])

  // The same ticket, read again.
  await screen.setProps({ seatCode: 'B-08', guestName: '小雨 ' })
  // The seat and its code are the same, so a change in the guest's name must not start the arrival
  // again. Another code does.
  expect(seen()[0]).toBe('等待开场')
  await screen.setProps({ seatCode: 'B-09' })
  expect(seen()).toEqual(['本人入座', 'dark', 'silent'])
  screen.unmount()
})

it('opens the way in by the word of the server', async () => {
  const screen = mount(ConferenceTheaterScreen, { props: { ...TICKET, countdownText: '距开场 12 分钟' } })
  const enter = screen.findAll('button').at(-1)
  expect([enter?.text(), enter?.attributes('disabled')]).toEqual(['距离开场 12 分钟', ''])
  // The server's state outweighs a countdown text that is still set.
  await screen.setProps({ serverState: 'live' })
  expect([enter?.text(), enter?.attributes('disabled')]).toEqual(['进入首映礼现场', undefined])
  await enter?.trigger('click')
  expect(screen.emitted('continue')).toHaveLength(1)
  screen.unmount()
})

it('keeps what was written for the author, and closes the sheet before the page', async () => {
  const screen = mount(ConferenceTheaterScreen, { attachTo: document.body })
  const open = (): Promise<void> => screen.findAll('.act').at(1)!.trigger('click')
  expect(screen.vm.handleBack()).toBe(false)
  await open()
  await screen.get('textarea').setValue('今晚真好')
  // True means that the sheet was closed and the page stays. The next call finds nothing open and
  // returns false.
  expect(screen.vm.handleBack()).toBe(true)
  await nextTick()
  expect(screen.vm.handleBack()).toBe(false)
  await open()
  expect(screen.get<HTMLTextAreaElement>('textarea').element.value).toBe('今晚真好')
  screen.unmount()
})
