/*
 * Checks the sample screens as a whole: that each screen component has a sample, and that no state
 * of any sample says a notice twice or offers payment too loudly. The second test mounts the
 * states one after another in the real document, where `findNoise` reads the text and buttons.
 * Findings are gathered as sentences, so a failure lists all of them at once.
 */
import { mount } from '@vue/test-utils'
import { defineComponent, h } from 'vue'
import { expect, it, vi } from 'vitest'
import { providePage } from '@/platform/page-host/use-page'
import { SCREENS } from './samples'
import type { ScreenSample } from './screen-sample'

it('has every screen in the gallery', () => {
  const files = Object.keys(import.meta.glob('/src/**/*Screen.vue'))
  // "/src/a/CastAcceptScreen.vue" becomes "CastAcceptScreen", which must be a key of the samples.
  const names = files.map((file) => file.slice(file.lastIndexOf('/') + 1, -'.vue'.length))
  expect(names.filter((name) => !(name in SCREENS))).toEqual([])
})

const textsOf = (selector: string): string[] =>
  [...document.querySelectorAll(selector)].map((element) => element.textContent?.trim() ?? '')

const IS_DOUBTFUL = /(支付|交易|下单|处理)结果.*(确认|核对)|无法确认订单状态/
const PAYS = /支付|付款|购买|下单/

/** What is too loud, or said too often, on the page that is open. */
function findNoise(): string[] {
  const notices = textsOf('.state-notice__text')
  // Disabled buttons do not count, and of several filled ones the last in the document is taken.
  const loudest = textsOf('.app-button--filled:not(:disabled)').at(-1) ?? ''
  const mayBePaid = [...notices, ...textsOf('.receipt__heading')].some((notice) => IS_DOUBTFUL.test(notice))
  const page = document.body.textContent ?? ''
  // Splitting at a notice gives one piece more than it occurs, so three pieces mean that it stands
  // there twice. A button that pays is let off when it also speaks of the result or the order.
  return [
    ...notices.filter((notice) => page.split(notice).length > 2).map((notice) => `says twice: ${notice}`),
    ...(mayBePaid && PAYS.test(loudest) && !/结果|订单/.test(loudest) ? [`pays again: ${loudest}`] : []),
  ]
}

async function listen({ route, states, load }: ScreenSample): Promise<string[]> {
  const { default: Screen } = await load()
  return Object.entries(states).flatMap(([name, state]) => {
    const page = defineComponent(() => {
      providePage({ id: 1, route, fullPath: route, options: {} })
      return () => h(Screen, state)
    })
    // Without `attachTo` the page would stay outside the document, and `findNoise` would find
    // nothing.
    const view = mount(page, { attachTo: document.body })
    const noise = findNoise().map((one) => `${name} ${one}`)
    // The next state must find an empty document, or the texts of this one would count as
    // repeated.
    view.unmount()
    return noise
  })
}

it('tells each failure once, and never lets the loudest button pay while a payment is in doubt', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => undefined)
  // Requests never settle, so no answer can move a screen out of the state that its sample gives
  // it.
  vi.stubGlobal('fetch', () => new Promise(() => undefined))
  const noise: string[] = []
  // One at a time, since all screens share the same document body.
  for (const [name, sample] of Object.entries(SCREENS)) {
    noise.push(...(await listen(sample)).map((one) => `${name}: ${one}`))
  }
  expect(noise).toEqual([])
}, 300_000)
