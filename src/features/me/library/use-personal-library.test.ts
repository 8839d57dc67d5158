/*
 * Runs the whole library against a simulated phone whose answers can be delayed, dropped or left
 * hanging. Each `openProps` sets up a library of its own in its own scope, so two of them in one
 * test act as two devices of the same owner. The tests cover conflicts, writes whose answer was
 * lost, paging while the list changes, leaving during a read, the limit on pictures, and the kept
 * name of a new asset.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, type EffectScope } from 'vue'
import { messages } from '@/platform/messages/message-state'
import { openLibraryPhone, type LibraryPhone } from '../../../../tests/support/library-phone'
import { usePersonalLibrary } from './use-personal-library'

let phone: LibraryPhone
let scopes: EffectScope[]

beforeEach(async () => {
  scopes = []
  phone = await openLibraryPhone()
})
afterEach(() => {
  // Stopped before the phone is closed, which aborts pictures still being fetched, such as the one
  // that hangs on purpose.
  for (const scope of scopes) scope.stop()
  messages.hideToast()
  phone.close()
})

/** Its owner looks at the props. */
async function openProps() {
  const scope = effectScope()
  scopes.push(scope)
  const library = scope.run(() => usePersonalLibrary(phone.ownerId, () => {}))
  if (!library) throw new Error('the library was not set up')
  library.catalog.selectKind('prop')
  await vi.waitFor(() => expect(library.catalog.phase.value).toBe('ready'))
  return library
}
type Library = Awaited<ReturnType<typeof openProps>>

async function rename(library: Library, name: string, place = 0): Promise<void> {
  // If there is no row at that place, this opens the form for a new asset instead of renaming one.
  await library.form.open(library.catalog.rows.value[place] ?? null)
  await vi.waitFor(() => expect(library.form.terms.isLoaded.value).toBe(true))
  library.form.name.value = name
  // Waits for the write but not for the list to be read again. Tests that look at the rows
  // afterwards have to wait themselves.
  await library.form.save()
}
const countOf = (library: Library) => library.catalog.tabs.value.find(({ id }) => id === 'prop')?.count
const toast = () => messages.state.toast?.text

it('asks whoever changes an old asset to look at the newest one first', async () => {
  const [library, otherPhone] = [await openProps(), await openProps()]
  await library.form.open(library.catalog.rows.value[0] ?? null)
  // The first library still holds the old revision, so its own save below is refused.
  await rename(otherPhone, '新的红伞')
  await vi.waitFor(() => expect(library.form.terms.isLoaded.value).toBe(true))
  await library.form.save()
  // The conflict shows in the form, hence no toast, and saving stays blocked.
  expect([library.form.isConflicted.value, library.form.canSave.value, toast()]).toEqual([true, false, undefined])

  messages.setDrawn(true)
  const reading = library.form.readLatest()
  // `readLatest` gets as far as its question without waiting for anything, so the answer can
  // follow at once. Awaiting `reading` first would wait for an answer that nobody gives.
  messages.state.modals[0]?.answer('confirmed')
  await reading
  messages.setDrawn(false)
  expect([library.form.name.value, library.form.canSave.value]).toEqual(['新的红伞', true])
})

it.each([
  ['whoever has closed the form', (library: Library) => library.back(), () => {}],
  [
    'whoever was elsewhere just then',
    (library: Library) => (library.back(), library.pause()),
    (library: Library) => library.resume(),
  ],
])('tells %s that a change was refused', async (_who, leave, comeBack) => {
  const [library, otherPhone] = [await openProps(), await openProps()]
  await library.form.open(library.catalog.rows.value[0] ?? null)
  await rename(otherPhone, '新的红伞')
  // The refusal itself gets lost. The save leaves a pending write, and nothing is told until
  // `checkPending` learns the outcome.
  await phone.fail({ path: '/assets/*', method: 'PATCH', does: 'drop-answer', times: 1 })
  await vi.waitFor(() => expect(library.form.terms.isLoaded.value).toBe(true))
  await library.form.save()
  expect([library.form.hasPending.value, toast()]).toEqual([true, undefined])

  leave(library)
  // The form is closed by now and can't show a conflict. In the first case the toast comes at
  // once, in the second it is held back until `resume`.
  await library.form.checkPending()
  comeBack(library)
  expect([library.form.hasPending.value, toast()]).toEqual([false, '资产已更新，请先核对最新内容'])
})

it('begins a list anew that has changed since its last page, and says nothing of it', async () => {
  const [library, otherPhone] = [await openProps(), await openProps()]
  await vi.waitFor(() => expect(countOf(library)).toBe(113))
  await rename(otherPhone, '新的红伞')
  await library.catalog.load({ more: true })
  // The first page has been read anew together with the second: the renamed asset is at the top,
  // and 80 of the 113 rows are there.
  expect(library.catalog.rows.value).toHaveLength(80)
  expect([library.catalog.rows.value[0]?.display_name, library.catalog.message.value]).toEqual(['新的红伞', ''])
  await library.catalog.load({ more: true })
  expect([library.catalog.rows.value.length, library.catalog.end.value]).toEqual([113, null])
})

it('brings more to whoever taps for it while the list is read again', async () => {
  const library = await openProps()
  // Holds back the reading that `resume` starts, so that the tap for more falls into it.
  await phone.fail({ path: '/assets', does: 'answer-late', delayMs: 100, times: 1 })
  library.catalog.resume()
  await library.catalog.load({ more: true })
  expect([library.catalog.rows.value.length, library.catalog.end.value]).toEqual([80, 'more'])
})

it('leaves whoever has changed something far down where they were', async () => {
  const library = await openProps()
  await library.catalog.load({ more: true })
  await library.catalog.load({ more: true })
  // Place 112 is the last of 113 rows, which is why three pages have to be read first.
  await rename(library, '最后一把红伞', 112)
  await vi.waitFor(() => expect(library.catalog.rows.value.at(-1)?.display_name).toBe('最后一把红伞'))
  expect(library.catalog.rows.value).toHaveLength(113)
})

it('leads back to the list as long as an asset is being read, and opens nothing when it comes after all', async () => {
  const library = await openProps()
  const [late, other] = library.catalog.rows.value
  await phone.fail({ path: `/assets/${late?.id}`, does: 'answer-late', delayMs: 50, times: 1 })
  const reading = library.form.open(late ?? null)
  // Nothing is open yet, so this step back just gives up the opening. The form is then free for
  // the other asset.
  library.back()
  await library.form.open(other ?? null)
  // Without this wait the late answer couldn't yet have replaced the other asset, and the test
  // would prove nothing.
  await reading
  expect(library.form.asset.value?.id).toBe(other?.id)
})

it('reads on when somebody comes back who left while it was reading', async () => {
  const library = await openProps()
  library.catalog.selectKind('scene')
  // Stops the reading of the scenes before it can finish, so the rows can only come from what
  // `resume` starts.
  library.pause()
  library.resume()
  await vi.waitFor(() => expect(library.catalog.rows.value).toHaveLength(10))
})

it('fetches at most three pictures at a time, and only those of what is in view', async () => {
  const library = await openProps()
  const seen = library.catalog.rows.value.filter(
    ({ current_version_id: version, status }) => version && !status.disabled,
  )
  const [first, ...others] = seen.slice(0, 8)
  // Holds one of the three places for good. The other seven pictures have to get through the
  // remaining two.
  await phone.fail({ path: `/assets/${first?.id}/thumbnail`, does: 'hang' })
  let running = 0
  let most = 0
  // Replaced only after the props were read, so requests begun before then don't count towards
  // `most`.
  const send = globalThis.fetch
  vi.stubGlobal('fetch', async (...call: Parameters<typeof fetch>) => {
    running += 1
    most = Math.max(most, running)
    const reply = await send(...call).finally(() => (running -= 1))
    return reply
  })
  for (const { id } of seen.slice(0, 8)) library.thumbnails.see(id, true)
  await vi.waitFor(() => expect(library.thumbnails.pictures.size).toBe(others.length))
  // The ninth asset never came into view, so nothing of it was asked for.
  expect([most, phone.asked(`/assets/${seen[8]?.id}`)]).toEqual([3, 0])

  // Leaving the view drops the picture: seven become six.
  library.thumbnails.see(others[0]?.id ?? '', false)
  expect(library.thumbnails.pictures.size).toBe(others.length - 1)
})

it('has the name of something new again after the app was closed, until it is known to be there', async () => {
  const begun = await openProps()
  await begun.form.open(null)
  begun.form.name.value = '外婆的伞'
  // A second setup has a form of its own, so the name has to come from the kept text.
  const library = await openProps()
  await library.form.open(null)
  expect(library.form.name.value).toBe('外婆的伞')
  await vi.waitFor(() => expect(library.form.terms.isLoaded.value).toBe(true))
  // The asset is sent, but its answer is lost. The name has to stay until it is known that it
  // arrived.
  await phone.fail({ path: '/assets', method: 'POST', does: 'drop-answer', times: 1 })
  await library.form.save()
  expect([library.form.hasPending.value, library.form.name.value]).toEqual([true, '外婆的伞'])
  // Success closes the form and clears the kept name, as it equals the one in the pending body.
  await library.form.checkPending()
  await library.form.open(null)
  expect([library.form.hasPending.value, library.form.name.value]).toEqual([false, ''])
})
