/*
 * Opens a page whose component is joined to a module by useViewModule and records what arrives on
 * either side in one shared log. Setup hands out the link and the module's start hands out the
 * context, so a test can send from both ends once the page is open. Deliveries are later tasks, so
 * the tests wait before they expect them in the log.
 */
import { mount, type VueWrapper } from '@vue/test-utils'
import { defineComponent, h } from 'vue'
import { afterEach, expect, it, vi } from 'vitest'
import { PageStack, relaunchPage, startPageHost } from './page-host'
import { useViewModule, type ViewContext, type ViewLink } from './view-link'

interface Watched {
  command: { type: string }
}
interface Calls {
  painted: { frame: number }
}

const log: string[] = []
let link: ViewLink<Watched>
let context: ViewContext<Calls>
let stack: VueWrapper | undefined

const Painter = defineComponent(() => {
  link = useViewModule<Watched, Calls>(
    (given) => {
      context = given
      log.push('start')
      return {
        change: (name, next, previous) => log.push(`${name} ${previous?.type ?? '-'} > ${next.type}`),
        destroy: () => log.push('destroy'),
      }
    },
    { painted: ({ frame }) => log.push(`painted ${frame}`) },
  )
  // Set before the mount, so it waits until the module has started; with no earlier value the log
  // shows a dash.
  link.set('command', { type: 'early' })
  return () => h('canvas', { id: 'stage' })
})

async function openPainter(): Promise<void> {
  startPageHost({ pages: () => () => Promise.resolve({ default: Painter }), hooks: {} })
  stack = mount(PageStack, { attachTo: document.body })
  await relaunchPage('/pages/consume/player')
}

const nextTasks = () => new Promise((resolve) => setTimeout(resolve, 20))

afterEach(() => {
  stack?.unmount()
  log.length = 0
})

it('delivers every value in order and later, as it was when it was set', async () => {
  await openPainter()
  await vi.waitFor(() => expect(log).toEqual(['start', 'command - > early']))
  log.length = 0

  const command = { type: 'play' }
  link.set('command', command)
  // The link took its copy when the value was set, so "play" is still what arrives.
  command.type = 'changed afterwards'
  link.set('command', { type: 'pause' })
  expect(log).toEqual([])
  await vi.waitFor(() => expect(log).toEqual(['command early > play', 'command play > pause']))
})

it('ends with its component: nothing arrives on either side any more', async () => {
  await openPainter()
  await nextTasks()
  expect(context.call('painted', { frame: 1 })).toBe(true)
  await nextTasks()
  expect(log).toContain('painted 1')

  // Accepted, as the component is still there, but isOpen is looked at again on delivery, so frame
  // 2 is dropped once the page is gone.
  context.call('painted', { frame: 2 })
  await relaunchPage('/pages/consume/home')
  stack?.unmount()
  expect(context.call('painted', { frame: 3 })).toBe(false)
  await nextTasks()
  expect(log.filter((line) => line.startsWith('painted'))).toEqual(['painted 1'])
  expect(log).toContain('destroy')
})
