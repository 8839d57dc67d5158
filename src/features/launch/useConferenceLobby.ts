/*
 * Drives one ticket's visit to the lobby and offers its state to a page as computed values.
 * `facts` holds what is known and is shared with the entry, while the opening tells of the
 * premiere itself; phase, message and texts are derived from both. `load` replaces the whole
 * visit, `refresh` reuses it where it can, and the steps of the guest go through `walk`. The page
 * has to call `setActive(true)` for the scheduler to run, and `dispose` at the end.
 */
import { computed, shallowRef } from 'vue'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { captureProfileViewer } from '@/features/social/relations/profile-values'
import { beijingTimeNote, formatPremiereTime } from '@/lib/date-time'
import { createPausableScheduler } from '@/lib/pausable-scheduler'
import { takeLobbyHandoff } from './hub/entry-handoffs'
import { blockedWith, createLobbyEntry, isEntryBlocked, type LobbyEntry, type LobbyVisit } from './lobby/entry'
import { createLobbyOpening, type LobbyOpening } from './lobby/opening'
import {
  afterCancelling,
  firstLobbyFacts,
  isIn,
  lobbyPhase,
  takeTicket,
  walkOn,
  type LobbyEvent,
  type LobbyPhase,
} from './lobby/phases'
import type { PremiereTicket } from './tickets/entry-records'
import { createPremiereIdCache } from './tickets/participant-ids'

/** As long as the premiere itself wasn't heard. */
function startText({ startsAt }: PremiereTicket): string {
  // The note is made from the time as formatted, before its dashes become dots. Without a
  // formatted time the whole text stays empty.
  const time = formatPremiereTime(startsAt)
  return time ? `${time.replaceAll('-', '.')}${beijingTimeNote(time)} 开场` : ''
}

/** How long the invitation takes to tear. */
const TEAR_MS = 1100

export interface LobbyPhaseState {
  readonly phase: LobbyPhase
  /** The guest is in, and on the wall of stars. */
  readonly starWallSigned: boolean
  readonly message: string | null
}

interface OpenVisit extends LobbyVisit {
  entry: LobbyEntry
  opening: LobbyOpening
}

/** The way of one ticket from the hall over the red carpet to its seat. */
export function useConferenceLobby() {
  const facts = shallowRef(firstLobbyFacts())
  const visit = shallowRef<OpenVisit | null>(null)
  const scheduler = createPausableScheduler({ paused: true })
  const ids = createPremiereIdCache()
  // The user whose ids are in the cache, and '' for nobody.
  let account = ''
  let isActive = false
  let cancelTear: (() => void) | null = null

  const isCalledOff = computed(() => visit.value?.opening.state.value === 'cancelled')
  const state = computed<LobbyPhaseState>(() => {
    // Cancelling is laid over the facts on each reading and isn't stored in them, so the phase
    // falls back to the plain facts should the opening stop saying `cancelled`.
    const known = isCalledOff.value ? afterCancelling(facts.value) : facts.value
    return { phase: lobbyPhase(known), starWallSigned: isIn(known.ticket), message: known.message }
  })

  // Ends the visit but leaves `facts` to the caller. A tear still under way must be cancelled
  // here, or its timer would send `tear-complete` to the next visit.
  function leave(): void {
    visit.value?.entry.end()
    visit.value?.opening.setActive(false)
    visit.value = null
    cancelTear?.()
    cancelTear = null
  }

  function forget(): void {
    leave()
    facts.value = firstLobbyFacts()
  }

  function load(premiereId: string, ticketId: string, fromProfile = false): void {
    leave()
    const userId = getConsumerLoginIdentity()?.userId ?? ''
    // Ids kept for one account mustn't serve another, so this comes before the new entry gets the
    // cache, and also when nobody is signed in any more.
    if (userId !== account) ids.clearAll()
    account = userId
    const isViewer = captureProfileViewer()
    if (!isViewer) {
      facts.value = blockedWith('请先登录后进入')
      return
    }
    // The entry below is given the ref itself, so the facts of the last ticket have to be gone
    // before it is made.
    facts.value = firstLobbyFacts()
    const opening = createLobbyOpening(premiereId, isViewer)
    const own: LobbyVisit = { premiereId, ticketId, fromProfile, isViewer }
    const entry = createLobbyEntry({ visit: own, facts, ids, opening })
    visit.value = { ...own, entry, opening }
    const handoff = takeLobbyHandoff(premiereId, ticketId)
    // People who come from the tab begin in the hall.
    if (handoff && isIn(handoff.ticket)) facts.value = { ...takeTicket(facts.value, handoff.ticket), step: 'lobby' }
    entry.start()
    // If the page isn't active yet, the next `setActive(true)` does this.
    if (isActive) opening.setActive(true)
  }

  function setActive(value: boolean): void {
    isActive = value
    scheduler.setPaused(!value)
    // Waking the page doesn't start the opening of a blocked entry, but sleeping stops it in any
    // case.
    visit.value?.opening.setActive(value && !isEntryBlocked(facts.value))
    if (!value) visit.value?.entry.sleep()
  }

  /** After a look at another page the lobby waits for the ticket, but only for a moment; a later answer counts, too. */
  async function refresh(premiereId: string, ticketId: string, fromProfile = false): Promise<void> {
    const own = visit.value
    const isSame = own?.premiereId === premiereId && own.ticketId === ticketId
    // The running entry is kept only if it is for the same premiere and ticket, the ticket is
    // known, and the viewer is still the one who loaded it. Otherwise everything starts anew.
    if (own && isSame && facts.value.ticket && own.isViewer()) await own.entry.wake()
    else load(premiereId, ticketId, fromProfile)
  }

  // Tells whether the event changed anything. The objects are compared by identity, so walkOn has
  // to return the very same facts for an event that doesn't apply.
  function walk(event: LobbyEvent): boolean {
    const before = facts.value
    facts.value = walkOn(before, event)
    return facts.value !== before
  }

  function tear(): void {
    // A second press finds nothing to change and so can't start a second timer.
    if (!walk('tear')) return
    cancelTear = scheduler.schedule(() => {
      cancelTear = null
      visit.value?.opening.doubt()
      walk('tear-complete')
    }, TEAR_MS)
  }

  function enter(): void {
    // While `wantsIn` is set a wish is already under way, and pressing again does nothing.
    if (lobbyPhase(facts.value) === 'entered' && !facts.value.wantsIn) visit.value?.entry.wish()
  }

  return {
    state,
    ticket: computed(() => facts.value.ticket),
    message: computed(() => state.value.message),
    busy: computed(() => facts.value.wantsIn || state.value.phase === 'checking'),
    isCalledOff,
    started: computed(() => visit.value?.opening.started.value ?? false),
    openingKnown: computed(() => visit.value?.opening.openingKnown.value ?? false),
    openingError: computed(() => visit.value?.opening.openingError.value ?? false),
    countdownText: computed(() => {
      const { ticket } = facts.value
      // The opening's own text comes first, even an empty one; the ticket's start time stands in
      // only for null or undefined.
      return ticket ? (visit.value?.opening.text.value ?? startText(ticket)) : ''
    }),
    load,
    refresh,
    /** Whoever held the ticket has left. */
    forget,
    setActive,
    refreshOpening: async (): Promise<void> => visit.value?.opening.refresh(),
    beginTicket: () => void walk('show-ticket'),
    tear,
    enter,
    // The end of the walk asks for the seat at once, without another press, provided that the
    // phase is then `entered`.
    completeWalk(): void {
      if (walk('walk-complete')) enter()
    },
    backFromWalk: () => void walk('walk-back'),
    dispose(): void {
      // Goes first, while there is still a visit whose entry can be put to sleep; `forget` then
      // drops it.
      setActive(false)
      forget()
      ids.clearAll()
      scheduler.dispose()
    },
  }
}
