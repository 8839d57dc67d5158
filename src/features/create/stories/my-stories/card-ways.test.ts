/*
 * Signs somebody in, sends entries through goOnInChat and reads back what it left for the create
 * tab. An entry leaves either a conversation pointer or a scenario selection, so both are read
 * after every call.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { getAccountState } from '@/features/account/account-state'
import { openAccountApp, signInAs, type AccountApp } from '../../../../../tests/support/account-app'
import { failed, taskOf } from '../../../../../tests/support/story-inbox'
import { readScenarioSelection } from '../../test-scenarios/scenario-selection'
import type { InboxGeneration } from '../inbox/story-inbox-records'
import { readStoryInboxConversation } from '../inbox/story-inbox-pointer'
import { goOnInChat } from './card-ways'

let app: AccountApp
beforeEach(() => {
  app = openAccountApp()
  signInAs('lin')
  getAccountState().login('lin')
})
afterEach(() => app.close())

/**
 * Taking creationTaskId out of the copy makes goOnInChat decide by taskId alone.
 */
const { creationTaskId: _task, ...plain } = taskOf('t1', { ...failed, taskId: 'old-1' })

it.each<[string, object, pointer: unknown[], batchId?: string]>([
  ['a creation task', taskOf('t1', failed), ['generation-progress', 't1', undefined]],
  ['an older task', plain, ['generation-failed', undefined, 'old-1']],
  ['a test batch', { ...plain, taskId: 'scenario-7' }, [undefined, undefined, undefined], 'scenario-7'],
])('lets the create tab know about %s', async (_kind, entry, pointer, batchId) => {
  goOnInChat(entry as InboxGeneration)
  // The tab switch is not awaited by goOnInChat, so it gets a turn before the opened pages are
  // read.
  await Promise.resolve()
  expect(app.opened.at(-1)).toContain('/pages/create/create-entry')
  // Spreading a pointer that is missing gives an empty object, hence three undefined values for
  // the batch.
  const { reason, creationTaskId, taskId } = { ...readStoryInboxConversation() }
  expect([reason, creationTaskId, taskId]).toEqual(pointer)
  expect(readScenarioSelection('lin')?.batchId).toBe(batchId)
})
