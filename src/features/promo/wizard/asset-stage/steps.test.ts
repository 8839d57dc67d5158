/*
 * Checks how neighbouring assets are found and how the navigation walks among them. The tables
 * call pure functions on four fixed items, while the walking tests run the real navigation over a
 * plain selection object with stubbed parts. Preparing an object hangs until finish is called, so
 * a test can start a move, let something else happen, and only then let the pictures arrive.
 * Awaiting such a move before calling finish would never end.
 */
import { describe, expect, it } from 'vitest'
import { native, stageItem } from '../../workbench/tiles/test-stage'
import { nextPlace, previousPlace, settlePlace } from './steps'
import { createStageNavigation } from './stage-navigation'

const person = (id: string, entityRef: string) =>
  stageItem(id, { kind: 'character', entityRef, native: native(id, 'character_look') })

/**
 * The two looks of lin share an entityRef and so make one step. There is no prop, which leaves tab
 * 1 empty between the characters and the scene.
 */
const items = [
  person('lin-young', 'lin'),
  person('lin-old', 'lin'),
  person('ferryman', 'ferryman'),
  stageItem('station', { kind: 'scene' }),
]
/**
 * The prefix keeps item refs apart from ids: a wish is matched by id, but a place is told by its
 * itemRef. A null id stays null.
 */
const at = (tab: number, id: string | null) => ({ tab, itemRef: id && `row-${id}` })

it.each([
  ['another age of the same person', at(0, 'lin-old'), null, at(0, 'ferryman')],
  ['the last person, past a tab without assets', at(0, 'ferryman'), at(0, 'lin-young'), at(2, 'station')],
  ['a tab without assets', at(1, null), at(0, 'ferryman'), at(2, 'station')],
  ['the last asset', at(2, 'station'), at(0, 'ferryman'), null],
])('finds what is beside %s', (_, current, before, after) => {
  expect([previousPlace(items, current), nextPlace(items, current)]).toEqual([before, after])
})

// In the last row the umbrella is not among the items, so the first step on tab 1 or later is
// taken, which is the station on tab 2.
it.each([
  ['a look that a link asked for', { requirementId: 'lin-old' }, at(2, 'station'), at(0, 'lin-old'), true],
  ['the characters that a link asked for', { characters: true }, at(2, 'station'), at(0, 'lin-young'), true],
  ['what was on show', {}, at(0, 'lin-old'), at(0, 'lin-old'), false],
  ['the next asset when it is gone', {}, at(1, 'umbrella'), at(2, 'station'), false],
])('settles on %s', (_, wish, current, place, fulfills) => {
  expect(settlePlace(items, current, wish)).toEqual({ place, fulfills })
})

describe('walking through the assets', () => {
  function walk({ canPrepare = true } = {}) {
    const selection = { ...at(0, 'lin-young'), comment: '', furthestTab: 0, pageError: '' }
    const ready = new Set<string>()
    const waits: Array<() => void> = []
    const navigation = createStageNavigation({
      selection,
      items: () => items,
      draft: () => undefined,
      isUsable: () => true,
      isNextDisabled: () => false,
      // The captured check passes in all these tests, so a move is refused here only through a
      // failed preparation or dropped taps.
      capture: () => () => true,
      persons: { isReady: () => true, prepare: async () => undefined, prepareRole: async () => true },
      objects: {
        isReady: (id) => ready.has(id),
        hasEarlierDisplay: () => false,
        isConfirming: () => false,
        // Without canPrepare the wait still ends, but the id never becomes ready, which is how an
        // asset without pictures looks to the navigation.
        async prepare(id) {
          await new Promise<void>((resolve) => waits.push(resolve))
          if (canPrepare) ready.add(id)
        },
      },
      noteDenied: () => undefined,
      moved: () => undefined,
      confirmAll: () => undefined,
    })
    // The list is emptied before the waiting calls are released, so each is released once and a
    // later preparation waits for the next finish.
    return { selection, navigation, finish: () => waits.splice(0).forEach((wait) => wait()) }
  }

  it('moves one step on a double tap, and returns the way it came', async () => {
    const { selection, navigation } = walk()
    // Both taps start before either has moved. One step from lin leads to the ferryman; a second
    // would go on towards the station.
    await Promise.all([navigation.next(), navigation.next()])
    expect(selection.itemRef).toBe('row-ferryman')
    await navigation.returnToVisited()
    expect(selection.itemRef).toBe('row-lin-young')
    // Null tells that the history is used up after the one step back.
    expect(navigation.returnToVisited()).toBeNull()
  })

  it('leads back in one step after two quick swipes', async () => {
    const { selection, navigation, finish } = walk()
    // Both swipes aim at the same place and wait together, yet they may leave only one entry in
    // the history.
    const swipes = [1, 2].map(() => navigation.move({ tab: 2, itemRef: 'row-station' }))
    finish()
    await Promise.all(swipes)
    // The return isn't awaited. Two turns of the microtask queue must be enough for it, as the
    // persons are ready at once.
    void navigation.returnToVisited()
    await Promise.resolve()
    await Promise.resolve()
    expect([selection.itemRef, navigation.returnToVisited()]).toEqual(['row-lin-young', null])
  })

  it('stays where it is when an asset has no pictures, or something was opened meanwhile', async () => {
    const failing = walk({ canPrepare: false })
    const refused = failing.navigation.move({ tab: 2, itemRef: 'row-station' })
    failing.finish()
    expect(await refused).toBe(false)

    const { selection, navigation, finish } = walk()
    const late = navigation.move({ tab: 2, itemRef: 'row-station' })
    // Dropping the taps while the pictures are awaited makes the move end with false, although the
    // preparation succeeds afterwards.
    navigation.dropTaps()
    finish()
    expect(await late).toBe(false)
    expect([selection.tab, failing.selection.tab]).toEqual([0, 0])
  })
})
