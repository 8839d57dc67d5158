/*
 * Reads a list of authorizations at each show of a page, provided that somebody is signed in. The
 * caller passes in how to read, so one composable serves any kind of entry. A message appears only
 * while there are no items; once some are shown, a failed reading changes nothing.
 */
import { shallowRef } from 'vue'
import { usePageVisit } from '@/features/account/page-visit'
import { requireConsumerSession } from '@/features/account/session-guard'
import { chineseTextOr } from '@/lib/chinese-text'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { onShow, usePage } from '@/platform/page-host'

type Reply<Item> = { ok: true; data: readonly Item[] } | { ok: false; message: string }

export interface AuthorizationList<Item> {
  /** Null before they were read. */
  items: readonly Item[] | null
  /** Why they can't be shown. */
  message: string
}

/** What somebody has allowed. It is read at each visit; what is shown stays meanwhile. */
export function useAuthorizationList<Item>(read: () => Promise<Reply<Item>>) {
  const page = usePage()
  const list = shallowRef<AuthorizationList<Item>>({ items: null, message: '' })
  const visit = usePageVisit(() => {
    list.value = { items: null, message: '' }
  })

  async function load(): Promise<void> {
    const isCurrent = visit.begin()
    // Takes away the message of an earlier failure before trying again.
    if (!list.value.items) list.value = { items: null, message: '' }
    const reply = await read()
    // An answer that is no longer current is dropped, be it good or bad, so that it can't
    // overwrite what has replaced it.
    if (!isCurrent()) return
    if (reply.ok) list.value = { items: reply.data, message: '' }
    else if (!list.value.items) {
      list.value = { items: null, message: chineseTextOr(reply.message, '授权记录读取失败，请稍后重试') }
    }
  }
  onShow(() => {
    if (requireConsumerSession(currentRouteForRedirect(page))) void load()
  })
  return { list, load }
}
