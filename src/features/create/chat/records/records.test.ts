/*
 * Checks the rules by which a chat's unfinished writing is kept: which stream paths and turns are
 * accepted, which chat a window shows, where a composer's text goes, and what may change in a
 * saved record. `openWindow` puts a window scope over a map and a movable address, and
 * `openComposer` runs the draft sync over a plain ref. Building the scope or the composer again
 * plays a reload or a second window. The steps of a test depend on their order, since each one
 * starts from what those before it have stored.
 */
import { afterEach, expect, it } from 'vitest'
import { ref } from 'vue'
import { createKeyValueStorage } from '@/platform/storage'
import { createChatWindowScope, type ChatAddress } from './chat-window-scope'
import type { ChatWindowTarget } from './chat-window-target'
import { forgetComposerDrafts, readComposerDraft, writeComposerDraft } from './composer-draft'
import { saveCreationIntent } from './creation-intent'
import { readPendingCreationCommands, savePendingCreationCommand } from './pending-creation-commands'
import { findPendingDiscussion, savePendingDiscussion, type PendingDiscussion } from './pending-discussions'
import { savePendingLoopAnswer } from './pending-loop-answers'
import { isPendingTurn, listPendingTurns, removePendingTurn, savePendingTurn, type PendingTurn } from './pending-turns'
import { isChatStreamPath } from './stream-path'
import { useComposerDraftSync, type DraftContext } from './use-composer-draft-sync'

// Owners and ids such as 'ana' and 'c1' recur from test to test, so a text left in storage would
// turn up in the next composer.
afterEach(() => window.localStorage.clear())

/**
 * `isChatStreamPath` expects the chat id encoded, so 'c/1' has to stand as 'c%2F1' in the path.
 * The third row puts the raw id there and fails for that reason.
 */
const stream = (query: string, chat = 'c%2F1') => `/api/v1/creation/chats/${chat}/messages/stream?${query}`
const good = 'clientRequestId=r1&afterSeq=4&autoRead=0'

// Row two passes because names are decoded before they are compared ('%52' is 'R') and an empty
// afterSeq becomes `Number('')`, which is 0. A member that stands twice counts as missing, so a
// second autoRead fails even with the same value. A missing afterSeq becomes NaN, which is no safe
// integer.
it.each([
  [true, stream(good)],
  [true, stream('autoRead=1&afterSeq=&client%52equestId=r1')],
  [false, stream(good, 'c/1')],
  [false, stream(`${good}&autoRead=0`)],
  [false, stream(good.replace('r1', 'r2'))],
  [false, stream(good.replace('4', '-1'))],
  [false, stream('clientRequestId=r1&autoRead=0')],
  [false, stream(good.replace('autoRead=0', 'autoRead=yes'))],
  [false, `https://elsewhere.example${stream(good)}`],
  [false, stream(`${good}&x=\n`)],
])('sends the access token (%s) to %s', (isAllowed, path) => {
  expect(isChatStreamPath(path, 'c/1', 'r1')).toBe(isAllowed)
})

const turn: PendingTurn = { chatId: 'c1', clientRequestId: 'r1', text: '外婆', afterSeq: 4, createdAt: 1000 }
const delivery = { deliveryId: 'd1' }

// Without a chat, a turn needs 'not_sent' and a `streamPostAttempted` of exactly false; leaving
// the flag out isn't enough. After an attempt, 'not_sent' also needs `serverUnexecuted`. The start
// of 999 lies before `createdAt`, which is 1000, and the stream path names chat 'c/1' while the
// turn belongs to 'c1'.
it.each<[isValid: boolean, changes: Partial<PendingTurn>]>([
  [true, {}],
  [true, { chatId: null, state: 'not_sent', streamPostAttempted: false }],
  [false, { chatId: null }],
  [true, { state: 'not_sent', streamPostAttempted: true, serverUnexecuted: true }],
  [false, { state: 'not_sent', streamPostAttempted: true }],
  [false, { streamPostAccepted: true }],
  [false, { nativeWritingRetryOf: 'w1', creationDeliveryRef: delivery }],
  [false, { backgroundGenerationStartedAt: 999 }],
  [false, { streamPath: stream(good) }],
  [false, { inputTarget: { kind: 'chat', chatId: ' c1' } }],
  [false, { architectInvitationId: 'a b' }],
])('keeps (%s) a turn with %j', (isValid, changes) => {
  expect(isPendingTurn({ ...turn, ...changes })).toBe(isValid)
  // The changes serve as the owner's name, so each row has records of its own and can't be refused
  // as another message under a known 'r1'.
  expect(savePendingTurn(JSON.stringify(changes), { ...turn, ...changes })).toBe(isValid)
})

it('lets a turn get on, but never become another message', () => {
  savePendingTurn('dora', turn)
  savePendingTurn('dora', { ...turn, clientRequestId: 'r2', createdAt: 2000 })
  // State and post flags aren't part of `messageOf`, so they may change under the same id. The
  // text and the delivery's id are part of it, so the next two saves are refused.
  expect(savePendingTurn('dora', { ...turn, state: 'ready', streamPostAttempted: true })).toBe(true)
  expect(savePendingTurn('dora', { ...turn, text: '外公' })).toBe(false)
  expect(savePendingTurn('dora', { ...turn, creationDeliveryRef: delivery })).toBe(false)
  // The order follows `createdAt`, 2000 before 1000. That 'r1' is still 'ready' shows that the
  // refused saves, which carry no state, have overwritten nothing.
  expect(listPendingTurns('dora').map(({ clientRequestId, state }) => [clientRequestId, state])).toEqual([
    ['r2', undefined],
    ['r1', 'ready'],
  ])
  expect(listPendingTurns('ben')).toEqual([])
  removePendingTurn('dora', 'r2')
  expect(listPendingTurns('dora')).toHaveLength(1)
})

/** A browser window: its storage outlives a reload, its address too. */
function openWindow() {
  // The map lies outside `load`, so each scope loaded from this window finds what an earlier one
  // has stored.
  const texts = new Map<string, string>()
  const kept = createKeyValueStorage(() => ({
    length: texts.size,
    // `Storage.key` gives null for an index past the end, and so does this.
    key: (index) => [...texts.keys()][index] ?? null,
    getItem: (key) => texts.get(key) ?? null,
    setItem: (key, text) => void texts.set(key, text),
    removeItem: (key) => void texts.delete(key),
    clear: () => texts.clear(),
  }))
  const address = { target: null as ChatWindowTarget | null, isOnTop: true }
  const page: ChatAddress = {
    read: () => (address.isOnTop ? address.target : null),
    follow(target) {
      // These two members don't go into the address, so after a reload they can come back only
      // from `kept`.
      const { previousChatId: _previous, defaultEntry: _entry, ...named } = target
      if (address.isOnTop) address.target = named
    },
  }
  return { address, load: () => createChatWindowScope(kept, page) }
}

const chat = (chatId: string): ChatWindowTarget => ({ kind: 'chat', chatId })

it('shows the same chat after a reload, unless the address names another', () => {
  const { address, load } = openWindow()
  const scope = load()
  scope.write('ana', { ...chat('c1'), previousChatId: 'c0', defaultEntry: true })
  expect(address.target).toEqual(chat('c1'))
  expect(scope.read('ben')).toBeNull()
  const reloaded = load()
  expect(reloaded.windowId).toBe(scope.windowId)
  expect(reloaded.read('ana')).toEqual({ ...chat('c1'), previousChatId: 'c0', defaultEntry: true })
  // A second `openWindow` has a map of its own and no target in its address, so nothing of the
  // first window reaches it.
  expect(openWindow().load().read('ana')).toBeNull()
  address.target = chat('c2')
  expect(load().read('ana')).toMatchObject(chat('c2'))
})

it('does not go back to the chat of an old address that was covered when the window moved on', () => {
  const { address, load } = openWindow()
  address.target = chat('c1')
  const scope = load()
  expect(scope.read('ana')).toMatchObject(chat('c1'))
  address.isOnTop = false
  // `follow` does nothing while the window is covered, so the address still names 'c1' when it is
  // on top again. The scope has to see that this is the old address and stay with 'c2'.
  scope.write('ana', chat('c2'))
  address.isOnTop = true
  expect(scope.read('ana')).toEqual(chat('c2'))
})

it('drops what was begun for another chat, not what was begun for the chat that a conversation has become', () => {
  const { address, load } = openWindow()
  const scope = load()
  scope.write('ana', chat('c1'))
  const selection = scope.captureSelection('ana')
  // The chat stays the same and only `defaultEntry` is new, which must not end what was begun for
  // it.
  scope.write('ana', { ...chat('c1'), defaultEntry: true })
  expect(selection.isCurrent()).toBe(true)
  // Captured with both ids, this selection holds for the chat and for the conversation 'v1', so it
  // outlives the change of address that ends the first one.
  const ofNew = scope.captureSelection('ana', { chatId: 'c1', conversationId: 'v1' })
  address.target = { kind: 'new', conversationId: 'v1' }
  expect([selection.isCurrent(), ofNew.isCurrent()]).toEqual([false, true])
  scope.write('ana', chat('c2'))
  expect(ofNew.isCurrent()).toBe(false)
})

/** A composer whose window shows what `context` says. */
function openComposer(start: Partial<DraftContext> = {}) {
  const context = ref<DraftContext>({
    ownerId: 'ana',
    key: 'pending:default:1',
    resolvedConversationId: null,
    resolvedDefaultDraftKey: null,
    ...start,
  })
  const draft = ref('')
  // `replaceDraft` sets the ref at once, so the sync watcher on it runs while `isReplacing` is
  // still true and doesn't take the new text for a typed one.
  const stop = useComposerDraftSync(() => context.value, { draft, replaceDraft: (text) => void (draft.value = text) })
  return {
    draft,
    stop,
    // The sync watcher has run by the time `show` returns, so a test can look at the draft without
    // waiting for a tick.
    show: (changes: Partial<DraftContext>) => void (context.value = { ...context.value, ...changes }),
  }
}

it('keeps a text for each chat, over a restart too', () => {
  const { draft, show, stop } = openComposer({ key: 'c1' })
  draft.value = '第一'
  show({ key: 'c2' })
  expect(draft.value).toBe('')
  draft.value = '第二'
  // The key stays 'c2' and only the owner changes, so the empty composer shows that texts are kept
  // apart by owner too.
  show({ ownerId: 'ben' })
  expect(draft.value).toBe('')
  show({ ownerId: 'ana', key: 'c1' })
  expect(draft.value).toBe('第一')
  stop()
  expect(openComposer({ key: 'c2' }).draft.value).toBe('第二')
})

it('shows a text in two windows with one chat, and in neither once it is sent', () => {
  const [first, second] = [openComposer({ key: 'c1' }), openComposer({ key: 'c1' })]
  const [without, other] = [openComposer(), openComposer({ key: 'pending:default:2' })]
  // This text is also copied under the first-draft key that an owner's default keys share. `other`
  // stays empty because it had read that key before, when nothing was there.
  without.draft.value = '还没有采访'
  const write = (text: string): void => {
    first.draft.value = text
    // Browsers send this event only to other documents. Here the composers share one document, so
    // the test has to send it itself.
    window.dispatchEvent(new StorageEvent('storage'))
  }
  write('外婆的伞')
  expect(second.draft.value).toBe('外婆的伞')
  write('')
  expect([second.draft.value, without.draft.value, other.draft.value]).toEqual(['', '还没有采访', ''])
  for (const { stop } of [first, second, without, other]) stop()
})

it('writes nothing of somebody who closes their account, though their chat still lies below', () => {
  const { draft, show } = openComposer({ key: 'c1' })
  draft.value = '外婆的伞'
  forgetComposerDrafts('ana')
  // The change of context reads and writes under the new owner only, so the text still in the
  // composer isn't stored for 'ana' again.
  show({ ownerId: '', key: 'pending:default:1' })
  expect([draft.value, readComposerDraft('ana', 'c1')]).toEqual(['', ''])
})

it('takes a text along into the chat that it was written for, and leaves no copy behind', () => {
  const { draft, show } = openComposer()
  draft.value = '外婆'
  // The chat is there before it is known what it has replaced.
  show({ key: 'c1' })
  // At the step before, no source was known and the composer went empty, but the text was still
  // held under its default key. Now that key is named, so the text is found and moved to 'c1'.
  show({ resolvedDefaultDraftKey: 'pending:default:1' })
  expect(draft.value).toBe('外婆')
  // The move has cleared both the held text and its stored copy, so the old default key has
  // nothing more to give.
  show({ key: 'pending:default:1', resolvedDefaultDraftKey: null })
  expect(draft.value).toBe('')
})

it('keeps a text that was written before there was any chat, over a restart too, for whoever wrote it', () => {
  openComposer().draft.value = '外婆'
  expect(openComposer({ ownerId: 'ben', key: 'pending:default:2' }).draft.value).toBe('')
  // A new composer holds no texts yet, as after a restart, so it falls back on the stored first
  // draft and holds it under its own key from then on. That is what lets the next step find it by
  // 'pending:default:3'.
  const { draft, show } = openComposer({ key: 'pending:default:3' })
  expect(draft.value).toBe('外婆')
  show({ key: 'c1', resolvedDefaultDraftKey: 'pending:default:3' })
  expect(draft.value).toBe('外婆')
  expect(openComposer({ key: 'pending:default:4' }).draft.value).toBe('')
})

it('takes a text that was written before there was any chat along into the next new conversation', () => {
  const { draft, show } = openComposer()
  draft.value = '外婆'
  // 'c2' doesn't say which default key it has replaced, so the text isn't taken into it and stays
  // under the first-draft key.
  show({ key: 'c2' })
  expect(draft.value).toBe('')
  // A key with 'pending:' and a conversation's id looks for the first draft. The text moves there
  // and its source is emptied, so 'v3' finds nothing afterwards.
  show({ key: 'pending:v2' })
  expect([draft.value, readComposerDraft('ana', 'pending:v2')]).toEqual(['外婆', '外婆'])
  show({ key: 'pending:v3' })
  expect(draft.value).toBe('')
})

// The chat's own text is looked at first, and if there is one no source is searched, so '雪' stays
// where it was. Without a creation intent for 'v1' the conversation doesn't count as this
// person's, and its text isn't moved either.
it.each([
  ['moves into its chat', { hasIntent: true, own: '' }, '雪', ''],
  ["yields to the chat's own text", { hasIntent: true, own: '早' }, '早', '雪'],
  ['stays with whoever wrote it', { hasIntent: false, own: '' }, '', '雪'],
])('a text of a new conversation %s', (_what, { hasIntent, own }, shown, left) => {
  if (hasIntent) saveCreationIntent('ana', 'v1')
  writeComposerDraft('ana', 'c1', own)
  const { draft, show } = openComposer({ key: 'pending:v1' })
  draft.value = '雪'
  show({ key: 'c1', resolvedConversationId: 'v1' })
  expect(draft.value).toBe(shown)
  expect(readComposerDraft('ana', 'pending:v1')).toBe(left)
})

const discussion: PendingDiscussion = {
  storyId: 's1',
  stage: 'outline',
  expectedVersion: 0,
  commandRequestId: 'q1',
  chatClientRequestId: 'r1',
  text: '换个结尾',
}
const command = { requestId: 'q1', expectedVersion: 0, action: 'resume' as const }

it('keeps what is known of a discussion until the record says otherwise', () => {
  const identity = { userMessageEventId: 'e1' }
  savePendingDiscussion('ana', { ...discussion, identity, resumeCommand: command })
  // Identity and command are left out here, and what is left out keeps its stored value.
  savePendingDiscussion('ana', { ...discussion, sessionId: 'c1' })
  expect(findPendingDiscussion('ana', 'r1')).toMatchObject({ identity, sessionId: 'c1', resumeCommand: command })
  // Naming the member with undefined is different from leaving it out: it clears the stored
  // command.
  savePendingDiscussion('ana', { ...discussion, resumeCommand: undefined })
  expect(findPendingDiscussion('ana', 'r1')?.resumeCommand).toBeUndefined()
})

it('never lets an answer to a question change its words', () => {
  const answer = { loopId: 'l1', questionId: 'q1', clientRequestId: 'r1', answerText: '是' }
  expect(savePendingLoopAnswer('ana', answer)).toBe(true)
  // A session id may be added later, since only the words are fixed.
  expect(savePendingLoopAnswer('ana', { ...answer, sessionId: 'c1' })).toBe(true)
  expect(savePendingLoopAnswer('ana', { ...answer, answerText: '否' })).toBe(false)
})

it('keeps one record of each command, and none that it does not know', () => {
  const pending = { storyId: 's1', visibleAction: 'resume_creation' as const, stage: 'outline' as const, command }
  savePendingCreationCommand('ana', pending)
  // The request id is the same, so this replaces the first record although the story differs.
  savePendingCreationCommand('ana', { ...pending, storyId: 's2' })
  // The variable is needed because TypeScript would refuse the unknown `force` in a literal passed
  // directly. The check at run time must then refuse it.
  const strange = { ...command, requestId: 'q2', force: true }
  expect(savePendingCreationCommand('ana', { ...pending, command: strange })).toBe(false)
  expect(readPendingCreationCommands('ana')).toEqual([{ ...pending, storyId: 's2' }])
})
