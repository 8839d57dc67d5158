import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getAccountState } from '@/features/account/account-state'
import { openAccountApp, signInAs, type AccountApp } from '../../../../../../tests/support/account-app'
import { startVoiceOutboxWorker, stopVoiceOutboxWorker, voiceOutboxWorker } from './voice-outbox-worker'

let app: AccountApp
const runArchives = vi.fn()

beforeEach(() => {
  app = openAccountApp()
  voiceOutboxWorker.runArchives = runArchives
})
afterEach(() => {
  stopVoiceOutboxWorker()
  voiceOutboxWorker.runs.clear()
  delete voiceOutboxWorker.runArchives
  app.close()
})

function startTransfer(owner: string): AbortSignal {
  const run = new AbortController()
  voiceOutboxWorker.runs.set(owner, run)
  return run.signal
}

it('stops the transfers of whoever is no longer signed in', () => {
  signInAs('ana')
  startVoiceOutboxWorker()
  const [ofAna, ofBo] = [startTransfer('ana'), startTransfer('bo')]
  getAccountState().login('ana')
  expect([ofAna.aborted, ofBo.aborted]).toEqual([false, true])
  stopVoiceOutboxWorker()
  expect([ofAna.aborted, voiceOutboxWorker.enabled]).toEqual([true, false])
})

it('stays off on iOS until the user has agreed to AI services', () => {
  const system = { read: () => ({ family: 'app', osName: 'iOS' }) }
  Object.assign(window.tavloShell?.modules ?? {}, { system })
  runArchives.mockClear()
  signInAs('ana')
  startVoiceOutboxWorker()
  expect([voiceOutboxWorker.enabled, runArchives.mock.calls.length]).toEqual([false, 0])
})
