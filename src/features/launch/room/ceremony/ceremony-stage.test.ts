/*
 * Drives the stage controller through an evening on a fake clock, and compares which seconds of
 * which track were heard and whether the film may play. The helper that opens a stage joins the
 * controller to posed sounds and to live states built from the clock's present time. Time goes by
 * either with a live state each second, or with none when the timers are advanced directly.
 * Progress is kept in the shared storage, so it outlives a controller within a test and has to be
 * removed after it.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { watch } from 'vue'
import { storage } from '@/platform/storage'
import { createPosedSounds } from '../../../../../tests/support/posed-sound'
import { at, sampleProgram, sampleSnapshot, START_MS } from '../../../../../tests/support/sample-evening'
import { decodeLiveSnapshot, type LiveStage } from '../../live/live-decode'
import { applyLiveSnapshot, createLiveSessionState, withProgram } from '../../live/live-session'
import { decodeProgram } from '../../live/program-decode'
import { createCeremonyStageController } from './ceremony-stage'
import { STAGE_PROGRESS_KEY } from './stage-progress'

beforeEach(() => vi.useFakeTimers({ now: START_MS }))
afterEach(() => {
  vi.useRealTimers()
  // Every stage here has the same account and premiere, so progress left behind would be read by
  // the next test, and an opening noted as complete wouldn't be held again.
  storage.remove(STAGE_PROGRESS_KEY)
})

/**
 * The opening runs from second 0 to 30, the clip to 90 and the curtain call to 120.
 */
const program = sampleProgram(['opening_ceremony', 30], ['episode_clip', 60], ['curtain_call', 30])
const speech: LiveStage = {
  text: '谢谢你们来。',
  audioDurationSeconds: 20,
  audioUrl: 'speech',
  audioExpiresAt: at(600),
  resumeToken: 'token',
  resumeExpiresAt: at(600),
}

/** The stage, on a clock that begins with the evening. */
function openStage(changes: Partial<LiveStage> = {}) {
  let isOffline = false
  // While offline, or for the address 'refused', a track gets 0 instead of its 20 seconds, and
  // nothing of it is heard.
  const sounds = createPosedSounds((url) => (isOffline || url === 'refused' ? 0 : 20), 0)
  const resume = vi.fn(async () => ({ ...speech, audioUrl: 'speech again' }))
  const told = { stage: { ...speech, ...changes }, role: 'viewer' as 'viewer' | 'guest' }
  function tell(): void {
    const second = (Date.now() - START_MS) / 1000
    const { stage, role } = told
    const snapshot = sampleSnapshot(program, second, {
      stagePresentation: true,
      permissions: { role, canReadProgram: true },
    })
    // Only the two speeches carry a stage. During the clip the controller has to go by the
    // progress and the token it has kept.
    const isSpeech = ['item-1', 'item-3'].includes(snapshot.currentItem?.programItemId ?? '')
    const decoded = decodeLiveSnapshot({ ...snapshot, ...(isSpeech && { stage }) })
    stageController.reconcile(
      applyLiveSnapshot(withProgram(createLiveSessionState('p1'), decodeProgram({ items: program }, 'p1')), decoded),
    )
  }
  const stageController = createCeremonyStageController({
    readAccount: () => 'somebody',
    resume,
    refresh: async () => tell(),
    createContext: sounds.createContext,
  })
  // The live state is told before the second passes, so after pass(10) the last one told is that
  // of second 9.
  async function pass(seconds: number): Promise<void> {
    for (let step = 0; step < seconds; step += 1) {
      tell()
      await vi.advanceTimersByTimeAsync(1000)
    }
  }
  // No live state is told meanwhile, but the timers run on: an intro can end offline, and its
  // speech then fails at once.
  async function loseNetwork(seconds: number): Promise<void> {
    isOffline = true
    sounds.interrupt('failed')
    await vi.advanceTimersByTimeAsync(seconds * 1000)
    isOffline = false
  }
  const heard = () => sounds.heard.map(({ url, from, to }) => [url, from, to])
  return { stage: stageController, resume, told, tell, pass, loseNetwork, heard }
}

// The opening takes 3.1 + 20 + 2.1 = 25.2 seconds, so 30 are enough to see it end. Its item is
// still told after that, and a completed speech must not begin again.
it('leads from the dimmed lights over the speech to the film', async () => {
  const { stage, pass } = openStage()
  const seen: string[] = []
  for (let second = 0; second < 30; second += 1) {
    await pass(1)
    const step = `${stage.active.value?.motion ?? 'over'}, film ${stage.canPlayMedia.value ? 'on' : 'off'}`
    if (seen.at(-1) !== step) seen.push(step)
  }
  expect(seen).toEqual(['intro, film off', 'speech, film off', 'outro, film on', 'over, film on'])
})

// The speech begins at 3.1 s, so at 15 s the last position published is 11.75, which suspend()
// notes. At 45 s its item is over, but the token holds until 600, so a new address is asked for
// and played from 11.75.
it('goes on with a speech that is over for everybody else, and then with the film', async () => {
  const { stage, pass, heard } = openStage()
  await pass(15)
  stage.suspend()
  await vi.advanceTimersByTimeAsync(30_000)
  stage.show()
  await pass(20)
  expect(heard()).toEqual([
    ['speech', 0, 11.75],
    ['speech again', 11.75, 20],
  ])
  expect(stage.active.value).toBeNull()
})

// The return is at 45 s and the token ended at 40, so the speech is no longer due although part of
// it is unheard.
it('shows the film to who comes back too late for the speech', async () => {
  const { stage, pass, heard } = openStage({ resumeExpiresAt: at(40) })
  await pass(15)
  stage.suspend()
  await vi.advanceTimersByTimeAsync(30_000)
  stage.show()
  await pass(1)
  expect([stage.active.value, stage.canPlayMedia.value, heard().length]).toEqual([null, true, 1])
})

it('plays nothing after a return until something new was read', async () => {
  const { stage, tell, pass, heard } = openStage()
  await pass(10)
  stage.suspend()
  stage.show()
  // Second 9 is told once more. A live state with the same server time as the last one doesn't
  // count as new after a return, so the sound has to wait for the next.
  vi.setSystemTime(Date.now() - 1000)
  tell()
  await vi.advanceTimersByTimeAsync(500)
  expect(heard()).toHaveLength(1)
  await pass(2)
  expect(heard()).toHaveLength(2)
})

it('asks five times for a speech that can’t be heard, and once more when told to', async () => {
  const { stage, pass, heard, resume } = openStage({ audioUrl: 'refused' })
  resume.mockRejectedValue(new Error('busy'))
  const looks: boolean[] = []
  // With a sync flush each change is seen, even one that is undone at once.
  watch(
    () => stage.active.value?.restoreFailed === true,
    (hasFailed) => void looks.push(hasFailed),
    { flush: 'sync' },
  )
  await pass(15)
  // The first try follows the failure at 3.1 s directly. The other four come with one new live
  // state each, so all five are used up well before 15 s.
  expect([resume.mock.calls.length, stage.audioState.value.status]).toEqual([5, 'unavailable'])
  // The buttons don't go from under a finger meanwhile.
  expect(looks).toEqual([true])
  resume.mockResolvedValue({ ...speech, audioUrl: 'speech again' })
  // A retry sets the count of tries back to 0 and reads the live state anew before it asks for the
  // speech.
  stage.retry()
  await pass(2)
  expect(heard()).toEqual([['speech again', 0, expect.any(Number)]])
})

it.each([
  ['an address that has become too old', { audioUrl: 'refused' }, 5, [['speech again', 0, expect.any(Number)]]],
  ['words without a sound, until the film is on', { audioUrl: null, resumeToken: null }, 31, []],
])('keeps nobody who presses nothing outside for %s', async (_name, changes, seconds, expected) => {
  // The refused address is replaced by the first try, right after the intro. Without sound and
  // token there is nothing to ask for, so the speech stays until the live state of second 30 shows
  // that its item is over.
  const { stage, pass, heard } = openStage(changes)
  await pass(seconds)
  expect(heard()).toEqual(expected)
  await pass(30)
  expect(stage.canPlayMedia.value).toBe(true)
})

it('tries a failed speech again when somebody comes back', async () => {
  const { stage, told, pass, heard } = openStage({ audioUrl: null, resumeToken: null })
  await pass(5)
  expect(stage.audioState.value.status).toBe('unavailable')
  // Suspending also clears the failure and the running phase; otherwise play() would return early
  // when the new address is read.
  stage.suspend()
  told.stage = speech
  stage.show()
  await pass(3)
  expect(heard()).toHaveLength(1)
})

it.each([
  { name: 'from its beginning until after its end', from: 2, seconds: 40, heard: [], isFilmOn: true },
  {
    name: 'during its beginning',
    from: 2,
    seconds: 12,
    heard: [['speech again', 0, expect.any(Number)]],
    isFilmOn: false,
  },
  {
    name: 'from its middle until after its end',
    from: 15,
    seconds: 30,
    heard: [
      ['speech', 0, expect.closeTo(12, 0)],
      ['speech again', expect.closeTo(12, 0), expect.any(Number)],
    ],
    isFilmOn: false,
  },
])('brings back who was without a network $name', async ({ from, seconds, heard: expected, isFilmOn }) => {
  // What was heard before the loss decides. Cut off at 2 s and back at 42, nobody has heard a
  // word: the single try for a missed speech was spent offline, so it is left out. Cut off at 15
  // s, about 12 seconds were heard, so the speech is tried again from there even though its item
  // is over.
  const { stage, pass, loseNetwork, heard } = openStage()
  await pass(from)
  await loseNetwork(seconds)
  await pass(3)
  expect([heard(), stage.canPlayMedia.value]).toEqual([expected, isFilmOn])
})

// At 32 s the item is over and the progress still says 'intro', so the speech counts as missed
// despite its valid token.
it('shows the film to who looks at another app while the lights dim, and comes back after the speech', async () => {
  const { stage, pass, heard } = openStage()
  await pass(2)
  stage.suspend()
  await vi.advanceTimersByTimeAsync(30_000)
  stage.show()
  await pass(1)
  expect([heard(), stage.canPlayMedia.value]).toEqual([[], true])
})

it.each(['away', 'gone'])(
  'shows the film to who was cut off before the first word, and %s until its end',
  async (how) => {
    // The intro ends offline, so the progress says 'speech' at position 0. That must still count
    // as missed, whether the same controller returns or a new one reads the progress from storage.
    const first = openStage()
    await first.pass(2)
    await first.loseNetwork(10)
    if (how === 'away') first.stage.suspend()
    else first.stage.dispose()
    await vi.advanceTimersByTimeAsync(30_000)
    const { stage, pass, heard } = how === 'away' ? first : openStage()
    stage.show()
    await pass(1)
    expect([heard(), stage.canPlayMedia.value]).toEqual([[], true])
  },
)

// Words without a sound stay in 'speech' until somebody goes on; the outro then takes 2.1 of the 3
// seconds.
it('lets words be read, and goes on when that is done', async () => {
  const { stage, pass } = openStage({ audioUrl: null, resumeToken: null, resumeExpiresAt: null })
  await pass(8)
  expect(stage.active.value).toMatchObject({ motion: 'speech', stage: { text: speech.text } })
  stage.continueWithText()
  expect(stage.active.value?.motion).toBe('outro')
  await pass(3)
  expect(stage.active.value).toBeNull()
})

it('holds no speech for guests', async () => {
  const { stage, told, pass, heard } = openStage()
  // The role is read with each live state, so it has to change before the first one is told.
  told.role = 'guest'
  await pass(10)
  expect([stage.active.value, heard()]).toEqual([null, []])
})
