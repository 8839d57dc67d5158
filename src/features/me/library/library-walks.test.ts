/*
 * Drives the library through seeded random walks of 60 steps, with calls held or lost on the way,
 * and compares what was pressed with what is stored in the end. `walk` counts each save and
 * archive as it presses it; once the faults are lifted and the last write is settled, the counts
 * must agree with the new assets and the revisions. Timers are faked, so delays run out only
 * through `pass`.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope } from 'vue'
import { messages } from '@/platform/messages/message-state'
import { createChance, seedsOr } from '../../../../tests/support/chance'
import { openLibraryPhone } from '../../../../tests/support/library-phone'
import { LIBRARY_ASSET_KINDS } from './library-records'
import { usePersonalLibrary } from './use-personal-library'

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

beforeEach(() => {
  vi.useFakeTimers()
  messages.setDrawn(true)
})
afterEach(() => {
  messages.setDrawn(false)
  vi.useRealTimers()
})

/** The library as its owner opens it, until the app is killed. */
function openLibrary(ownerId: string) {
  const scope = effectScope()
  // The scope stands in for a component: stopping it runs the clean-up that was registered inside.
  const library = scope.run(() => usePersonalLibrary(ownerId, () => {}))
  if (!library) throw new Error('the library was not set up')
  return { ...library, kill: () => scope.stop() }
}

/** Makes, renames and archives things, leaves at any moment, and loses a third of all calls. */
async function walk(seed: number) {
  const chance = createChance(seed)
  const phone = await openLibraryPhone()
  let made = 0
  let changes = 0
  let library = openLibrary(phone.ownerId)
  await pass(50)

  async function save(): Promise<void> {
    const { isOpen, asset, canSave, save: press } = library.form
    // A press that the form wouldn't take must not be counted, or the totals would differ at the
    // end.
    if (!isOpen.value || !canSave.value) return
    if (asset.value) changes += 1
    else made += 1
    // Not awaited, since the answer may need time that only a later `pass` gives, and other deeds
    // should meet the write under way.
    void press()
  }
  async function archive(): Promise<void> {
    const { isOpen, asset, canWrite, archive: press } = library.form
    if (!isOpen.value || !asset.value || !canWrite.value) return
    changes += 1
    void press()
    messages.state.modals[0]?.answer('confirmed')
  }
  async function make(): Promise<void> {
    await library.form.open(null)
    await pass(50)
    // Fills only an empty name, with the prefix by which `kept` finds the new assets.
    library.form.name.value ||= '新伞'
    await save()
  }
  async function change(): Promise<void> {
    // Without a row to pick, this opens the form for a new asset, which `save` then counts as
    // made.
    await library.form.open(chance.pick(library.catalog.rows.value) ?? null)
    await pass(50)
    library.form.name.value ||= '新伞'
    await (chance.isIn(0.3) ? archive() : save())
  }
  async function leave(): Promise<void> {
    library.pause()
    await pass(chance.pick([20, 60_000]) ?? 0)
    library.resume()
  }
  async function restart(): Promise<void> {
    library.kill()
    library = openLibrary(phone.ownerId)
  }
  async function lendPhone(): Promise<void> {
    await phone.signInAs('heqingshan')
    await pass(100)
    // A connection that was closed doesn't open again, so the library is set up anew once its
    // owner is back.
    await phone.signInAs('linwan')
    await restart()
  }
  const look = async () => library.catalog.selectKind(chance.pick(LIBRARY_ASSET_KINDS)?.id ?? 'prop')
  const check = async () => void library.form.checkPending()
  const hold = async () => void (await phone.hold(chance.isIn(0.5)))
  // Repeats weight an even draw: `check` has 3 chances in 13, `restart` has 1.
  const deeds = [make, make, change, change, check, check, check, save, look, leave, restart, lendPhone, hold]

  for (let step = 0; step < 60; step += 1) {
    const does = chance.pick(['drop-answer', 'drop-request'] as const) ?? 'drop-answer'
    const path = chance.pick(['/assets*', '/requests/*']) ?? ''
    if (chance.isIn(0.35)) await phone.fail({ path, does, times: 1 })
    if (chance.isIn(0.3)) library.back()
    await chance.pick(deeds)?.()
    await pass(chance.pick([0, 20, 500, 40_000]) ?? 0)
  }

  // With a good network everybody learns what became of their last write.
  await fetch('http://localhost/dev/faults', { method: 'DELETE' })
  await phone.hold(false)
  await restart()
  await pass(100)
  await library.form.checkPending()
  const isOpen = library.form.hasPending.value
  const kinds = await Promise.all(LIBRARY_ASSET_KINDS.map(({ id }) => phone.readKind(id)))
  const assets = kinds.flat()
  library.kill()
  phone.close()
  // An asset at revision 1 counts as unchanged and each change adds one: revisions 1, 3 and 2 give
  // 0 + 2 + 1 = 3 changes. The seed is kept so that a failed walk can be repeated.
  return {
    seed,
    isOpen,
    made,
    changes,
    kept: assets.filter(({ current_version_id: version, display_name: name }) => !version && name.startsWith('新伞'))
      .length,
    changed: assets.reduce((sum, { revision }) => sum + Number(revision) - 1, 0),
  }
}

it('makes and changes everything once, whatever its owner presses, leaves and loses', async () => {
  const ends: Awaited<ReturnType<typeof walk>>[] = []
  // One after another, because the walks share the fake clock and the modals.
  for (const seed of seedsOr([1, 2, 3, 4, 5, 6, 7, 8])) ends.push(await walk(seed))
  const isWrong = ({ isOpen, made, kept, changes, changed }: Awaited<ReturnType<typeof walk>>) =>
    isOpen || made !== kept || changes !== changed
  expect(ends.filter(isWrong)).toEqual([])
  // Guards against walks that did hardly anything: 8 of them need more than 24 counted presses.
  expect(ends.reduce((sum, { made, changes }) => sum + made + changes, 0)).toBeGreaterThan(3 * ends.length)
})
