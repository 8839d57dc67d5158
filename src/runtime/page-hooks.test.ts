import { expect, it, vi } from 'vitest'
import { getStartupGate } from '@/features/consume/home/startup-gate'
import { createMinorModeState, minorMode } from '@/features/minor-mode/minor-mode-state'
import { relaunchPage, startPageHost, topPage } from '@/platform/page-host'
import { signInAs, signOut } from '../../tests/support/account-app'
import { installSharedPageHooks } from './page-hooks'

it.each([
  [false, 'pages/consume/search'],
  [true, 'pages/consume/home'],
])('judges who becomes known during the start by their own minor mode (%s)', async (enabled, route) => {
  let finishStart = (): void => undefined
  const isFinished = new Promise<void>((resolve) => (finishStart = resolve))
  vi.spyOn(getStartupGate(), 'whenFinished').mockReturnValue(isFinished)
  const status = { enabled, roundStartedAtMs: 0, remainingMs: 600_000, serverTimeMs: Date.now() }
  vi.stubGlobal('fetch', async () => Response.json({ data: status }))
  startPageHost({ pages: () => () => Promise.resolve({ default: {} }), hooks: {} })
  const removeHooks = installSharedPageHooks()
  await relaunchPage('/pages/consume/search')
  signInAs('ana')
  minorMode.state.subject = 'ana'
  finishStart()
  await vi.waitFor(() => expect(minorMode.state.status).toBeDefined())
  await vi.waitFor(() => expect(topPage()?.route).toBe(route))

  removeHooks()
  signOut()
  Object.assign(minorMode.state, createMinorModeState().state)
})
