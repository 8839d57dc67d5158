/*
 * Loads the signed-in person's novels or dramas through one shared loader, which is given the API
 * client, the page cache and the current account and session.
 */
import { getConsumerApiClient } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { getPageCache } from '@/platform/page-cache'
import type { WorkItem, WorkKind } from '../../works/work-item'
import { loadWorksList, type WorksLoad } from '../../works/works-loaders'

export type MyWorksOptions = Partial<WorksLoad<WorkItem[]>>

function loadMyWorks(path: string, kind: WorkKind, options: MyWorksOptions) {
  const account = getAccountState()
  return loadWorksList(path, kind, {
    client: getConsumerApiClient(),
    pageCache: getPageCache(),
    getAccountId: account.getAccountId,
    getSessionScope: () => String(account.getSessionGeneration()),
    // Does nothing unless the caller passes its own `paint`, since the options are spread last and
    // win over these defaults.
    paint: () => {},
    ...options,
  })
}

/** The lists of the person who is signed in. */
export const loadMyNovels = (options: MyWorksOptions = {}) => loadMyWorks('/api/v1/novels', 'novel', options)
export const loadMyDramas = (options: MyWorksOptions = {}) => loadMyWorks('/api/v1/dramas', 'drama', options)
