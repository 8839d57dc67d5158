/*
 * Drops a noted preparation whose drawing hasn't begun, so that the creator can ask for something
 * else. It first looks for signs that the server is drawing already, and removes the note from the
 * journal only when there are none. The result is true only if the note was dropped; an obstacle
 * or a failure is told through the activity, and a change meanwhile ends it silently.
 */
import { STILL_BUSY, type PersonActivity } from './person-activity'
import type { PersonWorkbenchClient } from './person-client'
import type { IsCurrent, PersonCurrency } from './person-currency'
import { unlessMissing } from './person-failures'
import type { PersonJournal } from './person-journal'
import { operationRoleOf } from './person-operations'
import { preparationRefOf } from './person-reads'
import type { PersonUse } from './person-records'
import type { PersonUses } from './person-uses'

interface RestartOptions {
  context: { role(): { entityRef: string } | null }
  currency: PersonCurrency
  activity: PersonActivity
  journal: PersonJournal
  uses: PersonUses
  schedulePoll(): void
}

/** For a creator who changes their mind while the server may not have heard of the first wish. */
export function createUnstartedDrawing(options: RestartOptions) {
  const { context, currency, activity, journal, uses } = options

  /** The server draws somebody for this preparation already. */
  function hasStarted(items: readonly PersonUse[], key: string, nextKey: string, preparationRef?: string): boolean {
    // Three signs count: the follow-up operation itself, a generation that names the preparation's
    // key, or one whose refs match the preparation. The last can be checked only once the ref is
    // known.
    return items.some(
      (use) =>
        use.operation_key === nextKey ||
        (use.kind === 'person-generation' &&
          (use.preparation_operation_key === key ||
            (preparationRef !== undefined && [preparationRefOf(use), use.view_ref].includes(preparationRef)))),
    )
  }

  /** Says why it can't be dropped, or nothing. */
  async function findObstacle(client: PersonWorkbenchClient, key: string, nextKey: string, isCurrent: IsCurrent) {
    const before = await client.api.uses()
    // The text isn't shown in this case, since restart checks isCurrent again before it says
    // anything.
    if (!isCurrent()) return STILL_BUSY
    if (hasStarted(before.items, key, nextKey)) {
      uses.set(before.items, before.sequence)
      return STILL_BUSY
    }
    const preparation = await unlessMissing(client.api.preparation(key))
    // A preparation without a ref or jobs is still being made, so whether a drawing has begun
    // can't be told yet. No preparation at all is no obstacle.
    if (preparation && (!preparation.preparation_ref || !preparation.jobs)) return '人物处理暂未完成，请稍后重试'
    const ref = preparation?.preparation_ref
    if (preparation?.jobs?.length || hasStarted(before.items, key, nextKey, ref)) return STILL_BUSY
    // Read a second time, because the drawing may have begun while the preparation was being read.
    const after = await client.api.uses()
    if (!isCurrent()) return STILL_BUSY
    uses.set(after.items, after.sequence)
    uses.restored.value = true
    return hasStarted(after.items, key, nextKey, ref) ? STILL_BUSY : ''
  }

  /** Drops what was written down but never begun, so that something else can be asked for. */
  return async function restart(isWanted: IsCurrent = () => true): Promise<boolean> {
    const client = currency.client()
    const pending = journal.pending.value
    const isOccupied = activity.busy.value || activity.resuming.value || activity.restarting.value
    if (!client || isOccupied || pending?.kind !== 'prepare' || !pending.next) return false
    if (operationRoleOf(pending) !== context.role()?.entityRef) return false
    const isActive = currency.capture('active')
    const isShown = currency.capture('active', 'preview', 'role')
    // A new note, another person on the screen or another role makes the answer worthless, and the
    // note is then left as it is.
    const isCurrent = (): boolean => isShown() && journal.pending.value === pending && isWanted()
    activity.restarting.value = true
    activity.clearError()
    try {
      const { next, body } = pending
      const obstacle = await findObstacle(client, body.operation_key, next.operation_key, isCurrent)
      if (!isCurrent()) return false
      activity.say(obstacle)
      if (obstacle) return false
      client.check()
      currency.end('operation')
      journal.write(null)
      return true
    } catch (failure) {
      if (isCurrent() && !activity.revoke(failure)) activity.say('人物资料暂时无法读取，请重试')
      return false
    } finally {
      // Needs less than isCurrent: after a mere change of preview or role, restarting must still
      // be cleared, or later calls would be turned away.
      if (isActive()) {
        activity.restarting.value = false
        options.schedulePoll()
      }
    }
  }
}
