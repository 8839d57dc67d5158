/*
 * Takes the page stack through one journey: settings, a player on top, a page whose setup throws
 * above that, then two steps back. The player and its panel write what they hear into a shared
 * log, and the order of its lines is what the test checks.
 */
import { mount } from '@vue/test-utils'
import { defineComponent, h, onMounted } from 'vue'
import { afterEach, expect, it, vi } from 'vitest'
import { goBack, onHide, onLoad, onReady, onShow, openPage, PageStack, relaunchPage, startPageHost, usePage } from '.'
import type { PageLoader } from '.'
import { addPageStyles } from '@/lib/routes/page-style'
import { PAGE_TABLE } from '@/lib/routes/page-table'

const log: string[] = []

/** Inside a page, any component may listen to it. */
const Panel = defineComponent(() => {
  onShow(() => log.push('panel show'))
  onHide(() => log.push('panel hide'))
  return () => {
    log.push('first drawing')
    return h('p')
  }
})

const Story = defineComponent(() => {
  const page = usePage()
  log.push('setup')
  onLoad((options) => log.push(`load ${options.id}`))
  onMounted(() => log.push('mounted'))
  onReady(() => log.push(`ready ${page.route}`))
  return () => h(Panel)
})

const Broken = defineComponent(() => {
  throw new Error('setup failed')
})

const pages: PageLoader = (route) => {
  // Settings and other routes not named here get a bare `i` element.
  const component = { 'pages/consume/player': Story, 'pages/consume/reader': Broken }[route] ?? { render: () => h('i') }
  return () => Promise.resolve({ default: component })
}

afterEach(() => void log.splice(0))

it('tells a page of its life: with its query before it is drawn, and again when it stands', async () => {
  // Vue hands the error thrown in setup to this handler, so the test can count it and carry on.
  const onError = vi.fn()
  addPageStyles(PAGE_TABLE)
  startPageHost({ pages, hooks: {} })
  const stack = mount(PageStack, {
    attachTo: document.body,
    global: { config: { errorHandler: onError, warnHandler: () => undefined } },
  })
  await relaunchPage('/pages/me/settings')
  expect(document.title).toBe('设置')

  await openPage('/pages/consume/player', { id: 'a b' })
  // Taking the lines out here leaves for the last check just what happens from now on.
  expect(log.splice(0)).toEqual([
    'setup',
    'load a b',
    'first drawing',
    'mounted',
    'panel show',
    'ready pages/consume/player',
  ])

  // A page that fails opens empty, and the app goes on.
  expect(await openPage('/pages/consume/reader')).toEqual({ ok: true })
  expect(onError).toHaveBeenCalledOnce()
  const shown = stack.findAll('.page').map((page) => [page.attributes('data-route'), page.isVisible()])
  // Covered pages stay mounted and are merely hidden.
  expect(shown).toEqual([
    ['pages/me/settings', false],
    ['pages/consume/player', false],
    ['pages/consume/reader', true],
  ])
  await goBack(2)
  expect(stack.findAll('.page')).toHaveLength(1)
  // The one hide dates from the opening of the reader over the player. Closing a page that is
  // already covered brings no second one.
  expect(log).toEqual(['panel hide'])
  stack.unmount()
})
