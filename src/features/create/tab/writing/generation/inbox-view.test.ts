/*
 * Checks when `novelIdOf` may fall back on the novel id handed in from outside: a failed try lets
 * it through, one still under way holds it back.
 */
import { expect, it, onTestFinished } from 'vitest'
import { effectScope } from 'vue'
import { openAccountApp, signInAs } from '../../../../../../tests/support/account-app'
import { failed, taskOf } from '../../../../../../tests/support/story-inbox'
import type { CreationTask } from '../../../stories/inbox/story-inbox-records'
import type { WritingScope } from '../writing-scope'
import { createInboxView } from './inbox-view'

it.each<[string, Partial<CreationTask>, string | undefined]>([
  ['has failed', failed, 'novel-1'],
  ['is under way', {}, undefined],
])(
  'finds the novel of a story far down in the inbox, of which another try %s: %3$s',
  async (_case, changes, novelId) => {
    const app = openAccountApp()
    signInAs('lin')
    const page = effectScope()
    onTestFinished(() => {
      page.stop()
      app.close()
    })
    const scope = { ownerId: () => 'lin' } as WritingScope
    // Run inside the effect scope, so that `page.stop()` also ends the view's subscription to the
    // store.
    const inbox = page.run(() => createInboxView(scope, () => 'novel-1'))!
    await inbox.store.acceptCreationTask(taskOf('first-try', changes))
    // An empty inbox would give 'novel-1' too, so the task's arrival is checked first.
    expect(inbox.tasks.value).toHaveLength(1)
    expect(inbox.novelIdOf('story-first-try')).toBe(novelId)
  },
)
