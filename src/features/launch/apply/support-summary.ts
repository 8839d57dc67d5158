/*
 * Keeps one summary of an author's own premiere and replaces it as answers come in. The snapshot
 * decides nearly everything, and the speeches may come with it or later on their own. An aborted
 * answer leaves the summary as it was, while another failure clears what that answer would have
 * filled.
 */
import type { ApplicationResult } from './application-result'
import type { CeremonySubmission } from './ceremony-submission'
import { OWN_PREMIERE_STATES, type SupportAction } from './own-premiere-states'
import type { PremiereLockSnapshot } from './premiere-booking'

export interface SupportSummary {
  readonly dramaTitle: string
  readonly status: PremiereLockSnapshot['state']
  readonly assistCount: number
  readonly threshold: number
  /** How many supporters are missing. */
  readonly remain: number
  readonly slotLabel: string
  readonly deadlineAt: string
  /**
   * Null is no count at all, which differs from 0 reservations.
   */
  readonly reservationCount: number | null
  readonly loaded: boolean
  readonly actionsEnabled: boolean
  readonly action: SupportAction
  readonly ceremony: CeremonySubmission | null
}

const EMPTY: SupportSummary = {
  dramaTitle: '',
  status: 'unknown',
  assistCount: 0,
  threshold: 0,
  remain: 0,
  slotLabel: '',
  deadlineAt: '',
  reservationCount: null,
  loaded: false,
  actionsEnabled: false,
  action: 'none',
  ceremony: null,
}

/**
 * A draft is settled before the table lookup and offers no action. More supporters than needed
 * give 0 missing: 75 of 60 is not -15.
 */
function summaryOf(snapshot: PremiereLockSnapshot, ceremony: CeremonySubmission | null): SupportSummary {
  const { dramaTitle, state: status, assistCount, threshold, slotLabel, deadlineAt, reservationCount } = snapshot
  const action = status === 'draft' ? 'none' : OWN_PREMIERE_STATES[status].action
  return {
    dramaTitle,
    status,
    assistCount,
    threshold,
    slotLabel,
    deadlineAt,
    reservationCount,
    action,
    ceremony,
    remain: Math.max(0, threshold - assistCount),
    loaded: true,
    actionsEnabled: action !== 'none',
  }
}

const isAborted = (result: ApplicationResult<unknown> | undefined): boolean =>
  result?.ok === false && result.kind === 'aborted'

/** How a premiere of one's own stands, made up of two answers. One that was given up changes nothing. */
export function createSupportSummary() {
  let value = EMPTY
  const speechesOf = (result?: ApplicationResult<CeremonySubmission>) => (result?.ok ? result.data : null)

  return {
    // A getter, because each answer puts a new object in its place; a plain property would stay at
    // the empty summary.
    get value(): SupportSummary {
      return value
    },
    accept(snapshot: ApplicationResult<PremiereLockSnapshot>, ceremony?: ApplicationResult<CeremonySubmission>): void {
      if (isAborted(snapshot)) return
      // The speeches are replaced too: a snapshot that comes without them sets them to null.
      value = snapshot.ok ? summaryOf(snapshot.data, speechesOf(ceremony)) : EMPTY
    },
    acceptCeremony(ceremony: ApplicationResult<CeremonySubmission>): void {
      if (!isAborted(ceremony)) value = { ...value, ceremony: speechesOf(ceremony) }
    },
  }
}
