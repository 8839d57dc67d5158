import { failureFacts } from '@/api/api-client-error'
import type { RequestClient } from '@/api/request-client'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { fetchConsumerIdentity } from '@/features/account/consumer-profile'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { fetchMyPremieres } from '@/features/launch/apply/my-premieres'
import { formatPremiereTime } from '@/lib/date-time'
import { isObjectRecord } from '@/lib/object-record'
import { fetchMineStoriesPage } from '../mine-stories'
import { decodeWorkItem } from '../work-item'
import { decodePromoVideoList, decodeReleasesList, decodeWorksList, mergeReleasesIntoWorks } from '../work-lists'
import type { MineResourceKind, MineResources, MineResourceSource, WorksTab } from './mine-resource-types'

const PAGE = 20

type Loaders = {
  [Kind in MineResourceKind]: (signal: AbortSignal, cursor?: string) => Promise<MineResources[Kind]>
}

type Checks = {
  [Tab in WorksTab]: (data: MineResources[Tab], id: string, signal: AbortSignal) => Promise<boolean>
}

/** The server's lists of one account. */
export function createMineResourceSource(accountId: string): Pick<MineResourceSource, 'load' | 'checkStatuses'> {
  const client = getConsumerApiClient()
  const read = async (path: string, signal: AbortSignal) => (await client.request(path, { signal })).data

  const loaders: Loaders = {
    async profile(signal) {
      const profile = await fetchConsumerIdentity(withSignal(client, signal), getConsumerLoginIdentity() ?? undefined)
      if (!profile.ok || profile.data.userId !== accountId) throw new Error('资料暂不可用')
      return profile.data
    },
    novels: (signal, cursor) => fetchMineStoriesPage(client, { limit: PAGE, cursor, signal }),
    async promos(signal) {
      const promos = decodePromoVideoList(await read('/api/v1/promo-videos', signal), accountId)
      if (!promos.ok) throw new Error(promos.message)
      return promos.data
    },
    async dramas(signal) {
      const [works, entries] = await Promise.all([read('/api/v1/dramas', signal), read('/api/v1/releases', signal)])
      const [dramas, releases] = [decodeWorksList(works, 'drama'), decodeReleasesList(entries)]
      if (!dramas.ok || !releases.ok) throw new Error('视频暂不可用')
      return mergeReleasesIntoWorks(dramas.data, releases.data)
    },
    async premieres(signal) {
      const premieres = await fetchMyPremieres('all', signal)
      if (!premieres.ok) throw new Error(premieres.message)
      const toShow = (instant: string): string => formatPremiereTime(instant) ?? '—'
      return premieres.data.items.map((premiere) => ({
        ...premiere,
        slotLabel: toShow(premiere.slotLabel),
        deadlineAt: toShow(premiere.deadlineAt),
      }))
    },
  }

  async function readStatus(path: string, signal: AbortSignal): Promise<Record<string, unknown>> {
    const status = await read(path, signal)
    if (!isObjectRecord(status)) throw new Error('作品状态无效')
    return status
  }
  /** Whether the work has moved on since its list was read. One that isn't listed hasn't. */
  const checks: Checks = {
    async novels({ items }, id, signal) {
      const story = findWork(items, id)
      if (!story) return false
      const path = `/api/v1/novels/${encodeURIComponent(id)}/confirmation`
      const status = await readStatus(path, signal).catch((error: unknown): Record<string, unknown> => {
        // Of a story that was taken offline the server tells nothing else.
        const isOffline = failureFacts(error).serverCode === 'release_delisted'
        if (isOffline) return { reviewState: story.reviewState }
        throw error
      })
      const { reviewState, releaseId = null, productionVersionId = story.productionVersionId } = status
      const isSame = reviewState === story.reviewState && releaseId === story.publishedReleaseId
      return !isSame || productionVersionId !== story.productionVersionId
    },
    async promos(promos, id, signal) {
      const promo = findWork(promos, id)
      if (!promo) return false
      const { reviewStatus, vodState } = await readStatus(`/api/v1/promo-videos/${encodeURIComponent(id)}`, signal)
      return (
        (reviewStatus === 'reviewing' ? 'pending' : reviewStatus) !== promo.reviewStatus || vodState !== promo.vodState
      )
    },
    async dramas(dramas, id, signal) {
      const drama = findWork(dramas, id)
      if (!drama) return false
      const decoded = decodeWorkItem(await readStatus(`/api/v1/dramas/${encodeURIComponent(id)}`, signal), 'drama')
      if (!decoded.ok) throw new Error(decoded.message)
      const { publication, reviewState, visualStatus } = decoded.data
      // What of a drama without a publication is online stands in another list.
      return reviewState !== drama.reviewState || (publication !== undefined && visualStatus !== drama.visualStatus)
    },
    premieres: async () => false,
  }

  return {
    load: (kind, signal, cursor) => loaders[kind](signal, cursor),
    checkStatuses: async (tab, ids, data, signal) =>
      (await Promise.all(ids.map((id) => checks[tab](data, id, signal)))).includes(true),
  }
}

const findWork = <Work extends { assetId: string }>(works: readonly Work[], id: string): Work | undefined =>
  works.find(({ assetId }) => assetId === id)

const withSignal = (client: RequestClient, signal: AbortSignal): Pick<RequestClient, 'request'> => ({
  request: (path, options) => client.request(path, { ...options, signal }),
})
