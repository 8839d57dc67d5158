/*
 * Gathers the labels of the settings home from separate sources and fills each in as its answer
 * arrives. Every read begins a visit whose isCurrent check guards the late answers, so one from an
 * earlier visit changes nothing. The font size and an already known cache size are there
 * immediately; measuring the cache waits until the page is ready and idle. The facts for the
 * settings list are computed from this state and the minor mode.
 */
import { computed, reactive } from 'vue'
import { getAccountState } from '@/features/account/account-state'
import { usePageVisit } from '@/features/account/page-visit'
import { useSignedInPage } from '@/features/account/use-signed-in-page'
import { fetchTestScenarioCapability } from '@/features/create/test-scenarios/scenario-calls'
import { minorModeEnabled, minorModeStatus } from '@/features/minor-mode/minor-mode-state'
import { refreshMinorModeStatus } from '@/features/minor-mode/minor-mode-status'
import { listMyTickets } from '@/features/support/support-client'
import { summarizeFeedbackTickets } from '@/features/support/help/use-help-page'
import { formatVersionLabel } from '@/lib/client-version'
import { readFontScalePreference } from '@/platform/font-scale'
import { whenIdle } from '@/platform/idle'
import { showToast } from '@/platform/messages'
import { onReady, relaunchPage } from '@/platform/page-host'
import { peekCacheStatistics, readCacheStatistics } from '../cache/cache-statistics'
import { clearLocalAccountData } from '../clear-local-account-data'
import { fetchNotificationPreferences, type NotificationPreferences } from '../notifications/notification-preferences'
import type { SettingsFacts } from './settings-groups'

const READING = '读取中…'
/**
 * Used both as the start and for resetting. fontLabel and isLoggingOut are left out, so a reset
 * doesn't touch them.
 */
const UNKNOWN = { cacheLabel: READING, storyTestEnabled: false, pushLabel: '', feedbackLabel: '' }

/**
 * An explicit `enabled` decides alone; otherwise the subscribed items are counted, and one of two
 * gives '部分开启'. The empty list has to be handled before the zero count, or it would read as
 * switched off.
 */
export function pushSummaryLabel({ items, enabled }: NotificationPreferences): string {
  if (enabled !== undefined) return enabled ? '已开启' : '未开启'
  const count = items.filter(({ subscribed }) => subscribed).length
  if (items.length === 0) return ''
  if (count === 0) return '已关闭'
  return count === items.length ? '已开启' : '部分开启'
}

/** All settings at a glance. What is known stands there at once, and nothing waits for anything else. */
export function useSettingsHome() {
  const state = reactive({ ...UNKNOWN, fontLabel: '标准', isLoggingOut: false })
  let isReady = false
  const visit = usePageVisit(() => void Object.assign(state, UNKNOWN))
  const isAllowed = useSignedInPage(read)
  onReady(() => {
    isReady = true
    // Makes up for a read that came before the page was ready; from then on each read starts the
    // measuring itself.
    if (isAllowed.value) measureCache(visit.capture())
  })

  function read(): void {
    const isCurrent = visit.begin()
    state.cacheLabel = peekCacheStatistics(getAccountState().getAccountId())?.label ?? READING
    state.fontLabel = readFontScalePreference().label
    void fetchTestScenarioCapability().then((isEnabled) => {
      if (isCurrent()) state.storyTestEnabled = isEnabled
    })
    void summarize(isCurrent)
    if (isReady) measureCache(isCurrent)
  }

  /** Children have neither notifications nor tickets. */
  async function summarize(isCurrent: () => boolean): Promise<void> {
    // Has to finish first, because its outcome decides whether preferences and tickets are asked
    // for at all.
    await refreshMinorModeStatus()
    if (!isCurrent() || minorModeEnabled.value) return
    // Not awaited, so the tickets are requested alongside and a slow answer to one doesn't hold up
    // the other.
    void fetchNotificationPreferences().then((preferences) => {
      if (isCurrent() && preferences.ok) state.pushLabel = pushSummaryLabel(preferences.data)
    })
    // The summary therefore rests on 100 tickets at most.
    const tickets = await listMyTickets({ kind: 'feedback', limit: 100 })
    if (isCurrent() && tickets.ok) state.feedbackLabel = summarizeFeedbackTickets(tickets.data)
  }

  function measureCache(isCurrent: () => boolean): void {
    whenIdle(async () => {
      // The visit may have ended before the idle moment came, and a measurement would then be
      // wasted. It is checked again below, as reading takes time too.
      if (!isCurrent()) return
      // Looked up again at this point: a size that became known while waiting saves the
      // measurement.
      const known = peekCacheStatistics(getAccountState().getAccountId())
      const result = known ? { ok: true as const, data: known } : await readCacheStatistics()
      if (isCurrent()) state.cacheLabel = result.ok ? result.data.label : '暂无法读取'
    })
  }

  async function logout(): Promise<void> {
    if (state.isLoggingOut) return
    // Set before the first wait, so a second tap in the same moment already finds it.
    state.isLoggingOut = true
    try {
      await clearLocalAccountData()
      await relaunchPage('/pages/me/mine-guest')
    } catch {
      showToast({ text: '退出未完成，请重试' })
    } finally {
      state.isLoggingOut = false
    }
  }

  const facts = computed<SettingsFacts>(() => {
    // Takes out the one field that is no fact about the settings; the rest of the state is handed
    // on under the same names.
    const { isLoggingOut: _isLoggingOut, ...labels } = state
    return {
      ...labels,
      versionLabel: formatVersionLabel(),
      minorEnabled: minorModeEnabled.value,
      minorAvailable: minorModeStatus.value !== undefined,
    }
  })
  return { state, facts, isAllowed, logout }
}
