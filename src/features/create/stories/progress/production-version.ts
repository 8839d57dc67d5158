import { shallowRef } from 'vue'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { withQuery } from '@/lib/query'
import { trimmedOr } from '@/lib/text-values'
import { showToast } from '@/platform/messages'
import { getPageCache } from '@/platform/page-cache'
import { unwrapData } from '../../works/record-readers'
import { loadWorksList } from '../../works/works-loaders'
import { decodeStoryConfirmation } from '../inbox/inbox-decode'
import { storyInboxFailure, type StoryInboxResult } from '../inbox/inbox-failure'
import type { StoryConfirmation } from '../inbox/story-inbox-records'

/** Servers that know which version can be produced say only that. */
type ProductionConfirmation = Pick<StoryConfirmation, 'assetId'> & Partial<StoryConfirmation>

export async function readProductionConfirmation(novelId: string): Promise<StoryInboxResult<ProductionConfirmation>> {
  const path = `/api/v1/novels/${encodeURIComponent(novelId)}/confirmation`
  try {
    const { data } = await getConsumerApiClient().request(withQuery(path, { view: 'production' }))
    const told = unwrapData(data)
    if (told?.assetId !== novelId || !('productionVersionId' in told)) return decodeStoryConfirmation(data, novelId)
    return { ok: true, data: { assetId: novelId, productionVersionId: trimmedOr(told.productionVersionId) || null } }
  } catch (error) {
    return storyInboxFailure(error, '故事状态暂不可用')
  }
}

/** The published version in the list of stories, which is neither taken from the phone's copies nor kept there. */
async function findListedVersion(novelId: string): Promise<{ versionId: string | null } | { message: string }> {
  const works = await loadWorksList('/api/v1/novels', 'novel', {
    client: getConsumerApiClient(),
    pageCache: getPageCache(),
    getAccountId: () => null,
    paint: () => undefined,
  })
  if (!works.ok) return works
  return { versionId: works.data.find(({ assetId }) => assetId === novelId)?.publishedVersionId ?? null }
}

/** The version of a story that films are made from, or what to tell its teller when there is none. */
async function findProductionVersion(
  novelId: string,
  isCurrent: () => boolean,
): Promise<{ versionId: string } | { message: string }> {
  const confirmation = await readProductionConfirmation(novelId)
  if (!confirmation.ok || confirmation.data.assetId !== novelId) return { message: '暂时无法读取故事，请重试' }
  const { productionVersionId, publishedVersionId, versionId } = confirmation.data
  if (productionVersionId) return { versionId: productionVersionId }
  if (productionVersionId === null) return { message: '当前没有可制作的视频原著版本' }
  const known = publishedVersionId ?? versionId
  if (known) return { versionId: known }
  const listed = isCurrent() ? await findListedVersion(novelId) : { versionId: null }
  if ('message' in listed) return listed
  return listed.versionId ? { versionId: listed.versionId } : { message: '请先采用故事文稿' }
}

/** Looks up one version at a time. `capture` tells whether anybody still waits for it. */
export function useProductionVersion(capture: () => () => boolean) {
  const isResolving = shallowRef(false)
  return {
    isResolving,
    async resolve(novelId: string, goOn: (versionId: string) => void): Promise<void> {
      if (!novelId || isResolving.value) return
      isResolving.value = true
      const isCurrent = capture()
      const found = await findProductionVersion(novelId, isCurrent)
      isResolving.value = false
      if (!isCurrent()) return
      if ('message' in found) showToast({ text: found.message })
      else goOn(found.versionId)
    },
  }
}
