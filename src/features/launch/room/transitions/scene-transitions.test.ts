/*
 * Drives the curtain with fake timers by swapping one facts object and reading back a single word
 * for what the audience sees. `open` builds the composable inside an effect scope, `change` merges
 * new facts and lets the watchers run, and `watchFor` moves the clock on and notes the sight after
 * each pause. The pauses add up, so an expectation belongs to the sum of the pauses before it.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, nextTick, shallowRef, type EffectScope } from 'vue'
import { useSceneTransitions, type CurtainFacts } from './scene-transitions'

let scope: EffectScope
beforeEach(() => {
  vi.useFakeTimers()
  scope = effectScope()
})
afterEach(() => {
  // Stopping the scope runs the composable's own reset, which clears its timers while the fake
  // clock that made them is still in place.
  scope.stop()
  vi.useRealTimers()
})

const theater: CurtainFacts = {
  isShown: true,
  scene: 'theater',
  hasStage: true,
  ceremony: null,
  isClipOn: false,
  hasPicture: false,
}
const film = { scene: 'live-viewer', ceremony: null, isClipOn: true, hasPicture: false } as const
const opening = (motion: 'intro' | 'speech' | 'outro') =>
  ({ scene: 'opening-ceremony', ceremony: { kind: 'opening', motion } }) as const

function open(first: Partial<CurtainFacts> = {}, isArriving = false) {
  const facts = shallowRef<CurtainFacts>({ ...theater, ...first })
  const shown = scope.run(() =>
    useSceneTransitions(
      () => facts.value,
      () => isArriving,
    ),
  )
  if (!shown) throw new Error('no scope')
  async function change(changes: Partial<CurtainFacts>): Promise<void> {
    // The ref is shallow, so only a new object wakes the watchers; changing a field in place would
    // go unnoticed.
    facts.value = { ...facts.value, ...changes }
    await nextTick()
  }
  const curtain = () => shown.curtain.value?.motion ?? 'none'
  return { ...shown, change, seen: () => (shown.arrival.value === 'notice' ? 'notice' : curtain()) }
}

/** What is seen after each of so many milliseconds. */
async function watchFor(seen: () => string, ...pauses: number[]): Promise<string[]> {
  const all: string[] = []
  for (const ms of pauses) {
    await vi.advanceTimersByTimeAsync(ms)
    all.push(seen())
  }
  return all
}

it('closes the curtain behind the author, and opens it on the first picture', async () => {
  const { change, seen } = open()
  const all: string[] = []
  for (const changes of [
    opening('intro'),
    opening('speech'),
    opening('outro'),
    { ceremony: null },
    film,
    { hasPicture: true },
  ]) {
    await change(changes)
    all.push(seen())
  }
  // The outro closes the curtain. When the ceremony ends while the scene is still the opening
  // ceremony, closing turns into closed, and the picture then opens it.
  expect(all).toEqual(['none', 'none', 'closing', 'closed', 'closed', 'reveal'])
  // A reveal without a duration takes over that of the curtain before it, here the outro's 1400
  // ms, so it is over at 1399 + 1.
  expect(await watchFor(seen, 1399, 1)).toEqual(['reveal', 'none'])
  await change({ hasPicture: false })
  expect(seen()).toBe('none')
})

it('lets nobody look at a closed curtain for more than ten seconds', async () => {
  const { seen } = open(film)
  // No closing came before, so the default 2600 ms applies: closed at 9999, opening at 10000, gone
  // at 12600.
  expect(await watchFor(seen, 9999, 1, 2600)).toEqual(['closed', 'reveal', 'none'])
})

it('opens for a film that hangs also when the evening was still at the speech as the curtain closed', async () => {
  const { change, seen } = open(opening('outro'))
  await change({ ceremony: null })
  expect(await watchFor(seen, 6000)).toEqual(['closed'])
  await change(film)
  // The wait began when the ceremony ended, and the film's coming doesn't start it anew: 6000 +
  // 3999 is still closed, one more millisecond makes 10000.
  expect(await watchFor(seen, 3999, 1, 2600)).toEqual(['closed', 'reveal', 'none'])
})

it('opens again when a speech was heard after the film was seen', async () => {
  const { change, seen } = open({ ...film, hasPicture: true })
  await vi.advanceTimersByTimeAsync(3000)
  await change({ ceremony: { kind: 'opening', motion: 'speech' } })
  expect(seen()).toBe('none')
  await change({ ceremony: { kind: 'opening', motion: 'outro' } })
  await change({ ceremony: null })
  expect(await watchFor(seen, 0, 1400)).toEqual(['reveal', 'none'])
})

it.each([
  ['the film', film, ['notice', 'closing', 'closed', 'closed']],
  ['a speech', opening('intro'), ['notice', 'closing', 'reveal', 'none']],
])('lets somebody sit down before %s', async (_name, next, expected) => {
  const { change, seen } = open({}, true)
  await change(next)
  // The steps fall at 900 and 1800 ms. At 1800 the film has no picture yet, so the reveal gives
  // way at once to a closed curtain; the speech lets it run for its 1400 ms.
  expect(await watchFor(seen, 0, 900, 900, 1400)).toEqual(expected)
})

it('shows what comes next for a second, unless there is a stage or nobody looks', async () => {
  const { change, card } = open({ hasStage: false })
  await change({ scene: 'pre-ad' })
  expect(card.value).toBe('开场广告')
  await vi.advanceTimersByTimeAsync(1000)
  expect(card.value).toBe('')
  await change({ scene: 'credits' })
  // Hiding clears the card, and showing again doesn't change the scene, so nothing brings the card
  // back.
  await change({ isShown: false })
  await change({ isShown: true })
  expect(card.value).toBe('')
  await change({ hasStage: true, scene: 'curtain' })
  expect(card.value).toBe('')
})

it('goes on opening for who comes from the lobby during a speech', async () => {
  const { change, seen, revealEntry } = open(opening('speech'))
  revealEntry()
  await change(opening('speech'))
  expect(await watchFor(seen, 1399, 1)).toEqual(['reveal', 'none'])
})
