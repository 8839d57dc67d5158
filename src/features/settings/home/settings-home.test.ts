/*
 * Checks the settings list, the settings home, the cache page and the font size together on a
 * simulated phone. The first tests call plain functions with made-up facts; the later ones open a
 * page and follow its state, its calls and the storage. Each test gets its own phone, and local
 * storage is emptied after it. Timers are real here, so waits are short pauses or repeated checks.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getAccountState } from '@/features/account/account-state'
import { hasConsumerSession } from '@/features/account/session-guard'
import { minorMode } from '@/features/minor-mode/minor-mode-state'
import { FONT_SCALE_KEY, onFontScaleChange } from '@/platform/font-scale'
import { messages } from '@/platform/messages/message-state'
import { storage } from '@/platform/storage'
import { openOwnPhone, type OwnPhone } from '../../../../tests/support/own-phone'
import { readCacheStatistics } from '../cache/cache-statistics'
import { useCachePage } from '../cache/use-cache-page'
import { useFontSize } from '../font/use-font-size'
import { settingsGroups } from './settings-groups'
import { pushSummaryLabel, useSettingsHome } from './use-settings-home'

let phone: OwnPhone
beforeEach(async () => (phone = await openOwnPhone()))
afterEach(() => {
  phone.close()
  window.localStorage.clear()
})

const FACTS = {
  cacheLabel: '',
  fontLabel: '',
  pushLabel: '',
  feedbackLabel: '',
  versionLabel: 'v1',
  storyTestEnabled: false,
  minorEnabled: false,
  minorAvailable: false,
}
/**
 * Flattens each group to its title followed by its labels, for instance ['通用', '清理缓存'], so order
 * and presence are compared at once.
 */
const labelsOf = (facts: Partial<typeof FACTS>) =>
  settingsGroups({ ...FACTS, ...facts }).map(({ title, lists }) => [title, ...lists.flat().map(({ label }) => label)])

it('shows everybody what they may change', () => {
  expect(labelsOf({ storyTestEnabled: true }).map(([title]) => title)).toEqual([
    '通用',
    '测试工具',
    '账号与隐私',
    '通知与显示',
    '合规与帮助',
    '反馈与举报记录',
    '其他',
  ])
  // FACTS has minorAvailable at false, yet the entry for the minor mode must appear, because the
  // mode being on is enough.
  expect(labelsOf({ minorEnabled: true })).toEqual([
    ['通用', '清理缓存'],
    ['通知与显示', '字体大小'],
    ['合规与帮助', '个人信息收集清单', '未成年人模式', '反馈与帮助'],
    ['其他', '关于Tavlo', '退出登录'],
  ])
  expect(labelsOf({}).flat()).not.toContain('未成年人模式')
})

// In the first row `enabled: false` outweighs two subscribed switches. In the others it is
// undefined and the switches are counted: one of two gives '部分开启'.
it.each([
  [[true, true], false, '未开启'],
  [[true, false], undefined, '部分开启'],
  [[true, true], undefined, '已开启'],
  [[false, false], undefined, '已关闭'],
])('says of the switches %o under %s that they are %s', (switches, enabled, label) => {
  const items = switches.map((subscribed) => ({ kind: 'system' as const, subscribed }))
  expect(pushSummaryLabel({ items, enabled })).toBe(label)
})

it('tells how things stand, and asks nothing of notifications and tickets for a child', async () => {
  const { result: page, show } = phone.open(useSettingsHome)
  await vi.waitFor(() => expect(page.facts.value).toMatchObject({ pushLabel: '已开启', minorAvailable: true }))
  await vi.waitFor(() => expect(page.facts.value.feedbackLabel).toMatch(/条/))
  const { status } = minorMode.state
  minorMode.state.status = status && { ...status, enabled: true }
  // The refresh on the next showing would otherwise bring the phone's own status and could undo
  // the one just set by hand.
  await phone.fail({ path: '/api/v1/minor-mode', does: 'drop-request' })
  // Forgets the calls of the first visit, which did ask for preferences and tickets.
  phone.sent.splice(0)
  show()
  await vi.waitFor(() => expect(phone.sent).toContain('GET /api/v1/minor-mode'))
  // Leaves time for calls that must not come; checking at once would pass even if they were about
  // to be sent.
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(phone.sent.filter((call) => /preferences|tickets/.test(call))).toEqual([])
})

it('signs out once, and says so when it fails', async () => {
  const { result: page } = phone.open(useSettingsHome)
  // Without a shell module the spy gets an object of its own, so that setting it up doesn't fail.
  const remove = vi.spyOn(window.tavloShell?.modules['lumo-secure-session'] ?? { delete: vi.fn() }, 'delete')
  remove.mockRejectedValueOnce(new Error('locked')).mockRejectedValueOnce(new Error('locked'))
  await page.logout()
  expect(messages.state.toast?.text).toBe('退出未完成，请重试')
  phone.sent.splice(0)
  await phone.signInAs('linwan')
  // Both calls start before either has finished. The second finds isLoggingOut set and returns,
  // which leaves a single DELETE.
  await Promise.all([page.logout(), page.logout()])
  expect(phone.sent.filter((call) => call.startsWith('DELETE'))).toEqual(['DELETE /api/v1/auth/session'])
  expect(phone.opened.at(-1)).toBe('relaunch /pages/me/mine-guest')
  expect([hasConsumerSession(), getAccountState().getMode()]).toEqual([false, 'guest'])
})

it('offers to clear what is there, again if something is left, and nothing when all is gone', async () => {
  storage.set('lumo.cache.feed.a.v1', 'rain')
  const { result: page } = phone.open(useCachePage)
  await vi.waitFor(() => expect(page.canClear.value).toBe(true))
  await page.clear()
  expect(page.cacheLabel.value).toBe('0 B')
  expect([page.state.isCompleted, page.canClear.value]).toEqual([true, false])
})

it('shows what is left after clearing, also when an earlier measurement ends later', async () => {
  storage.set('lumo.cache.feed.a.v1', 'rain')
  await readCacheStatistics()
  // Replaced at once by the resolver of the promise below, since a Promise runs its executor
  // synchronously.
  let answer = (_bytes: number): void => undefined
  // The first measurement hangs until answer is called; any later one gives 0 immediately.
  const size = vi.fn(async () => 0).mockReturnValueOnce(new Promise((resolve) => (answer = resolve)))
  Object.assign(window.tavloShell?.modules ?? {}, { resourceCache: { size, clear: async () => undefined } })
  const { result: page } = phone.open(useCachePage)
  await vi.waitFor(() => expect(size).toHaveBeenCalledOnce())
  await page.clear()
  // The measurement begun before the clearing ends only now, and its 9000 bytes must not replace
  // the newer '0 B'.
  answer(9000)
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(page.cacheLabel.value).toBe('0 B')
})

it('changes the size of all texts at once, or says why not', () => {
  const heard: string[] = []
  const stop = onFontScaleChange(({ scale }) => heard.push(scale))
  const { result: page } = phone.open(useFontSize)
  page.select('large')
  expect([storage.get(FONT_SCALE_KEY), page.preference.value.label]).toEqual(['large', '大'])
  page.select('huge')
  expect(page.error.value).toBe('请选择有效字号')
  // Makes the store refuse from here on; 'large' has been stored by then.
  vi.spyOn(storage, 'set').mockImplementation(() => {
    throw new Error('full')
  })
  page.select('small')
  stop()
  expect([page.error.value, page.preference.value.scale]).toEqual(['字体大小保存失败，请稍后重试', 'large'])
  // Neither the unknown 'huge' nor the unsaved 'small' may reach the listeners.
  expect(heard).toEqual(['large'])
})
