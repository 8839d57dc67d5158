/*
 * Tests the native text field for danmaku with a faked shell module and a small screen that
 * renders 'native' or 'composer'. A test poses the phone before it mounts the screen, because the
 * field is looked up once, during setup. From there control goes both ways: changes to the shared
 * reactive props end up in called, as what the module was told, and say() speaks as the field,
 * with the handlers' calls in heard.
 */
import { mount, type VueWrapper } from '@vue/test-utils'
import { defineComponent, h, nextTick, reactive } from 'vue'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { isLayerOpen, stepBack } from '@/platform/layers'
import type { DanmakuInputModule } from '@/platform/shell'
import { useNativeDanmakuInput } from './use-native-danmaku-input'

type Listener = Parameters<DanmakuInputModule['prepareDanmakuInput']>[1]

/** An Android phone with a text field for danmaku, and the screen that uses it. */
let called: string[]
let heard: string[]
let say: Listener
/**
 * Names the module call that throws; a name that matches none of them breaks nothing.
 */
let broken: string
let screen: VueWrapper

const danmaku = { composerOpen: false, draft: '好', enabled: true, sending: false }
const props = reactive({ landscapeFullscreen: false, minorMode: false, pageVisible: true, danmaku })

function poseAndroid(platform = 'android'): void {
  const call =
    (name: string) =>
    (...values: unknown[]): void => {
      if (name === broken) throw new Error('gone')
      // The owner, which is the first value, is left out, so an entry starts with the call and the
      // number of the opening, as in 'hide 1 false'.
      called.push([name, ...values.slice(1)].join(' '))
    }
  const lumoDanmakuInput: DanmakuInputModule = {
    supportsDanmakuInput: () => true,
    prepareDanmakuInput: (_owner, listener) => void (say = listener),
    showDanmakuInput: call('show'),
    updateDanmakuInput: call('update'),
    hideDanmakuInput: call('hide'),
    releaseDanmakuInput: call('release'),
  }
  const system = { read: () => ({ family: 'app', platform }) }
  window.tavloShell = { ready: Promise.resolve(), modules: { system, lumoDanmakuInput } }
}

function openScreen(): void {
  const hear = (event: string) => (text?: string) => void heard.push(text === undefined ? event : `${event} ${text}`)
  const handlers = {
    draft: hear('draft'),
    send: hear('send'),
    enable: () => hear('enable')(),
    disable: () => hear('disable')(),
    close: () => hear('close')(),
  }
  const Screen = defineComponent(() => {
    const isNative = useNativeDanmakuInput('player', props, handlers)
    return () => h('p', isNative.value ? 'native' : 'composer')
  })
  screen = mount(Screen)
}

beforeEach(() => {
  called = []
  heard = []
  broken = ''
  Object.assign(props, { landscapeFullscreen: false, minorMode: false, pageVisible: true, danmaku: { ...danmaku } })
})
afterEach(() => {
  screen.unmount()
  delete window.tavloShell
})

async function setComposer(change: Partial<typeof danmaku>): Promise<void> {
  props.danmaku = { ...props.danmaku, ...change }
  await nextTick()
}

it('opens in the place of the composer and passes on what is written', async () => {
  poseAndroid()
  openScreen()
  expect(screen.text()).toBe('native')
  await setComposer({ composerOpen: true })
  say('1', 'draft', '好看')
  say('1', 'send', '好看')
  await setComposer({ sending: true })
  await setComposer({ composerOpen: false, sending: false })
  await setComposer({ composerOpen: true })
  // The first opening has nothing to say any more.
  say('1', 'send', '好看')
  // The text that comes with a close is passed on as a draft first, so what is half written isn't
  // lost.
  say('2', 'close', '写到一半')
  // Repeats are dropped, because sending asks for an update twice: after the send action and when
  // the sending flag changes.
  expect([...new Set(called)]).toEqual([
    'show 1 好 true false 1',
    'update 1 true true 1',
    'hide 1 false',
    'show 2 好 true false 1',
  ])
  expect(heard).toEqual(['draft 好看', 'send 好看', 'draft 写到一半', 'close'])
})

it('is closed by the way back, which then leaves the page again', async () => {
  poseAndroid()
  openScreen()
  await setComposer({ composerOpen: true })
  // The way back only asks for closing; the field goes when composerOpen has become false.
  stepBack()
  expect(heard).toEqual(['close'])
  await setComposer({ composerOpen: false })
  expect([called.at(-1), isLayerOpen()]).toEqual(['hide 1 false', false])
})

it('closes with its page, and gives way to the composer on a turned phone', async () => {
  poseAndroid()
  openScreen()
  await setComposer({ composerOpen: true })
  props.pageVisible = false
  await nextTick()
  // It says true since the page went, where an ordinary closing says false. The composer still
  // counted as open, so the screen is asked to close it.
  expect([called.at(-1), heard]).toEqual(['hide 1 true', ['close']])
  Object.assign(props, { pageVisible: true, landscapeFullscreen: true })
  await nextTick()
  expect(screen.text()).toBe('composer')
})

it.each(['unavailable', 'show', 'update'])('leaves the draft to the composer when it fails: %s', async (failure) => {
  poseAndroid()
  // 'unavailable' matches no call, so nothing throws in that case and the field itself reports the
  // failure.
  broken = failure
  openScreen()
  await setComposer({ composerOpen: true })
  if (failure === 'unavailable') say('1', 'unavailable')
  await setComposer({ sending: true })
  expect(screen.text()).toBe('composer')
  expect(heard).toEqual([])
})

it('is not there on other phones', () => {
  poseAndroid('ios')
  openScreen()
  expect(screen.text()).toBe('composer')
})
