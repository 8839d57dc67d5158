/**
 * Holds the title, text and button label for each state in which a page has no content to show,
 * looked up by key. The record type asks for every key, so a new state without its texts doesn't
 * compile.
 */
export type LoadStateKey = 'loading' | 'empty' | 'error' | 'offline' | '403' | '404' | 'session-expired'

export interface LoadStateCopy {
  readonly title: string
  readonly body: string
  /** Null where the state offers no button. */
  readonly primaryActionLabel: string | null
}

/** What every page says about its content while there is none to show. */
export const LOAD_STATE_COPY: Readonly<Record<LoadStateKey, LoadStateCopy>> = {
  loading: { title: '加载中', body: '正在获取内容，请稍候。', primaryActionLabel: null },
  empty: { title: '暂无内容', body: '已成功加载，当前没有可展示的数据。', primaryActionLabel: '重新加载' },
  error: { title: '加载失败', body: '请求未能完成。可重试最近一次读取。', primaryActionLabel: '重试' },
  offline: { title: '网络不可用', body: '当前网络不可用，请检查连接后重试。', primaryActionLabel: '重试' },
  '403': { title: '无访问权限', body: '当前账号无权访问该内容。', primaryActionLabel: '回安全默认页' },
  '404': { title: '页面不存在', body: '未找到对应页面。', primaryActionLabel: '回安全默认页' },
  'session-expired': { title: '登录已失效', body: '登录已失效，请重新登录。', primaryActionLabel: null },
}

/**
 * No fallback is needed while the key is typed; a text from outside must be narrowed first, or the
 * result may be undefined. The codes are strings, '403' and not 403.
 */
export function loadStateCopy(state: LoadStateKey): LoadStateCopy {
  return LOAD_STATE_COPY[state]
}
