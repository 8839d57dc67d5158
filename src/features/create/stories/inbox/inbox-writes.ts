/*
 * Carries out the work on finished stories: reading and confirming a confirmation, saving details,
 * and making or uploading cover candidates. Every call runs inside one session, and its answer is
 * dropped if that session has ended by the time it arrives. A successful confirm or save discards
 * cached copies of other pages and reads the list anew, while cover candidates are just handed
 * back to the caller. Lost answers are met in two ways: a confirm is looked up afterwards, a save
 * or upload is sent again with its key.
 */
import { readUntil } from '@/lib/read-until'
import { PAGE_CACHE_DOMAIN_NOVEL_DETAIL, PAGE_CACHE_DOMAIN_RELEASE_CARD, type PageCache } from '@/platform/page-cache'
import { invalidateWorksCache } from '../../works/invalidate-works-cache'
import type { StoryInboxResult } from './inbox-failure'
import { inboxSignInFailure, staleAnswer, type InboxReads } from './inbox-reads'
import type { CoverCandidate, StoryConfirmation } from './story-inbox-records'
import type { InboxStateHolder } from './inbox-state'
import type {
  ConfirmOrder,
  GenerateCandidateOrder,
  SaveInfoOrder,
  StoryInboxApi,
  UploadCandidateOrder,
} from './story-inbox-api'

interface WriteParts {
  api: Omit<StoryInboxApi, 'getInbox' | 'resumeCreationTask' | 'readCreationTask'>
  pageCache: PageCache
  refresh: InboxReads['refresh']
}

/** What is done with finished stories. */
export function createInboxWrites(inbox: InboxStateHolder, { api, pageCache, refresh }: WriteParts) {
  /** By story and draft, so that a second try takes effect only if the first has not. */
  const confirmKeys = new Map<string, string>()

  async function inSession<T>(
    ask: () => Promise<StoryInboxResult<T>>,
    settle?: (result: StoryInboxResult<T>) => void,
  ): Promise<StoryInboxResult<T>> {
    const visit = inbox.syncSession()
    if (!visit.accountId) return inboxSignInFailure('请先登录')
    const result = await ask()
    // The request isn't withdrawn, so the server may still have acted; what is dropped is the
    // effect on the new session's state.
    if (inbox.syncSession() !== visit) return staleAnswer('账号已切换，忽略旧请求')
    settle?.(result)
    return result
  }

  // `showFailure` without a status leaves the current one, so a failed write sets the error but
  // keeps the list as it stands.
  const applyOrShow =
    <T>(apply: (data: T) => void) =>
    (result: StoryInboxResult<T>): void =>
      result.ok ? apply(result.data) : inbox.showFailure(result)

  function noteConfirmation(confirmation: StoryConfirmation): void {
    const { confirmationByAsset } = inbox.getState()
    inbox.change({ confirmationByAsset: { ...confirmationByAsset, [confirmation.assetId]: confirmation } })
  }

  function beginListAnew(): void {
    // The count is part of the key under which page reads are shared. Without raising it, the
    // refresh could join a read that began before the change and show the old story.
    inbox.syncSession().writes += 1
    void refresh()
  }

  /** Nobody may wait for the answer any more, so the list tells what became of a change whose answer was lost. */
  const applyOrLook =
    <T>(apply: (data: T) => void) =>
    (result: StoryInboxResult<T>): void => {
      applyOrShow(apply)(result)
      if (!result.ok && result.outcomeUnknown) beginListAnew()
    }

  /** Other pages show the story, too. */
  function reload({ releaseId }: StoryConfirmation): void {
    void invalidateWorksCache(['novels'], pageCache)
    // Without a release id there is no entry to name in these two domains, so just the works lists
    // are invalidated.
    if (releaseId) {
      void pageCache.drop(PAGE_CACHE_DOMAIN_NOVEL_DETAIL, releaseId, 2)
      void pageCache.drop(PAGE_CACHE_DOMAIN_RELEASE_CARD, releaseId, 1)
    }
    beginListAnew()
  }

  /** Whether an order whose answer was lost has taken effect is found out here. */
  async function confirmOnce(order: ConfirmOrder): Promise<StoryInboxResult<StoryConfirmation>> {
    const { assetId, expectedDraftSequence } = order
    const draft = JSON.stringify([assetId, expectedDraftSequence])
    // The key first used for a draft wins over one in a later order. A blank key trims to an empty
    // string and falls through to a generated one. It is stored before sending, so that a try
    // after a lost answer finds it.
    const idempotencyKey =
      confirmKeys.get(draft) || order.idempotencyKey?.trim() || `story-confirm-${assetId}-${Date.now().toString(36)}`
    confirmKeys.set(draft, idempotencyKey)
    const confirmed = await api.confirm({ assetId, expectedDraftSequence, idempotencyKey })
    // A conflict or a missing sign-in is a clear answer and needs no lookup.
    if (confirmed.ok || confirmed.kind !== 'unknown') return confirmed
    const isConfirmed = (read: StoryInboxResult<StoryConfirmation>) => read.ok && read.data.state === 'confirmed'
    const isRefused = !confirmed.outcomeUnknown
    // After a plain refusal one read is enough, and a failed read ends the search too. With a lost
    // answer, a readable but unconfirmed state means asking again.
    const read = await readUntil(
      () => api.getConfirmation(assetId),
      (answer) => isRefused || !answer.ok || isConfirmed(answer),
    )
    // If no confirmation is found, the first failure goes back with its `outcomeUnknown`, which
    // makes `applyOrLook` read the list.
    return isConfirmed(read) ? read : confirmed
  }

  /** Sends once more, with the same key, what may not have arrived. */
  async function insist<Order extends { idempotencyKey?: string }, T>(
    send: (order: Order) => Promise<StoryInboxResult<T>>,
    order: Order,
  ): Promise<StoryInboxResult<T>> {
    // Without a key nothing is repeated, since the server couldn't tell the copy from a new order.
    // There are two sends at most, and the second answer stands even if it fails.
    const result = await send(order)
    return !result.ok && result.outcomeUnknown && order.idempotencyKey ? send(order) : result
  }

  return {
    getConfirmation: (assetId: string): Promise<StoryInboxResult<StoryConfirmation>> =>
      inSession(() => api.getConfirmation(assetId), applyOrShow(noteConfirmation)),
    /** Adopts a draft. */
    confirm: (order: ConfirmOrder): Promise<StoryInboxResult<StoryConfirmation>> =>
      inSession(
        () => confirmOnce(order),
        applyOrLook((confirmation) => {
          noteConfirmation(confirmation)
          reload(confirmation)
        }),
      ),
    // Unlike `confirm`, this leaves `confirmationByAsset` as it was and relies on the reload.
    saveInfo: (order: SaveInfoOrder): Promise<StoryInboxResult<StoryConfirmation>> =>
      inSession(() => insist(api.saveInfo, order), applyOrLook(reload)),
    generateCandidate: (order: GenerateCandidateOrder): Promise<StoryInboxResult<CoverCandidate>> =>
      inSession(() => api.generateCandidate(order)),
    uploadCandidate: (order: UploadCandidateOrder): Promise<StoryInboxResult<CoverCandidate>> =>
      inSession(() => insist(api.uploadCandidate, order)),
  }
}
