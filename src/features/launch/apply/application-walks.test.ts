/*
 * Plays an author who applies for a premiere on a simulated phone and server while calls fail, the
 * app closes, prices change and accounts switch, all drawn from a seed. `openPage` joins the real
 * draft and submission code as a page would, and `createMemory` wraps the draft line to track what
 * must have been kept. Each half second may bring trouble and a user action, then time passes and
 * `watch` checks the new orders and premieres. Breaches are gathered in `faults`, and after 100
 * seconds the trouble ends so that the walk can reach its premiere.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getAccountState } from '@/features/account/account-state'
import { whileSame } from '@/lib/while-same'
import { localFileModule } from '@/platform/local-file-module'
import { AUTHOR, DRAMA, openApplicantPhone } from '../../../../tests/support/applicant'
import { createChance, seedsOr } from '../../../../tests/support/chance'
import { refuseForGood, spoilCall } from '../../../../tests/support/spoilt-calls'
import { pointsOf, setEverybodysPoints } from '../../../../service/wallet/points-account'
import type { DraftLine } from './draft-line'
import { isOutcomeOpen, type ApplicationFields, type CeremonyDraft, type DraftEvent } from './draft-rules'
import { createDraftFields } from './draft-fields'
import { fetchDramaEligibility, type DramaPremiereEligibility } from './drama-eligibility'
import type { PremiereSlotOffer } from './premiere-booking'
import { fetchPremiereSlots } from './premiere-application-api'
import { useApplicationSubmission } from './use-application-submission'

beforeEach(async () => {
  // Loading takes time that no test has in its hands.
  await localFileModule()
  // Only the clock and timeouts are faked; promises settle as usual.
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'], now: Date.parse('2026-12-24T12:00:00Z') })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  getAccountState().logout()
  delete window.tavloShell
})

const fieldsOf = (draft: ApplicationFields | null): ApplicationFields => ({
  creatorWords: draft?.creatorWords ?? '',
  curtainThanks: draft?.curtainThanks ?? '',
  selectedSlotId: draft?.selectedSlotId ?? null,
  voiceMode: draft?.voiceMode ?? 'standard',
})
/**
 * The key that links a price shown, a press and an order sent. Texts are trimmed so that blanks at
 * the ends don't make two orders of one, and the voice mode is left out.
 */
const orderOf = (fields: ApplicationFields): string =>
  [fields.creatorWords.trim(), fields.curtainThanks.trim(), fields.selectedSlotId].join('|')
/** What an author doesn't want to lose. */
type Content = ApplicationFields & Pick<CeremonyDraft, 'recording'>
const contentOf = (draft: Content | null): string =>
  JSON.stringify([fieldsOf(draft), draft?.recording?.savedFilePath ?? null])
const WRITES = ['/api/v1/premieres', '/api/v1/premieres/*', '/api/v1/upload-sessions*'].map((path) => ({ path }))
const CALLS = [{ path: '/api/v1/premieres', method: 'POST' }, { path: '/api/v1/premieres*' }, ...WRITES]
const NOTHING: Content = { ...fieldsOf(null), recording: null }

const CONTENT_EVENTS: readonly DraftEvent['type'][] = ['typed', 'spoke', 'voice-deleted']

/**
 * `typed` carries fields and `spoke` a recording; an event with neither, `voice-deleted`, clears
 * the recording.
 */
function afterEvent(content: Content, event: DraftEvent): Content {
  if ('fields' in event) return { ...content, ...event.fields }
  return { ...content, recording: 'recording' in event ? event.recording : null }
}

/** Listens to what a phone is told, and says when something of it is gone. */
function createMemory() {
  const faults: string[] = []
  /** What is kept for sure, and what isn't confirmed yet. */
  let kept = NOTHING
  // Events stay here from the call until it settles, so those cut off by a closing app are still
  // listed at the next load.
  let pending: DraftEvent[] = []
  let maySubmit = false

  return {
    faults,
    follow: (line: DraftLine): DraftLine => ({
      ...line,
      async tell(event, counts) {
        if (!CONTENT_EVENTS.includes(event.type)) return line.tell(event, counts)
        pending.push(event)
        try {
          const result = await line.tell(event, counts)
          // An empty result counts as not kept. Otherwise the draft that comes back must match
          // this record, or a fault is noted.
          if (result) kept = afterEvent(kept, event)
          if (result && contentOf(result) !== contentOf(kept)) faults.push(`told ${contentOf(kept)}`)
          return result
        } finally {
          // Compares by identity, so an equal event that is still under way stays listed. A failed
          // call is removed too.
          pending = pending.filter((one) => one !== event)
        }
      },
      async markSubmitted(submittedAt) {
        // While this runs, a load may find the old draft or none. If the call fails, both stay
        // possible until the next restart.
        maySubmit = true
        await line.markSubmitted(submittedAt)
        kept = NOTHING
        maySubmit = false
      },
    }),
    /** An app that was closed may have written any of the last things before. */
    compare(draft: CeremonyDraft | null, isRestarted: boolean): void {
      // Builds each combination of pending events in their order. With a and b pending on kept k,
      // the draft may be k, k+a, k+b or k+a+b; a submission under way adds the same four on top of
      // an empty draft.
      const possible = pending.reduce(
        (all, event) => [...all, ...all.map((one) => afterEvent(one, event))],
        maySubmit ? [kept, NOTHING] : [kept],
      )
      if (!possible.some((one) => contentOf(one) === contentOf(draft))) {
        faults.push(`kept ${contentOf(kept)}, found ${contentOf(draft)}`)
      }
      // What a restarted app finds is the new truth, since nothing of the old run can be confirmed
      // any more.
      if (isRestarted) [kept, pending, maySubmit] = [draft ?? NOTHING, [], false]
    },
  }
}

interface Visit {
  line: DraftLine
  isRunning(): boolean
  onLoad(draft: CeremonyDraft | null): void
  onPrice(order: string, points: number): void
}

/** The page of an application, with as much of it as its author needs. */
function openPage({ line, isRunning, onLoad, onPrice }: Visit) {
  const page = { isOpen: true, isShown: true, isReady: false, isFinished: false }
  const { fields, change, forget } = createDraftFields(line, () => undefined)
  let eligibility: DramaPremiereEligibility | null = null
  let slots: readonly PremiereSlotOffer[] = []
  const submission = useApplicationSubmission({
    line: () => line,
    fields: () => fields.value,
    eligibility: () => eligibility,
    slots: () => slots,
    isShown: () => page.isShown && isRunning(),
    // Holds the page and the account together, so leaving or switching accounts ends the visit.
    captureVisit: () =>
      whileSame(
        () => page.isOpen,
        () => getAccountState().getAccountId(),
      ),
    showStatus(message) {
      // The highest price is read from the status text itself, so an order counts as told only if
      // the author could see the amount.
      const points = /最高应付 (\d+)/.exec(message)?.[1]
      if (points) onPrice(orderOf(fields.value), Number(points))
    },
    readAnew: () => void read(),
    finish() {
      forget()
      page.isFinished = true
    },
  })

  async function show(): Promise<void> {
    page.isShown = true
    if (page.isFinished || submission.isSubmitting.value) return
    onLoad(await line.load())
    // An open outcome is asked after first; eligibility and slots are read only if that doesn't
    // settle the matter.
    if (!(await submission.askAfterOutcome())) await read()
  }
  async function read(): Promise<void> {
    const [drama, free] = await Promise.all([fetchDramaEligibility(DRAMA), fetchPremiereSlots()])
    if (drama.ok) eligibility = drama.data
    if (free.ok) slots = free.data
    // Once both reads have succeeded the page stays ready, even if a later one fails.
    page.isReady ||= drama.ok && free.ok
  }
  const isOpenOutcome = (): boolean => line.draft.value !== null && isOutcomeOpen(line.draft.value)
  return {
    page,
    line,
    fields,
    change,
    submission,
    show,
    isOpenOutcome,
    // The first slot with room, or null when none is left or none was read.
    pickSlot: () => slots.find(({ reservedCount, capacity }) => reservedCount < capacity)?.slotId ?? null,
    canEdit: () => page.isReady && !page.isFinished && !submission.isSubmitting.value && !isOpenOutcome(),
  }
}

it.each(seedsOr([1, 2, 3, 4, 5, 6, 7, 8]))(
  'makes one premiere of one press, and loses neither a word nor a voice (seed %i)',
  async (seed) => {
    const chance = createChance(seed)
    const applicant = openApplicantPhone(chance)
    const { phone, voices, orders, opened, signIn, startApp, pass, listPremieres, desk, creation } = applicant
    const memory = createMemory()
    const { faults } = memory
    const told = new Map<string, number>()
    const pressed = new Set<string>()
    signIn()
    let hasPressed = false
    let [checked, granted, arrivals, backAtMs] = [0, 0, 0, 0]

    let app = startApp()
    let line = memory.follow(app.lineOf(AUTHOR, DRAMA))
    let isRestarted = true
    let visit = enter()

    function enter() {
      const next = openPage({
        line,
        isRunning: app.isRunning,
        onPrice: (order, points) => void told.set(order, points),
        onLoad(draft) {
          memory.compare(draft, isRestarted)
          isRestarted = false
        },
      })
      void next.show()
      return next
    }
    function press(): void {
      // Noted before submitting, so that an order can't be sent ahead of its entry.
      pressed.add(orderOf(visit.fields.value))
      hasPressed = true
      void visit.submission.submit()
    }
    function leave(): void {
      visit.page.isOpen = visit.page.isShown = false
      backAtMs = Date.now() + (chance.pick([0, 2000, 9000]) ?? 0)
    }

    /** What somebody does who wants a premiere, and isn't sure how. */
    function goOn(): void {
      // At most one step per call: the branches run from leaving and returning through waiting to
      // filling in what is missing, with a press as the last choice.
      const { page, fields, change, canEdit, isOpenOutcome, submission, pickSlot } = visit
      const { creatorWords, curtainThanks, selectedSlotId, voiceMode } = fields.value
      if (page.isFinished) leave()
      if (!page.isOpen) {
        if (Date.now() >= backAtMs && getAccountState().getAccountId() === AUTHOR) visit = enter()
      } else if (!canEdit()) {
        if (isOpenOutcome() && !submission.isSubmitting.value && chance.isIn(0.3)) press()
        else if (!page.isReady && !submission.isSubmitting.value && chance.isIn(0.1)) void visit.show()
      } else if (!creatorWords || chance.isIn(0.1)) {
        // Both changes start from the same text, as in quick typing: from nothing come 好 and then
        // 好的, and the second must win.
        change({ creatorWords: `${creatorWords}好` })
        change({ creatorWords: `${creatorWords}好的` })
      } else if (!curtainThanks || chance.isIn(0.1)) change({ curtainThanks: `${curtainThanks}谢` })
      else if (!selectedSlotId || chance.isIn(0.1)) change({ selectedSlotId: pickSlot() })
      else if (voiceMode === 'custom' && (!line.draft.value?.recording || chance.isIn(0.05))) speak()
      else if (chance.isIn(0.15)) change({ voiceMode: voiceMode === 'custom' ? 'standard' : 'custom' })
      else if (voiceMode === 'custom' && chance.isIn(0.05)) void line.tell({ type: 'voice-deleted' }).catch(() => null)
      else if (chance.isIn(0.4)) press()
    }
    const speak = (): void => void line.tell({ type: 'spoke', recording: app.record() }).catch(() => null)

    async function closeApp(): Promise<void> {
      // The short wait lets some writes finish and catches others midway. The new line must be in
      // place before `enter`, which loads from it.
      await pass(chance.pick([1, 3, 5, 9, 70]) ?? 0)
      app = startApp()
      line = memory.follow(app.lineOf(AUTHOR, DRAMA))
      isRestarted = true
      visit = enter()
    }

    async function meetTrouble(): Promise<void> {
      // Taken before the app may close, so `change` and `show` can then belong to the page of the
      // app that was left.
      const { page, change, show, pickSlot } = visit
      if (chance.isIn(0.03)) await closeApp()
      if (chance.isIn(0.03)) leave()
      // Another page of the same drama, and a recorder that was slow.
      if (chance.isIn(0.03)) change({ curtainThanks: '再会' })
      if (chance.isIn(0.03)) speak()
      if (chance.isIn(0.03)) page.isShown = false
      else if (!page.isShown && page.isOpen) void show()
      if (chance.isIn(0.03)) await refuseForGood(applicant, chance, WRITES)
      if (chance.isIn(0.1)) applicant.endFaults()
      if (chance.isIn(0.06)) await spoilCall(applicant, chance, CALLS)
      if (chance.isIn(0.02)) phone.isFull = !phone.isFull
      if (chance.isIn(0.02)) desk.takenSlots.add(pickSlot() ?? '')
      // The price and the policy version change together, so an amount told before may no longer
      // hold.
      if (chance.isIn(0.02)) Object.assign(desk, { pointsPerCharacter: 3, policyVersion: desk.policyVersion + 1 })
      if (chance.isIn(0.02)) setEverybodysPoints(creation.points, pointsOf(creation.points, AUTHOR) > 0 ? 0 : 5000)
      if (chance.isIn(0.02)) signIn('somebody-else')
      else if (getAccountState().getAccountId() !== AUTHOR && chance.isIn(0.2)) {
        // Once the author is back, the page is left as well, and a new visit starts after its
        // delay.
        signIn()
        leave()
      }
      for (const { evening, isActive } of listPremieres()) {
        if (isActive && evening.gathering && chance.isIn(0.1)) evening.gathering.deadlineAtMs = Date.now()
      }
    }

    function watch(): void {
      for (const { senderId, slotId, ceremony } of orders.slice(checked)) {
        const order = orderOf({ ...ceremony, selectedSlotId: slotId })
        if (senderId !== AUTHOR) faults.push('sent in the name of somebody else')
        if (!pressed.has(order)) faults.push(`never pressed for ${order}`)
        // A price of 45 after the author was told 30 is a fault. Without a told price the limit is
        // 0, and the negated comparison also catches a number that can't be compared.
        if (!((ceremony.maximumPoints ?? 0) <= (told.get(order) ?? 0))) faults.push(`untold price of ${order}`)
      }
      checked = orders.length
      const premieres = listPremieres()
      if (premieres.length > granted && !hasPressed) faults.push('a premiere that nobody pressed for')
      // A new premiere uses up the press, so another one in a later round needs a press of its
      // own.
      if (premieres.length > granted) hasPressed = false
      granted = premieres.length
      for (const address of opened.slice(arrivals)) {
        const found = premieres.find(({ evening }) => address.endsWith(`?premiereId=${evening.premiereId}`))
        // Checks come every half second, so a premiere whose deadline passed within the last
        // second may still have been opened in time.
        const isJustOver = (found?.evening.gathering?.deadlineAtMs ?? 0) > Date.now() - 1000
        if (!found?.isActive && !isJustOver) faults.push(`${address} opened for a premiere that is over`)
      }
      arrivals = opened.length
    }

    const hasPremiere = (): boolean =>
      listPremieres().some(({ evening, isActive }) => isActive && opened.at(-1)?.endsWith(evening.premiereId))
    let second = 0
    // Up to 400 simulated seconds in 800 rounds. The loop doesn't stop before 100, even with a
    // premiere, so the trouble runs its full course.
    for (; second < 400 && !(second > 100 && hasPremiere()); second += 0.5) {
      if (second < 100) await meetTrouble()
      // Steps of 0.5 are exact in floating point, so this is met once. All is put right and the
      // author starts from a new visit.
      if (second === 100) {
        applicant.endFaults()
        Object.assign(phone, { isWell: true, isFull: false })
        setEverybodysPoints(creation.points, 5000)
        desk.takenSlots.clear()
        signIn()
        leave()
      }
      if (!hasPremiere() && chance.isIn(0.6)) goOn()
      // Time must pass before `watch`, so that it sees what this round's actions led to.
      await pass(500)
      watch()
    }
    expect(faults).toEqual([])
    expect(hasPremiere()).toBe(true)

    leave()
    visit = enter()
    await pass(1000)
    // One more visit gets a second to finish before the voices are compared. Both lists are
    // sorted, so their order doesn't count, while a voice too many or too few fails.
    expect([...voices].sort()).toEqual(applicant.listNamedVoices().sort())
  },
)
