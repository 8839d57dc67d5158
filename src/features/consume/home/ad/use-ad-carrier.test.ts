/*
 * Plays the feed's part towards `useAdCarrier`. A small shell set on `window` collects in `told`
 * what the carrier emits and keeps its handlers in `listeners`. Each test calls `open` first,
 * sends commands through `command`, and reads the answers with `heard`.
 */
import { mount, type VueWrapper } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { defineComponent, nextTick } from 'vue'
import type { NativeWindow } from '@/platform/shell'
import { COMMAND_EVENT, TEMPLATE_WINDOW_ID } from './home-ad-messages'
import { useAdCarrier } from './use-ad-carrier'

const listeners = new Set<(message: unknown) => void>()
let told: string[] = []
let carrier: ReturnType<typeof useAdCarrier>
let view: VueWrapper

beforeEach(() => void vi.spyOn(console, 'info').mockReturnValue(undefined))
afterEach(() => {
  view.unmount()
  delete window.tavloShell
})

function open(id = 'own'): void {
  const own: NativeWindow = { id, show: () => {}, hide: () => {}, close: () => {} }
  told = []
  const appEvents = {
    // Joins the values in the order of their fields, so `{ type: 'mounted', session: 1, windowId:
    // 'own' }` reads `mounted 1 own`. Reordering the fields of an event would break the
    // expectations.
    emit: (_name: string, message: object) => void told.push(Object.values(message).join(' ')),
    on(name: string, listener: (message: unknown) => void) {
      if (name === COMMAND_EVENT) listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
  const windows = { own, find: () => undefined, create: () => own }
  // Set before mounting, because the carrier reads its window's id and says `ready` during setup.
  window.tavloShell = { ready: Promise.resolve(), modules: { windows, appEvents } }
  view = mount(
    defineComponent(() => {
      carrier = useAdCarrier()
      return () => null
    }),
  )
}

async function command(type: string, session?: number, rest: object = {}): Promise<void> {
  for (const listener of listeners) listener({ type, windowId: 'own', session, ...rest })
  // The carrier answers a `mount` after a tick of its own, so the answer is there once this
  // resolves.
  await nextTick()
}
const mountAd = (session: number, changes: object = {}) =>
  command('mount', session, {
    left: 0,
    top: 0,
    width: 400,
    height: 700,
    hasNext: true,
    neighbors: { previous: `before-${session}`, next: null },
    ...changes,
  })
/**
 * Empties the list as it reads, so each check sees only what came since the last one.
 */
const heard = () => told.splice(0)

it('says when it listens, and loads an ad only once its window can be seen', async () => {
  open()
  expect(heard()).toEqual(['ready own'])
  // Nothing is mounted and the carrier's session is still 0, so this command is dropped.
  await command('activate', 1)
  await mountAd(1)
  expect([heard(), carrier.state.shown]).toEqual([['mounted 1 own'], false])
  await command('activate', 1)
  expect(carrier.state.shown).toBe(true)
  carrier.loaded({ session: 1 })
  expect(heard()).toEqual(['loaded 1 own'])
})

it('tells that the viewer has gone, and nothing of the ad after that', async () => {
  open()
  await mountAd(1)
  await command('activate', 1)
  heard()
  carrier.change(2)
  // Slide 1 is the ad itself. Coming to rest there is no exit, so `finish` tells nothing.
  carrier.change(1)
  carrier.finish()
  expect(heard()).toEqual(['swipe-change 1 own', 'swipe-change 1 own'])
  // Slide 0 is the work before the ad, which gives the direction -1.
  carrier.change(0)
  carrier.finish()
  expect(heard()).toEqual(['swipe-change 1 own', 'swipe-finished 1 own', 'exit 1 -1 own'])

  // While exiting, the carrier ignores failures, changes and `activate`. The slide stays active
  // until `release` comes with its session number.
  carrier.failed({ session: 1, code: '5' })
  carrier.change(2)
  await command('activate', 1)
  expect([heard(), carrier.state.shown, carrier.state.active]).toEqual([[], false, true])
  await command('release', 1)
  expect(carrier.state.active).toBe(false)
})

it('begins anew with the next ad, and hears nothing more of the one before', async () => {
  open()
  await mountAd(1)
  carrier.change(2)
  await mountAd(2, { hasNext: false })
  heard()
  // `pendingIndex` is back at 1 after the swipe to 2, so the new ad does not inherit the old
  // swipe.
  expect(carrier.state).toMatchObject({ session: 2, pendingIndex: 1, hasNext: false, previousPoster: 'before-2' })
  carrier.failed({ session: 1, code: '5' })
  await command('release', 1)
  expect([heard(), carrier.state.active]).toEqual([[], true])

  view.unmount()
  expect([carrier.state.active, listeners.size]).toEqual([false, 0])
})

it('does nothing in the window that others are copied from', async () => {
  open(TEMPLATE_WINDOW_ID)
  // Addressed to the template's own id, so the rule for the template drops it and not a wrong
  // address.
  await mountAd(1, { windowId: TEMPLATE_WINDOW_ID })
  expect([heard(), carrier.state.active]).toEqual([[`ready ${TEMPLATE_WINDOW_ID}`], false])
})
