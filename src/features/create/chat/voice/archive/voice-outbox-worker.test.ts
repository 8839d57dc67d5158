/*
 * Checks when the worker stops transfers and when it stays off, by reading the archiveWork state
 * that it shares with the uploads.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { getAccountState } from '@/features/account/account-state'
import { openAccountApp, signInAs, type AccountApp } from '../../../../../../tests/support/account-app'
import { archiveWork } from './archive-work'
import { startVoiceOutboxWorker, stopVoiceOutboxWorker } from './voice-outbox-worker'

let app: AccountApp

beforeEach(() => void (app = openAccountApp()))
afterEach(() => {
  stopVoiceOutboxWorker()
  // Stopping aborts transfers but leaves them in the shared map, where the next test would find
  // them.
  archiveWork.transfers.clear()
  app.close()
})

function startTransfer(owner: string): AbortSignal {
  const transfer = new AbortController()
  archiveWork.transfers.set(owner, transfer)
  return transfer.signal
}

it('stops the transfers of whoever is no longer signed in', () => {
  signInAs('ana')
  startVoiceOutboxWorker()
  const [ofAna, ofBo] = [startTransfer('ana'), startTransfer('bo')]
  // Only the transfer of 'bo' is aborted: changeOwner compares each owner with whoever is signed
  // in.
  getAccountState().login('ana')
  expect([ofAna.aborted, ofBo.aborted]).toEqual([false, true])
  stopVoiceOutboxWorker()
  expect([ofAna.aborted, archiveWork.isEnabled]).toEqual([true, false])
})

it('stays off on iOS until the user has agreed to AI services', () => {
  const system = { read: () => ({ family: 'app', osName: 'iOS' }) }
  Object.assign(window.tavloShell?.modules ?? {}, { system })
  signInAs('ana')
  startVoiceOutboxWorker()
  // An undefined startingRun shows that no run was scheduled.
  expect([archiveWork.isEnabled, archiveWork.startingRun]).toEqual([false, undefined])
})
