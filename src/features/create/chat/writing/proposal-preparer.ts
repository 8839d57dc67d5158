/*
 * Requests a writing contract for a project whose assets are confirmed, and hands an accepted
 * proposal on to the caller. A call to prepare passes the eligibility check, then the check for an
 * offer already made, then the lookups in three collections that live as long as the preparer, and
 * ends in ask. After the answer, ask checks that the context still holds before it reports
 * anything but 'stale'. A failed request comes back as an outcome too, its kind read from the
 * server code or the HTTP status.
 */
import { failureFacts } from '@/api/api-client-error'
import { isNativeDirectionProject } from '../../project/asset-reading'
import type { CreationProject } from '../../project/creation-project'
import type { WritingProposalRef } from '../history/proposal-ref'
import type { ContractOutcome, ContractRequest } from '../support/writing-contract-calls'
import { confirmedAssetRefs } from './contract-card'
import { contractReadinessState } from './readiness'

/** Under what a contract was asked for. A late answer counts only while all of it still holds. */
export interface ContractContext {
  pageActive: boolean
  ownerId: string
  sessionId: string
  storyId: string
  pageEpoch: number
  accountGeneration: number
}

export type ProposalOutcome =
  | ContractOutcome
  | { status: 'skipped'; reason: 'ineligible' | 'already_prepared' | 'retry_limit' }
  | { status: 'deduplicated' }

interface Preparing {
  project: CreationProject | null
  context: ContractContext
  existingOffer?: { storyId: string; projectVersion: number } | null
}

export interface PreparerOptions {
  request(request: ContractRequest): Promise<ContractOutcome>
  /**
   * Called after the request has settled, with the version and assets as they were when it was
   * sent.
   */
  isCurrent(context: ContractContext, projectVersion: number, assetRefs: string): boolean
  onProposal(proposal: WritingProposalRef, context: ContractContext, assetRefs: string): Promise<void> | void
}

const MOST_ATTEMPTS = 2

/** Asks for a contract once for each state of a project, and at most twice for the same confirmed assets. */
export function createAssetReviewPreparer({ request, isCurrent, onProposal }: PreparerOptions) {
  // Holds requests in flight, while tried keeps each attempt for good and attempts counts them by
  // scope.
  const running = new Map<string, Promise<ProposalOutcome>>()
  const tried = new Set<string>()
  const attempts = new Map<string, number>()

  async function ask(context: ContractContext, version: number, refs: string): Promise<ProposalOutcome> {
    const { storyId, sessionId } = context
    try {
      const outcome = await request({ storyId, sessionId, expectedVersion: version })
      if (!isCurrent(context, version, refs)) return { status: 'stale' }
      // Awaited inside the try, so an error thrown by onProposal is reported like a failed
      // request.
      if (outcome.status === 'accepted') await onProposal(outcome.nativeWritingProposalRef, context, refs)
      return outcome
    } catch (error) {
      return isCurrent(context, version, refs) ? describeFailure(error) : { status: 'stale' }
    }
  }

  return {
    async prepare({ project, context, existingOffer }: Preparing): Promise<ProposalOutcome> {
      const refs = confirmedAssetRefs(project)
      if (!project || !refs || !isEligible(project, context)) return { status: 'skipped', reason: 'ineligible' }
      const { version, storyId } = project
      // An offer for an older version doesn't count: one made at version 3 won't stop a request at
      // version 4.
      if (existingOffer?.storyId === storyId && existingOffer.projectVersion === version) {
        return { status: 'skipped', reason: 'already_prepared' }
      }
      const { ownerId, sessionId, pageEpoch, accountGeneration } = context
      // The version is left out, so raising it brings no new allowance: after requests at versions
      // 3 and 4, version 5 meets the retry limit. Other assets, another page epoch or another
      // account generation start a new count.
      const scope = JSON.stringify([ownerId, sessionId, storyId, refs, pageEpoch, accountGeneration])
      // Readiness is part of the key, so the same version may be asked for again once it goes from
      // 'pending' to 'ready'.
      const attempt = JSON.stringify([scope, version, contractReadinessState(project)])
      // Must come before the look at tried, which holds running attempts as well; otherwise a
      // second caller would get 'deduplicated' instead of the shared answer.
      const known = running.get(attempt)
      if (known) return known
      if (tried.has(attempt)) return { status: 'deduplicated' }
      const count = attempts.get(scope) ?? 0
      if (count >= MOST_ATTEMPTS) return { status: 'skipped', reason: 'retry_limit' }
      // Nothing is awaited between the checks and these two writes, so two calls can't both get
      // through. A failed attempt stays recorded.
      tried.add(attempt)
      attempts.set(scope, count + 1)
      const asking = ask(context, version, refs).finally(() => running.delete(attempt))
      running.set(attempt, asking)
      return asking
    },
  }
}

function isEligible(project: CreationProject, context: ContractContext): boolean {
  const { pageActive, ownerId, sessionId, storyId } = context
  return (
    pageActive &&
    Boolean(ownerId && sessionId && storyId) &&
    isNativeDirectionProject(project) &&
    project.assetFlow === 'five_assets' &&
    project.ownerUserId === ownerId &&
    project.sessionId === sessionId &&
    project.storyId === storyId &&
    Number.isSafeInteger(project.version) &&
    project.version >= 0
  )
}

function describeFailure(error: unknown): ContractOutcome {
  const serverCode = failureFacts(error).serverCode
  const message = error instanceof Error ? error.message : ''
  return {
    status: contractRequestFailureKind(error),
    message: message || 'native_writing_contract_request_failed',
    ...(serverCode && { blockers: [serverCode] }),
  }
}

/**
 * Order decides when a code carries several signs: 'version_changed_conflict' is 'stale', as that
 * row comes before 'conflict'.
 */
const KINDS = [
  ['prerequisite', ['prerequisite', 'not_ready']],
  ['stale', ['stale', 'version_changed']],
  ['conflict', ['conflict']],
  ['unavailable', ['unavailable']],
] as const

export function contractRequestFailureKind(error: unknown): (typeof KINDS)[number][0] | 'unknown' {
  const { serverCode = '', status = 0 } = failureFacts(error)
  const known = KINDS.find(([, signs]) => signs.some((sign) => serverCode.includes(sign)))?.[0]
  // The status counts just when the code gives no sign, so a 409 with 'not_ready' remains
  // 'prerequisite'.
  return known ?? (status === 409 ? 'conflict' : 'unknown')
}
