/*
 * Collects real premieres and feed entries for the page inspector, so that a tester can fill in a
 * page's parameters by choosing one. Both sources are brought into the same form, a label to read
 * and a set of filled ids. `fetchInspectorSamples` gets them, and `sampleFitsPage` then tells
 * which of them can open a given page.
 */
import { getConsumerApiClient } from '@/api/consumer-auth'
import { fetchPremiereHub } from '@/features/launch/hub/premiere-hub'
import type { PremiereHubSections } from '@/features/launch/hub/premiere-hub-records'
import { fieldsOf, isObjectRecord } from '@/lib/object-record'
import type { PageInspectorRoute } from './inspector-routes'
import { INSPECTOR_REQUIRED_PARAMETERS, type ParameterValues } from './inspector-url'

/** Something that the tester can see, with the ids that lead to it. */
export interface InspectorSample {
  readonly label: string
  readonly values: ParameterValues
  /**
   * Premiere samples have none, so they don't fit a page that is bound to a kind of content.
   */
  readonly contentKind?: string
}

export type SampleKind = 'premiere' | 'feed'

/**
 * The order here is the order in which the samples are listed. The type demands a label for each
 * section of the hub.
 */
const SECTION_LABELS: Readonly<Record<keyof PremiereHubSections, string>> = {
  today: '今日',
  upcoming: '即将开始',
  replay: '已结束',
  reservations: '已预约',
  tickets: '我的票券',
  eligible: '可申请短剧',
  applications: '我的申请',
  scheduled: '我的排期',
}
const STATE_LABELS = new Map([
  ['scheduled', '未开始'],
  ['live', '进行中'],
  ['ended', '已结束'],
  ['booking', '申请中'],
  ['cancelled', '已取消'],
])
const ID_END_LENGTH = 8

/**
 * The common shape of the items in all sections; only the title is certain, and the ids present
 * depend on the section.
 */
interface HubItem {
  title: string
  premiereId?: string
  ticketId?: string
  dramaId?: string
  premiereState?: string
  state?: string
}

export function premiereSamples(sections: PremiereHubSections): InspectorSample[] {
  const names = Object.keys(SECTION_LABELS) as (keyof PremiereHubSections)[]
  return names.flatMap((name) => sections[name].items.map((item) => premiereSample(SECTION_LABELS[name], item)))
}

function premiereSample(section: string, item: HubItem): InspectorSample {
  const { premiereId, ticketId, dramaId, title, premiereState, state } = item
  const shownState = premiereState || state || ''
  // The most specific id comes first, so two tickets for one premiere can be told apart. The label
  // shows its last eight characters: 'ticket-12345678' ends as '12345678'.
  const id = ticketId || premiereId || dramaId || ''
  return {
    label: [section, title, STATE_LABELS.get(shownState) ?? shownState, id.slice(-ID_END_LENGTH)].join(' · '),
    values: filledOf({ premiereId, ticketId, dramaId }),
  }
}

/**
 * Drops empty texts and whatever isn't text, so a value that is present can be used as a
 * parameter. Blanks stay in, which is why `sampleFitsPage` trims.
 */
function filledOf(values: Record<string, unknown>): ParameterValues {
  return Object.fromEntries(
    Object.entries(values).filter(
      (entry): entry is [string, string] => typeof entry[1] === 'string' && entry[1] !== '',
    ),
  )
}

/** Read without the feed's own rules, so that one odd entry doesn't take the others from a tester. */
function feedSamples(reply: unknown): InspectorSample[] {
  // Takes the list with or without a `data` envelope around it.
  const data = isObjectRecord(reply) && isObjectRecord(reply.data) ? reply.data : reply
  if (!isObjectRecord(data) || !Array.isArray(data.items)) throw new Error('内容列表读取失败，请重试')
  // An entry that gives null becomes an empty list and vanishes, while a reply without a list has
  // already thrown.
  return data.items.flatMap((item: unknown) => feedSample(item) ?? [])
}

function feedSample(item: unknown): InspectorSample | null {
  const { releaseId, publicContentCard, previewPlayback } = fieldsOf(item)
  if (typeof releaseId !== 'string' || !releaseId) return null
  const { contentKind, title, ownerUserId } = filledOf(fieldsOf(publicContentCard))
  const { episodeId } = fieldsOf(previewPlayback)
  // The release id goes out under two names, `releaseId` and `id`, and the owner as `userId`,
  // because parameters are matched to pages by name.
  return {
    label: `${contentKind ?? '作品'} · ${title ?? releaseId}`,
    values: filledOf({ releaseId, id: releaseId, episodeId, userId: ownerUserId }),
    contentKind,
  }
}

/** Throws what the tester should read. */
export async function fetchInspectorSamples(kind: SampleKind): Promise<InspectorSample[]> {
  if (kind === 'premiere') {
    const hub = await fetchPremiereHub({ limit: 50 })
    if (!hub.ok) throw new Error('首映礼数据读取失败，请重试')
    return premiereSamples(hub.data.sections)
  }
  const client = getConsumerApiClient()
  const paths = ['/api/v1/feed?limit=30', '/api/v1/feed?limit=30&content_kind=novel']
  // The lists are asked for together, and if one request fails there are no samples from the other
  // either.
  const replies = await Promise.all(paths.map((path) => client.request(path, { method: 'GET' })))
  const samples = replies.flatMap(({ data }) => feedSamples(data))
  // What both lists hold stands where it came first, and is as the second one tells it.
  return [...new Map(samples.map((sample) => [sample.values.releaseId, sample])).values()]
}

/**
 * Written by kind for reading and turned round below for lookup: 'pages/consume/player' leads to
 * 'drama'.
 */
const kindsOfPages: Readonly<Record<string, readonly string[]>> = {
  drama: ['drama-detail', 'player', 'video-detail'],
  promo_video: ['promo-video-detail'],
  novel: ['novel-detail', 'novel-directory', 'novel-read-content', 'reader', 'novel-reader'],
}
const PAGE_CONTENT_KINDS = new Map(
  Object.entries(kindsOfPages).flatMap(([kind, pages]) => pages.map((page) => [`pages/consume/${page}`, kind])),
)

export function sampleFitsPage({ values, contentKind }: InspectorSample, page: PageInspectorRoute): boolean {
  const pageKind = PAGE_CONTENT_KINDS.get(page.route)
  // A page that isn't in the table takes samples of any kind.
  if (pageKind && pageKind !== contentKind) return false
  const isFilled = (key: string): boolean => Boolean(values[key]?.trim())
  const required = INSPECTOR_REQUIRED_PARAMETERS[page.route]
  // Where parameters are required, all must be filled: the conference lobby needs `premiereId` and
  // `ticketId`, so a premiere without a ticket doesn't fit. Elsewhere one known parameter is
  // enough, and a page without parameters fits no sample.
  return required ? required.every(isFilled) : page.parameters.some(isFilled)
}
