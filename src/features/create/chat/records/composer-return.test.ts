/*
 * Checks how returned texts join a draft, both while `useComposerDraftSync` ties a ref to the
 * stored draft and after that tie is cut.
 */
import { afterEach, expect, it } from 'vitest'
import { ref } from 'vue'
import { readComposerDraft, returnToComposer, writeComposerDraft } from './composer-draft'
import { useComposerDraftSync } from './use-composer-draft-sync'

afterEach(() => localStorage.clear())

const context = { ownerId: 'me', key: 'chat', resolvedConversationId: null, resolvedDefaultDraftKey: null }

it('puts unsent texts before what has been written since, in the open composer and in a closed one', () => {
  const draft = ref('')
  const stop = useComposerDraftSync(() => context, { draft, replaceDraft: (text) => void (draft.value = text) })
  draft.value = '还有'
  returnToComposer('me', 'chat', ['一', '二'])
  expect(draft.value).toBe('一\n二\n还有')
  expect(readComposerDraft('me', 'chat')).toBe('一\n二\n还有')

  // No open composer has this key, so only the stored draft changes.
  returnToComposer('me', 'other', ['三'])
  expect(draft.value).toBe('一\n二\n还有')
  expect(readComposerDraft('me', 'other')).toBe('三')
  stop()
  // Emptied after `stop()`, so the ref keeps its old text and storage ends up with the new one
  // alone.
  writeComposerDraft('me', 'chat', '')
  returnToComposer('me', 'chat', ['四'])
  expect([draft.value, readComposerDraft('me', 'chat')]).toEqual(['一\n二\n还有', '四'])
})
