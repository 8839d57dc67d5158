/*
 * Checks the inspector's list of pages against the app's routes, and the way from typed parameters
 * to a URL. The first test pins exact totals, so adding a page or a parameter means adapting the
 * numbers here. The others take single pages through grouping, search and the URL builder, with
 * the texts that testers read.
 */
import { expect, it } from 'vitest'
import { PAGE_ROUTES } from '@/lib/routes/page-routes'
import { countRoutes, findInspectorRoutes, INSPECTOR_ROUTES, wayTo, type InspectorFilter } from './inspector-routes'
import { buildInspectorUrl, INSPECTOR_REQUIRED_PARAMETERS } from './inspector-url'
import { PAGE_DIRECTORY } from './page-directory'

/**
 * Throws for an unknown route, so a renamed page fails by name.
 */
const named = (route: string) => {
  const entry = INSPECTOR_ROUTES.find((one) => one.route === `pages/${route}`)
  if (!entry) throw new Error(`no page ${route}`)
  return entry
}

it('files every page that can be opened', () => {
  // One is a part of home.
  expect(countRoutes('all')).toBe(PAGE_ROUTES.length - 1)
  const filters: InspectorFilter[] = ['home', 'launch', 'create', 'message', 'me']
  // A page counts under each tab that leads to it, so these numbers needn't add up to the total.
  expect(filters.map(countRoutes)).toEqual([32, 35, 49, 50, 149])
  expect(INSPECTOR_ROUTES.filter(({ internal }) => internal)).toHaveLength(7)
  // Looks the other way round: a row in the directory whose page is not in the list would turn up
  // here.
  expect(Object.keys(PAGE_DIRECTORY).filter((route) => !INSPECTOR_ROUTES.some((one) => one.route === route))).toEqual(
    [],
  )
  const keys = INSPECTOR_ROUTES.flatMap(({ parameters }) => parameters)
  const timesOf = (key: string) => keys.filter((one) => one === key).length
  // First the number of different keys, 63, and then how many pages take each of the five named
  // ones, from 35 down to 11.
  expect([new Set(keys).size, ...['visualSeed', 'releaseId', 'ts', 'premiereId', 'ticketId'].map(timesOf)]).toEqual([
    63, 35, 22, 20, 16, 11,
  ])
  // Compares the order too: the required keys of a page must be exactly those in its directory
  // row.
  expect(Object.keys(INSPECTOR_REQUIRED_PARAMETERS).map((route) => PAGE_DIRECTORY[route]?.keys.split(' '))).toEqual(
    Object.values(INSPECTOR_REQUIRED_PARAMETERS),
  )
})

// A page's first tab has its own text. Other tabs have a special text or the note behind '共享入口；',
// which stands alone when the note is empty. The groups 'all' and 'unclassified' show just the
// note.
it.each<[string, InspectorFilter, string]>([
  ['consume/drama-detail', 'me', '共享入口；作品列表也可打开相同消费页面，主分类不重复计数。'],
  ['consume/drama-detail', 'message', '消息 → 通知 / 对话关联内容 → 短剧详情页（作品介绍／开始播放）'],
  ['consume/drama-detail', 'all', '作品列表也可打开相同消费页面，主分类不重复计数。'],
  ['consume/player', 'me', '我的 → 作品·视频 → 观看'],
  ['me/my-launches', 'launch', '首映礼 → 活动 / 票券 / 主创管理 → 我的首映礼'],
  ['me/my-launches', 'me', '我的 → 作品·首映礼'],
  ['consume/cast-list', 'me', '共享入口；'],
  ['me/my-assets', 'unclassified', '新增路由，入口归属待确认'],
])('tells the way to %s in the group "%s"', (route, filter, way) => {
  expect(wayTo(named(route), filter)).toBe(way)
})

it('names pages so that testers can tell them apart, and finds them in any case', () => {
  expect([named('debug/premiere-v3-lab').name, named('me/my-assets').name]).toEqual([
    '首映礼视觉实验室（演示数据）',
    '资产库',
  ])
  expect(findInspectorRoutes('launch', 'LOBBY').map(({ route }) => route)).toEqual(['pages/launch/conference-lobby'])
  // The group narrows the search, so the page found under 'launch' isn't found here.
  expect(findInspectorRoutes('home', 'lobby')).toEqual([])
})

const LOBBY = 'launch/conference-lobby'
const ONLY_LISTED = '此页面只接受列出的参数，请清除额外参数值'
// Blank values count as not given: a required one is reported missing, an extra one is ignored.
// The query keeps the order of the values, hence `ticketId` first, and both keys and values are
// encoded after the value is trimmed.
it.each<[string, Record<string, string>, string]>([
  [LOBBY, { premiereId: 'p1', ticketId: ' ' }, '请先填写 ticketId，或选择对应的真实数据'],
  [LOBBY, {}, '请先填写 premiereId、ticketId，或选择对应的真实数据'],
  [LOBBY, { premiereId: 'p1', ticketId: 't1', extra: 'x' }, ONLY_LISTED],
  [LOBBY, { ticketId: 't1', premiereId: 'p1', extra: ' ' }, '/pages/launch/conference-lobby?ticketId=t1&premiereId=p1'],
  ['me/mine-home', { tab: 'works' }, 'Tab 首页不接收参数，请清空参数'],
  ['me/mine-home', { tab: ' ' }, '/pages/me/mine-home'],
  ['consume/search', { 'a b': ' 雨&夜 ' }, '/pages/consume/search?a%20b=%E9%9B%A8%26%E5%A4%9C'],
  ['consume/home-ad-carrier', {}, '页面未注册'],
])('opens %s with %o as told', (route, values, outcome) => {
  const built = buildInspectorUrl(`pages/${route}`, values)
  expect(built.ok ? built.data : built.message).toBe(outcome)
})
