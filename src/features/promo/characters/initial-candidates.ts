/*
 * Looks up drawings by a key that is known beforehand, tells which key is still being drawn, and
 * checks that the first previews are complete. A load asks the server only while the key has no
 * picture here, then adds a finished use to the known ones before covers are loaded. One load
 * counts at a time: a newer key or forget() makes the answer to an earlier one stale.
 */
import { ref } from 'vue'
import { failureFacts } from '@/api/api-client-error'
import { isPromoRunInFlight, isPromoRunStopped } from '../workbench/run-states'
import { firstGeneratedPortrait, jobsOf } from './generated-persons'
import type { PersonCovers } from './person-covers'
import type { IsCurrent, PersonCurrency } from './person-currency'
import type { PersonImages } from './person-images'
import type { PersonReads } from './person-reads'
import type { PersonUse } from './person-records'
import type { PersonStrip } from './person-strip'
import type { PersonUses } from './person-uses'

interface CandidateOptions {
  role(): { entityRef: string } | null
  labelsOf(roleId: string): string[]
  currency: PersonCurrency
  uses: PersonUses
  strip: PersonStrip
  covers: PersonCovers
  reads: PersonReads
  images: PersonImages
  revoke(failure: unknown): boolean
  prepareRoleDisplay(roleId: string): Promise<boolean>
}

/**
 * A blocked use still counts while one of its jobs is in flight, but a single stopped job rules it
 * out.
 */
const isBeingDrawn = (use: PersonUse): boolean => {
  const jobs = jobsOf(use)
  const isOpen = use.state === 'pending' || use.state === 'blocked'
  return isOpen && jobs.some(isPromoRunInFlight) && !jobs.some(isPromoRunStopped)
}

/** Persons whom the server draws by itself, before anybody asks for them. */
export function createInitialCandidates(options: CandidateOptions) {
  const { currency, uses, strip, covers, reads, images } = options
  /** The key of the one that isn't there yet. */
  const waiting = ref('')
  let loading: { key: string; task: Promise<void> } | undefined

  function has(key: string): boolean {
    const generation = uses.findGeneration(key)
    return generation !== undefined && firstGeneratedPortrait(generation) !== null
  }

  async function read(key: string, roleId: string, isCurrent: IsCurrent): Promise<void> {
    const client = currency.client()
    if (!client) return
    try {
      const use = await client.api.use(key)
      if (!isCurrent()) return
      // Cleared before the checks, so an answer for another key or role leaves nothing waiting.
      waiting.value = ''
      if (use.operation_key !== key || use.role_id !== roleId) return
      if (isBeingDrawn(use)) waiting.value = key
      if (!firstGeneratedPortrait(use)) return
      uses.learnFirst(use)
      covers.loadDrawn(() => strip.shown.value)
    } catch (failure) {
      if (!isCurrent() || options.revoke(failure)) return
      // After a 404 there is nothing to wait for; any other failure leaves the key as it was.
      if (failureFacts(failure).status === 404) waiting.value = ''
    }
  }

  return {
    waiting,
    has,
    async load(key: string): Promise<void> {
      const role = options.role()
      if (!currency.client() || !role || has(key)) return
      if (loading?.key === key) return loading.task
      const isShown = currency.capture('active', 'role')
      const own = { key, task: Promise.resolve() }
      // Set before read() starts, because its check compares loading with own. If B is loaded
      // while A is under way, A's answer is stale, and A's finally leaves B's entry alone.
      loading = own
      own.task = read(key, role.entityRef, () => isShown() && loading === own).finally(() => {
        if (loading === own) loading = undefined
      })
      return own.task
    },
    /** Reads all pictures of the persons who will be seen first. Fails when one is missing. */
    async preparePreviews(items: readonly { target_id: string; operation_key?: string | null }[]): Promise<void> {
      // Rejects at the first failure, though reads already begun for the other items run on.
      await Promise.all(
        items.map(async ({ target_id: roleId, operation_key: key }) => {
          // Without a key there is no drawing to read, so the role's own display has to be ready
          // instead.
          if (!key) {
            if (!(await options.prepareRoleDisplay(roleId))) throw new Error('person of a role not ready')
            return
          }
          const client = currency.client()
          const use = uses.findGeneration(key) ?? (await client?.api.use(key))
          client?.check()
          if (!use) throw new Error('person not ready')
          const periods = await images.readPrepared(await reads.preparation(use), use, options.labelsOf(roleId))
          // Two periods with three images and none still fail, since each needs at least one.
          if (periods.length === 0 || periods.some((period) => period.images.length === 0)) {
            throw new Error('pictures of a person not ready')
          }
        }),
      )
    },
    forget(): void {
      loading = undefined
      waiting.value = ''
    },
  }
}
