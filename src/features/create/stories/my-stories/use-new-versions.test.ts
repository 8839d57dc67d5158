/*
 * Checks against a stubbed server that only stories sharing a title are asked about, and that only
 * the one naming another as its source is marked.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { effectScope, shallowRef } from 'vue'
import { openAccountApp, signInAs } from '../../../../../tests/support/account-app'
import { storyOf } from '../../../../../tests/support/story-inbox'
import { useNewVersions } from './use-new-versions'

it('tells a new version from the text that it would be taken for, and asks about no other story', async () => {
  const answerOf = (storyId: string, rewriteOf?: object) => () => ({
    data: { project: { storyId, version: 1, rewriteOf }, notices: [] },
  })
  const app = openAccountApp({
    '/api/v1/creation/stories/story-first/creation': answerOf('story-first'),
    '/api/v1/creation/stories/story-second/creation': answerOf('story-second', { storyId: 'story-first' }),
  })
  signInAs('lin')
  const page = effectScope()
  onTestFinished(() => {
    page.stop()
    app.close()
  })
  // The first and last share the default title; the middle one has its own and no stubbed answer.
  const stories = shallowRef([storyOf('second'), storyOf('other', { title: '旧手表' }), storyOf('first')])
  const newVersions = page.run(() => useNewVersions(() => stories.value))!
  await vi.waitFor(() => expect([...newVersions.value]).toEqual(['story-second']))
  // A new array with the same stories sets off the watcher again. The total stays at two requests,
  // one for each twin.
  stories.value = [...stories.value]
  await Promise.resolve()
  expect(app.sent).toHaveLength(2)
})
