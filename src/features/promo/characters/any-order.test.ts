/*
 * Presses whatever a creator could press in the person library, in an order drawn from a seed,
 * while calls and answers get lost. `drawInAnyOrder` signs in, makes `fetch` lossy, takes 60
 * random steps, then lets everything settle without losses. After that it compares what the server
 * holds with what the library shows, and returns the drawings that were made twice. The helpers
 * share `app`, `chance` and `lossRate`: the hook renews the first, while `drawInAnyOrder` has to
 * set the other two before any lossy call. The last test needs neither and checks a single lost
 * answer.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createChance, seedsOr, type Chance } from '../../../../tests/support/chance'
import { refuseForGood } from '../../../../tests/support/spoilt-calls'
import { openPersonApp, type PersonApp } from '../../../../tests/support/person-library'
import { generatedPortraits, jobsOf, personGenerationOutcome } from './generated-persons'
import type { PersonUse } from './person-records'
import { describePersonSheet } from './sheet-state'

type Opened = Awaited<ReturnType<PersonApp['openLibrary']>>

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
/**
 * Sent when the sheet asks to complete a person. `findRepeats` recognises these drawings by this
 * very text, so both must use the same constant.
 */
const MISSING_AGES = '话少，心里装着人。'

let app: PersonApp
let chance: Chance
let lossRate: number
beforeEach(() => {
  app = openPersonApp()
  vi.useFakeTimers()
})
afterEach(() => app.close())

/** Some calls never arrive, the answers to others come late or not at all. */
function makeLossy(): void {
  // Wraps the `fetch` that is in place at this moment, so the app must be open before. `late`
  // stands twice among the four fates: with a loss rate of 0.2 and even picks, 5% of the calls
  // never leave, 5% lose their answer and 10% are delayed.
  const carry = fetch
  vi.stubGlobal('fetch', async (url: string, init?: RequestInit) => {
    const fate = chance.isIn(lossRate) ? chance.pick(['call', 'answer', 'late', 'late']) : undefined
    const reply = fate === 'call' ? undefined : await carry(url, init)
    if (fate === 'late') await new Promise((resolve) => setTimeout(resolve, chance.pick([200, 2000, 6000])))
    // The caller sees the same error in both cases, but with `answer` the server has already done
    // the work. Trying again blindly would then draw a second time.
    if (!reply || fate === 'answer') throw new TypeError('The connection broke')
    return reply
  })
}

/** On another phone, or before there is anything to see. */
async function withoutLosses<Result>(work: () => Promise<Result>): Promise<Result> {
  // The rate is read as each call starts. Calls that the open app starts meanwhile get through,
  // too, while one that is already delayed stays so.
  const usual = lossRate
  lossRate = 0
  const result = await work()
  lossRate = usual
  return result
}

/** What the sheet of the person offers, as their creator sees it. */
const sheetOf = ({ library, page }: Opened) =>
  library.preview && !page.isFormOpen
    ? describePersonSheet({
        preview: library.preview,
        confirmed: library.confirmedPreview,
        busy: library.busy || library.resuming,
        pending: library.previewPending,
        recoverable: library.recoverable,
        imageReady: library.imageReady,
        historyReady: library.restored,
        historyFailed: library.historyReadFailed,
        error: library.error,
        ...(library.action && { action: library.action }),
      })
    : undefined

/** Somebody who presses anything, on this phone and on another one. */
async function openAnywhere(productionId: string, owner: string) {
  // `restart` replaces this, so the steps read it anew on each run, and `current` is a function
  // for the same reason.
  let opened = await app.openLibrary(productionId, owner)
  let wishes = 0
  // The counter makes each wish unique. If a description turns up twice for an age, it was sent
  // twice and not wished twice.
  const wish = (): string =>
    `第${(wishes += 1)}个愿望${chance.isIn(0.2) ? chance.pick(['失败', '不通过', '暂停']) : ''}`
  let formWish = ''
  const own = (): PersonUse[] => opened.library.uses.filter((use) => use.state === 'completed')

  async function restart(): Promise<void> {
    const { staged, page } = opened
    opened.close()
    opened = await withoutLosses(() => app.openLibrary(productionId, owner, page.roleId))
    // A restart keeps the role and what was staged; the rest has to be found again by the new
    // library.
    opened.staged.value = staged.value
  }

  const steps = {
    async turn() {
      if (!opened.page.isFormOpen) opened.page.roleId = chance.pick(['role-1', 'role-1', 'role-2', '']) ?? ''
    },
    async fillForm() {
      const { library, page } = opened
      if (!page.roleId || !library.restored || !(await library.beginIndependentCreation())) return
      page.isFormOpen = true
      formWish = wish()
    },
    async sendForm() {
      const { library, page } = opened
      // The wish is held here, so the callback can tell whether the form is still open with this
      // same wish. Sending the form again repeats the wish, which is just what `findRepeats` would
      // notice.
      const sent = formWish
      if (!page.isFormOpen || library.busy || library.resuming || library.formGenerating) return
      if (library.generationReadback) void library.recoverGeneration()
      else void library.prepareGenerate(sent, undefined, () => page.isFormOpen && formWish === sent, '')
    },
    async closeForm() {
      opened.library.close()
      opened.page.isFormOpen = false
    },
    async open() {
      const { library, page } = opened
      const persons = library.libraryItems.filter((item) => item.ready !== false)
      const person = chance.isIn(0.5) ? persons[0] : chance.pick(persons)
      if (person && page.roleId && !page.isFormOpen) void library.openLibraryItem(person.person_id)
    },
    async press() {
      const { library } = opened
      const sheet = sheetOf(opened)
      if (sheet?.needsReload) void library.reloadPreview()
      else if (!sheet || sheet.isDisabled) return
      else if (sheet.intent === 'recover') void library.recover(true)
      else if (sheet.intent === 'complete') void library.prepareGenerate(MISSING_AGES, undefined, undefined, '')
      else void library.confirm()
    },
    async drawAnew() {
      const { library } = opened
      const age = chance.pick(library.preview?.periods.filter((period) => period.required) ?? [])
      if (!age || !library.confirmedPreview || library.previewPending || !library.imageReady) return
      void library.prepareGenerate(wish(), undefined, () => library.preview !== null, '', age.id)
      // Closes the library at once or after 2 s, so the new drawing is interrupted at different
      // stages.
      await pass(chance.pick([0, 2000]) ?? 0)
      library.close()
    },
    async lookElsewhere() {
      opened.page.isActive = false
      await pass(chance.pick([100, 25_000]) ?? 0)
      opened.page.isActive = true
    },
    restart,
    async useOtherPhone() {
      // Goes to the server directly, past this phone's library. Without a finished drawing it
      // orders a new person; otherwise it prepares one from the known source and draws a single
      // age anew. The key doubles as the description and is unique, so it never counts as a
      // repeat.
      const known = chance.pick(own().filter((use) => use.kind === 'person-generation'))
      const operation_key = `other-${(wishes += 1)}`
      const post = (route: string, body: object) => withoutLosses(() => app.call(app.pathOf(productionId, route), body))
      const order = { operation_key, role_id: known?.role_id ?? 'role-1', display_name: '小满' }
      if (!known) return void (await post('person-generations', { ...order, description: operation_key }))
      const source = { ...order, source_preparation_ref: known.preparation_ref }
      const { preparation_ref: ref } = (await post('person-preparations', source)) as { preparation_ref: string }
      const again = { operation_key: `${operation_key}-age`, period_id: known.periods?.[0]?.period_id }
      await post(`person-preparations/${ref}/generate`, { ...again, description: operation_key })
    },
  }
  return {
    current: () => opened,
    async act(): Promise<void> {
      const names = Object.keys(steps) as (keyof typeof steps)[]
      // Weights the steps that lead to drawings. The ten names and twice these five make 20
      // entries, of which `press` takes five and `turn` one.
      const likely = ['open', 'press', 'press', 'drawAnew', 'sendForm'] as const
      await steps[chance.pick([...names, ...likely, ...likely]) ?? 'open']()
      await pass(chance.pick([0, 300, 1000, 4000, 12_000]) ?? 0)
    },
  }
}

/** Everything that was drawn and paid for a second time. */
function findRepeats(drawings: readonly PersonUse[]): string[] {
  const drawn = new Set<string>()
  return drawings
    .filter((use) => personGenerationOutcome(use) !== 'failed')
    .flatMap(jobsOf)
    .map(({ period_id: age, description }) => ({ age, wish: `${age} ${description}` }))
    .flatMap(({ age, wish }) => {
      // One set holds both wishes and bare ages. An age may be drawn again with another wish, but
      // not with the same one, and completing an age that was drawn before is a repeat, too.
      // Failed drawings were filtered out, so trying those again is fine.
      const isRepeated = drawn.has(wish) || (wish.endsWith(MISSING_AGES) && drawn.has(age))
      drawn.add(wish).add(age)
      return isRepeated ? wish : []
    })
}

/**
 * Gives what was drawn twice. `refusalRate`: how often the server refuses the next wish, also whenever it comes again.
 */
async function drawInAnyOrder(seed: number, refusalRate = 0): Promise<string[]> {
  chance = createChance(seed)
  lossRate = 0
  const owner = await app.signIn('linwan')
  const productionId = await app.produce(chance.pick(['staged', 'direct']) ?? 'staged')
  makeLossy()
  const creator = await openAnywhere(productionId, owner)
  await pass(1000)
  lossRate = 0.2
  const writes = ['person-generations', 'person-preparations', 'person-preparations/*/generate', 'person-uses'].map(
    (route) => ({ path: app.pathOf(productionId, route) }),
  )
  const fail = (fault: object) => withoutLosses(() => app.order(fault))
  for (let step = 0; step < 60; step += 1) {
    // With a rate of 0 `chance` isn't asked at all, so the refusals use up none of a seed's random
    // choices.
    if (refusalRate > 0 && chance.isIn(refusalRate)) await refuseForGood({ fail }, chance, writes)
    await creator.act()
  }
  await withoutLosses(() => app.forgetOrders())
  lossRate = 0
  const { library, page, heard } = creator.current()
  library.close()
  page.isFormOpen = false
  for (const roleId of ['role-1', 'role-2']) {
    Object.assign(page, { roleId, isActive: false })
    // Longer than the longest delay of 6 s, so late answers are in before the page becomes active
    // again.
    await pass(40_000)
    page.isActive = true
    await pass(1000)
    // What was cut off goes on.
    const { invalidated } = heard
    await library.recover(true)
    // A 403 takes all persons from the screen until their creator enters the wizard again.
    if (heard.invalidated > invalidated) page.isActive = false
    page.isActive = true
  }
  await pass(40_000)

  const drawings = (await app.usesOf(productionId)).filter((use) => use.kind === 'person-generation')
  // A later entry replaces an earlier one with the same person, which leaves the last drawing of
  // each, given that the list runs from old to new.
  const newest = new Map(drawings.filter((use) => use.state === 'completed').map((use) => [use.person_id, use]))
  for (const use of newest.values()) {
    page.roleId = use.role_id
    await pass(1000)
    // Loading a page and moving the clock have to run side by side: awaited alone, a refresh that
    // waits on a timer would never end.
    while (library.hasMore) await Promise.all([library.refresh(true), pass(3000)])
    void library.openLibraryItem(use.person_id ?? '')
    await pass(3000)
    const pictures = library.preview?.periods.flatMap((period) => period.source?.media ?? []) ?? []
    const drawn = generatedPortraits(use).map(({ candidate }) => candidate.outputs.image.sha256)
    // The sheet may show more, such as ages from an earlier drawing, but no picture of the newest
    // one may be missing.
    expect(pictures.map((medium) => medium.sha256)).toEqual(expect.arrayContaining(drawn))
    void library.confirm()
    await pass(12_000)
    expect([library.selected, library.error]).toEqual([use.person_id, ''])
  }
  return findRepeats(drawings)
}

// Some of these once went wrong.
it.each(seedsOr([1, 2, 3, 4, 157, 228, 232, 240, 300]))(
  'draws everything once, and lets everybody be seen and chosen as they were drawn last, whatever happens when (%i)',
  async (seed) => {
    expect(await drawInAnyOrder(seed)).toEqual([])
  },
)
it.each(seedsOr([37]))('does so also for whoever is refused something for good (%i)', async (seed) => {
  expect(await drawInAnyOrder(seed, 0.1)).toEqual([])
})

it('asks again what was done with persons, when that got lost', async () => {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('staged')
  // Ordered before the library opens, so its first reading loses the answer. After 1 s it must not
  // pass for restored; 4 s later it must be, without the test having asked again.
  await app.order({ path: app.pathOf('*', 'person-uses'), does: 'drop-answer', times: 1 })
  const { library } = await app.openLibrary(productionId, owner)
  await pass(1000)
  expect(library.restored).toBe(false)
  await pass(4000)
  expect(library.restored).toBe(true)
})
