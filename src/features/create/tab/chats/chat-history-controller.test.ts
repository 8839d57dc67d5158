/*
 * Drives the history controller through its public methods against a fake server, and checks the
 * list, the cursor handling and the rename form. `openHistory` gives each case its own controller,
 * and the order of the queued replies is the order of the expected requests. Many cases change the
 * owner or close the list while a request is under way, since that is where stale answers could do
 * harm.
 */
import { expect, it, vi } from 'vitest'
import { createChatHistoryController } from './chat-history-controller'
import { validateChatTitle } from './chat-title'

const chat = (chatId: string, title = chatId) => ({ chatId, title, createdAt: '', stage: 'interview', storyId: null })
/**
 * `hasMore` follows from the cursor, so these pages don't contradict themselves.
 */
const page = (ids: string[], nextCursor: string | null = null) => ({
  items: ids.map((id) => chat(id)),
  hasMore: nextCursor !== null,
  nextCursor,
})

function openHistory() {
  const server = {
    owner: 'ana' as string | null,
    load: vi.fn(async (_query: { cursor?: string }): Promise<unknown> => page([])),
    rename: vi.fn(async (change: { chatId: string; title: string }): Promise<unknown> => change),
  }
  const history = createChatHistoryController({
    load: (query) => server.load(query),
    rename: (change) => server.rename(change),
    // Asked on each check, so changing `server.owner` has the effect of signing out or switching
    // accounts in the middle of a request.
    scope: () => server.owner,
  })
  const shown = () => history.state.items.map(({ title }) => title)
  return { ...history, server, shown }
}

/**
 * A timer runs after the promise callbacks that are already queued, so the replies have been taken
 * in by then.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve))

it('lists each chat once, where it stood first', async () => {
  const { open, loadMore, server, shown, state } = openHistory()
  server.load.mockResolvedValueOnce(page(['a', 'b'], '2')).mockResolvedValueOnce(page(['b', 'c']))
  open()
  await settled()
  loadMore()
  await settled()
  expect(shown()).toEqual(['a', 'b', 'c'])
  expect(server.load.mock.calls[1]?.[0]).toMatchObject({ cursor: '2', limit: 20 })
  expect(state.hasMore).toBe(false)
})

it('reads on behind a first page without chats', async () => {
  const { open, server, shown } = openHistory()
  // One `open` uses up both replies: an empty page with a cursor isn't the end of the list.
  server.load.mockResolvedValueOnce(page([], '2')).mockResolvedValueOnce(page(['a']))
  open()
  await settled()
  expect(shown()).toEqual(['a'])
})

it('drops what was asked for somebody who has gone, and begins anew for the next', async () => {
  const { open, server, shown } = openHistory()
  server.load.mockResolvedValueOnce(page(['of ana']))
  open()
  // The request for ana is still running. Its answer finds another owner and is dropped; opening
  // again then resets the list for ben.
  server.owner = 'ben'
  await settled()
  expect(shown()).toEqual([])
  server.load.mockResolvedValueOnce(page(['of ben']))
  open()
  await settled()
  expect(shown()).toEqual(['of ben'])
})

it('keeps the list when it can not be read again, and offers a way on when nothing is there', async () => {
  const { open, loadMore, server, shown, state } = openHistory()
  server.load.mockRejectedValueOnce(new Error('offline'))
  open()
  await settled()
  expect([state.initialError, state.loading]).toEqual([true, false])
  // The second page was asked for with cursor '2' and names '2' again, which the decoder refuses.
  // The row 'a' stays.
  server.load.mockResolvedValueOnce(page(['a'], '2')).mockResolvedValueOnce(page(['b'], '2'))
  open()
  await settled()
  loadMore()
  await settled()
  // A cursor that leads to itself would load for ever.
  expect([state.pageError, state.initialError, shown()]).toEqual([true, false, ['a']])
})

it('reads on from the top when the server has forgotten where the list ended, and all of it at the next look', async () => {
  const { open, close, loadMore, server, shown, state } = openHistory()
  // Replies by the cursor sent; '' stands for the first page.
  const answers: Record<string, unknown> = { '': page(['a'], 'old') }
  server.load.mockImplementation(async ({ cursor = '' }) => {
    if (cursor === 'old') throw Object.assign(new Error('gone'), { status: 400 })
    return answers[cursor]
  })
  open()
  await settled()
  // The list has changed and 'old' is refused with 400. The next `loadMore` therefore has to start
  // from the top, and the one after it goes on with 'next'.
  Object.assign(answers, { '': page(['new', 'a'], 'next'), next: page(['b']) })
  loadMore()
  await settled()
  loadMore()
  await settled()
  expect([shown(), state.pageError]).toEqual([['new', 'a', 'b'], false])
  close()
  open()
  await settled()
  // Three rows were shown and the first page has two, so 'b' proves that reopening reads as far
  // down as before.
  expect(shown()).toEqual(['new', 'a', 'b'])
})

it('loads on after a chat was renamed while the list was loading', async () => {
  const { open, beginRename, updateRenameTitle, saveRename, loadMore, server, shown, state } = openHistory()
  // The second reply never comes. Just the abort in `beginRename` can bring `loading` back to
  // false.
  server.load.mockResolvedValueOnce(page(['a'], '2')).mockReturnValueOnce(new Promise(() => undefined))
  open()
  await settled()
  loadMore()
  beginRename('a')
  expect(state.loading).toBe(false)
  updateRenameTitle('  红伞 ')
  await saveRename()
  expect([shown(), state.editingChatId]).toEqual([['红伞'], null])
  // The aborted request didn't move the cursor, so the same page can be asked for again.
  server.load.mockResolvedValueOnce(page(['b']))
  loadMore()
  await settled()
  expect(shown()).toEqual(['红伞', 'b'])
})

it('shows a new title also when the list was closed before its answer', async () => {
  const { open, close, beginRename, updateRenameTitle, saveRename, server, shown } = openHistory()
  // Each load gives the old title, also after the rename, so the new one can come from the
  // rename's own answer alone.
  server.load.mockResolvedValue(page(['a']))
  open()
  await settled()
  beginRename('a')
  updateRenameTitle('红伞')
  // Replaced once `rename` is called; calling it then lets the held answer through.
  let answer = (): void => undefined
  server.rename.mockImplementationOnce(
    ({ chatId, title }) => new Promise((resolve) => (answer = () => resolve({ chatId, title }))),
  )
  const saved = saveRename()
  close()
  open()
  await settled()
  answer()
  await saved
  expect(shown()).toEqual(['红伞'])
})

it('waits for nothing any more when an answer comes for somebody who has gone', async () => {
  const { open, beginRename, saveRename, loadMore, server, state } = openHistory()
  server.load.mockResolvedValueOnce(page(['a'], '2'))
  open()
  await settled()
  loadMore()
  // The answer may no longer change the list, yet `loading` has to end, or no later load would
  // start.
  server.owner = null
  await settled()
  expect(state.loading).toBe(false)
  // The controller still holds the list of ana, so her return makes it usable without opening it
  // again.
  server.owner = 'ana'
  beginRename('a')
  const saved = saveRename()
  server.owner = null
  await saved
  expect(state.renameSaving).toBe(false)
})

it('says that nobody knows whether a title was saved', async () => {
  const { open, beginRename, saveRename, server, state } = openHistory()
  server.load.mockResolvedValueOnce(page(['a']))
  open()
  await settled()
  beginRename('a')
  // A lost answer doesn't tell whether the title was stored, so the form stays open with a
  // warning.
  server.rename.mockRejectedValueOnce(new Error('lost'))
  await saveRename()
  expect(state).toMatchObject({ editingChatId: 'a', renameError: expect.stringContaining('核对'), renameSaving: false })
})

// An umbrella takes two UTF-16 units: 28 of them have a `length` of 56 and still pass, because the
// limit counts code points.
it.each([
  ['', '请输入对话名称'],
  ['🌂'.repeat(28), null],
  ['🌂'.repeat(29), '采访名称最多 28 个字'],
  ['两\n行', '对话名称不能包含换行或特殊控制字符'],
])('checks the title %o', (title, problem) => {
  expect(validateChatTitle(title)).toBe(problem)
})
