import { episodeDescriptorSource } from '@/features/consume/playback/episode/episode-descriptor-source'
import { openPage, switchTab } from '@/platform/page-host'
import { armInspectorReturn } from './inspector-return'
import { INSPECTOR_TAB_ROUTES } from './inspector-routes'
import { buildInspectorUrl, type ParameterValues } from './inspector-url'

/** Opens a page that leads back to the inspector. Gives what kept it from opening, or an empty text. */
export async function visitPage(route: string, values: ParameterValues): Promise<string> {
  const url = buildInspectorUrl(route, values)
  if (!url.ok) return url.message
  if (route === 'pages/consume/player') prepareEpisode(values)
  const disarm = armInspectorReturn()
  const outcome = await (INSPECTOR_TAB_ROUTES.includes(route) ? switchTab(url.data) : openPage(url.data))
  // A gate that shows its own page first opens the wanted one afterwards.
  if (outcome.ok || outcome.reason === 'intercepted') return ''
  disarm()
  return '页面打开失败，请返回目录重试'
}

/** The player then finds its video on the way. */
function prepareEpisode({ releaseId, id, episodeId }: ParameterValues): void {
  const release = releaseId?.trim() || id?.trim()
  if (release && episodeId?.trim()) void episodeDescriptorSource.prepare(release, episodeId.trim())
}
