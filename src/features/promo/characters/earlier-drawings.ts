import { libraryPersonCoversGeneration } from './generated-persons'
import { PERSON_CHANGED, STILL_BUSY, type PersonActivity } from './person-activity'
import type { PersonWorkbenchClient } from './person-client'
import type { PersonJournal } from './person-journal'
import type { PersonPreview } from './person-library-types'
import { operationKeyOf, type OrderMark } from './person-operations'
import type { PersonUse } from './person-records'
import type { PersonUses } from './person-uses'

interface EarlierOptions {
  activity: PersonActivity
  journal: PersonJournal
  uses: PersonUses
  apply(use: PersonUse): Promise<void>
  schedulePoll(): void
}

export type EarlierDrawings = ReturnType<typeof createEarlierDrawings>

/** Keeps the same thing from being drawn, and paid, twice: what was ordered before may still be under way. */
export function createEarlierDrawings({ activity, journal, uses, apply, schedulePoll }: EarlierOptions) {
  const isOver = (key: string): boolean => uses.isSettled(key) || uses.hasFailed(key)

  return {
    /** Of the person in the sheet. The server may not even have answered yet. */
    find({ personId }: PersonPreview): string | undefined {
      const left = journal.openArchives(isOver).find((one) => one.kind === 'generate' && one.person === personId)
      return uses.drawingOf(personId)?.operation_key ?? (left && operationKeyOf(left))
    },
    /** The sheet was opened before the person was drawn last, and still lacks what there is by now. */
    isOutdated({ personId, person, sourceGeneration }: PersonPreview): boolean {
      const newest = uses.generationOf(personId)
      const isShown = newest?.operation_key === sourceGeneration
      return newest !== undefined && !isShown && !(person && libraryPersonCoversGeneration(person, newest))
    },
    /** What was paused goes on. For anything else the creator has to wait. */
    async goOnWith(client: PersonWorkbenchClient, key: string): Promise<boolean> {
      if (uses.find(key)?.state !== 'blocked') {
        activity.say(STILL_BUSY)
        return false
      }
      const end = activity.begin()
      try {
        await apply(await client.api.recover(key))
      } catch (failure) {
        activity.report(failure)
      } finally {
        end()
        schedulePoll()
      }
      return uses.isAccepted(key)
    },
    /** Another phone may have been faster than this order for the ages that somebody lacks. */
    async isStillMissing(client: PersonWorkbenchClient, personId: string, { follows }: OrderMark): Promise<boolean> {
      const { items, sequence } = await client.api.uses()
      uses.set(items, sequence)
      if (uses.drawingOf(personId)) activity.say(STILL_BUSY)
      else if (uses.generationOf(personId)?.operation_key === follows) return true
      else activity.say(PERSON_CHANGED)
      return false
    },
  }
}
