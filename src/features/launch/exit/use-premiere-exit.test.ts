/*
 * Checks which way out of a premiere is taken, with the page host replaced by two stubs. One
 * builds the page stack from short strings, the other refuses the chosen kinds of navigation and
 * notes the rest in `done`. Both read the variables at the time of the call, so a test may set
 * `stack` or `refused` late, even between two calls of `confirm`.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { messages } from '@/platform/messages/message-state'
import type { NavigationCall } from '@/platform/page-host'
import { pageNavigator } from '@/platform/page-host/host'
import { usePremiereExit } from './use-premiere-exit'

let stack: string[]
let refused: NavigationCall['kind'][]
let done: string[]

beforeEach(() => {
  ;[stack, refused, done] = [[], [], []]
  vi.spyOn(pageNavigator, 'stack').mockImplementation(() =>
    stack.map((path, id) => {
      // 'launch/conference-lobby of snow' becomes that route with the premiere id 'snow'. Without
      // ' of ' the page carries no id, and so doesn't count as another premiere's.
      const [route = '', premiereId] = path.split(' of ')
      const options: Record<string, string> = premiereId ? { premiereId } : {}
      return { id, route: `pages/${route}`, fullPath: '', options, isTabRoot: false, component: {}, entryNumber: id }
    }),
  )
  vi.spyOn(pageNavigator, 'run').mockImplementation(async (call) => {
    // A refused call leaves no trace in `done`, which therefore lists only the ways that worked.
    if (refused.includes(call.kind)) return { ok: false, reason: 'failed' }
    done.push(call.kind === 'back' ? `back ${call.count}` : `${call.kind} ${call.url}`)
    return { ok: true }
  })
})
afterEach(messages.hideToast)

const TAB = 'switchTab /pages/launch/conference'
/**
 * The page on top is left out of the search for a chat, so its route needn't be among those of the
 * premiere.
 */
const LIVE = 'h5/premiere-live-share of rain'

it.each([
  ['the chat below', ['social/messages', 'social/chat-thread', LIVE], 'back 1'],
  [
    'the chat behind the pages of the same premiere',
    ['social/chat-thread', 'launch/premiere-drama-detail of rain', 'launch/conference-lobby', LIVE],
    'back 3',
  ],
  ['the tab when another premiere lies between', ['social/chat-thread', 'launch/conference-lobby of snow', LIVE], TAB],
  ['the tab when something else lies between', ['social/chat-thread', 'consume/player', LIVE], TAB],
  ['the tab when nothing is below', [LIVE], TAB],
])('leads back to %s', async (_name, pages, way) => {
  stack = pages
  const exit = usePremiereExit(() => 'rain')
  exit.request()
  expect(exit.returnToChat.value).toBe(way !== TAB)
  await exit.confirm()
  expect(done).toEqual([way])
})

it('leads to the tab once somebody else is signed in', async () => {
  stack = ['social/chat-thread', LIVE]
  const exit = usePremiereExit(() => 'rain')
  exit.request()
  exit.forgetChatOrigin()
  expect(exit.visible.value).toBe(false)
  // The second request looks for the chat anew and must not find it, though the stack is the same.
  exit.request()
  await exit.confirm()
  expect(done).toEqual([TAB])
})

it('opens and closes the question with the way back', () => {
  const exit = usePremiereExit(() => 'rain')
  expect([exit.handleBack(), exit.visible.value]).toEqual([true, true])
  expect([exit.handleBack(), exit.visible.value, done]).toEqual([true, false, []])
})

it('tries every way out, and can be asked again when none is open', async () => {
  stack = ['social/chat-thread', LIVE]
  refused = ['back', 'switchTab', 'relaunch']
  const exit = usePremiereExit(() => 'rain')
  exit.request()
  await exit.confirm()
  expect([messages.state.toast?.text, exit.visible.value]).toEqual(['暂时无法退出首映礼，请重试', true])
  // The question is still open, so it can be confirmed without another request. Back and the tab
  // are refused again, which leaves the relaunch.
  refused = ['back', 'switchTab']
  await exit.confirm()
  expect(done).toEqual(['relaunch /pages/launch/conference'])
})
