/**
 * Describes the settings list as data: labels and switches go in as facts, and titled groups of
 * entries come out in the order they are shown. Every entry built here has either a page to open
 * or an action, never both. Groups left without entries drop out, which is how whole sections
 * disappear for children.
 */
export interface SettingsEntry {
  label: string
  /** A page below "/pages/me/", possibly with a query. */
  target?: string
  action?: 'story-test' | 'help' | 'logout'
  summary?: string
}

export interface SettingsGroup {
  id: string
  title: string
  /**
   * Allows several lists under one title, though settingsGroups puts all entries of a group into a
   * single one.
   */
  lists: readonly (readonly SettingsEntry[])[]
}

/**
 * An empty cacheLabel is shown as still being read and an empty fontLabel as the standard size.
 * The push, feedback and version labels are passed on as they are.
 */
export interface SettingsFacts {
  cacheLabel: string
  fontLabel: string
  pushLabel: string
  feedbackLabel: string
  versionLabel: string
  /** For testers. */
  storyTestEnabled: boolean
  minorEnabled: boolean
  minorAvailable: boolean
}

/** What can be set, in its groups. Children see less of it. */
export function settingsGroups(facts: SettingsFacts): SettingsGroup[] {
  const { minorEnabled, storyTestEnabled } = facts
  // Gives an empty array for children, so spreading it leaves no gap between the neighbouring
  // entries.
  const unlessMinor = (...entries: SettingsEntry[]): SettingsEntry[] => (minorEnabled ? [] : entries)
  // Returns one group or none, to be spread into the result. For a child both entries of 'account'
  // fall away, so its title does too.
  const group = (id: string, title: string, ...entries: SettingsEntry[]): SettingsGroup[] =>
    entries.length > 0 ? [{ id, title, lists: [entries] }] : []
  const testTools: SettingsEntry[] = [
    { label: '创作闭环测试', action: 'story-test', summary: '仅开发/Test' },
    { label: '页面真机目录', target: 'page-inspector', summary: '五个 Tab · 实机查看' },
  ]
  // Listed when the mode is available or already on, so whoever has it switched on keeps the way
  // to it.
  const minorMode: SettingsEntry = {
    label: '未成年人模式',
    target: 'settings-teen-mode',
    summary: minorEnabled ? '已开启' : '未开启',
  }
  return [
    ...group('general', '通用', {
      label: '清理缓存',
      target: 'settings-clear-cache',
      summary: facts.cacheLabel || '读取中…',
    }),
    ...group('test-tools', '测试工具', ...(storyTestEnabled ? testTools : [])),
    ...group(
      'account',
      '账号与隐私',
      ...unlessMinor(
        { label: '账号与安全', target: 'account-security' },
        { label: '隐私设置', target: 'privacy-settings' },
      ),
    ),
    ...group(
      'notifications',
      '通知与显示',
      ...unlessMinor({ label: '关注的人通知', target: 'settings-follow-notify' }),
      { label: '字体大小', target: 'settings-font-size', summary: facts.fontLabel || '标准' },
      ...unlessMinor({ label: '推送通知', target: 'settings-push', summary: facts.pushLabel }),
    ),
    ...group(
      'help',
      '合规与帮助',
      { label: '个人信息收集清单', target: 'settings-info-collect' },
      ...(facts.minorAvailable || minorEnabled ? [minorMode] : []),
      { label: '反馈与帮助', action: 'help', summary: facts.feedbackLabel },
    ),
    ...group(
      'records',
      '反馈与举报记录',
      ...unlessMinor(
        { label: '我的反馈', target: 'support-tickets?kind=feedback' },
        { label: '我的举报', target: 'support-tickets?kind=report' },
      ),
    ),
    ...group(
      'other',
      '其他',
      { label: '关于Tavlo', target: 'settings-about', summary: facts.versionLabel },
      { label: '退出登录', action: 'logout' },
    ),
  ]
}
