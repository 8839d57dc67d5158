/*
 * Runs the privacy settings page. The preferences live in one record shared by all pages, while
 * the counts beside the four entries belong to each page. Both are read at each show for somebody
 * signed in, without waiting for each other. A save goes through `saveChoice`, which looks at what
 * the server holds before it reports a failure.
 */
import { computed, shallowRef } from 'vue'
import { usePageVisit } from '@/features/account/page-visit'
import { requireConsumerSession } from '@/features/account/session-guard'
import { listMyCastInvitations } from '@/features/cast/invitations'
import { hasConfirmedCastAuthorization } from '@/features/cast/records'
import { readUntil } from '@/lib/read-until'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { onShow, usePage } from '@/platform/page-host'
import { createSavedRecord } from '../saved-record'
import {
  fetchPrivacyPreferences,
  listInterviewAuthorizations,
  listPortraitAuthorizations,
  listPrivacyBlacklist,
  savePrivacyPreferences,
} from './privacy-calls'
import type { PrivacyPatch, PrivacyPreferences } from './privacy-preferences'

const record = createSavedRecord<PrivacyPreferences>({ name: '隐私设置', read: fetchPrivacyPreferences })

/**
 * When an answer gets lost, the choice may hold already. Some web views also send it once more by themselves, and hear of a
 * conflict with their own first try. So what the server has now decides.
 */
async function saveChoice(known: PrivacyPreferences, patch: PrivacyPatch) {
  const saved = await savePrivacyPreferences(known, patch)
  if (saved.ok) return saved
  // Compares only what the patch names, so a different choice made on another phone doesn't make
  // this one look lost.
  const isChosen = (now: PrivacyPreferences): boolean =>
    Object.entries(patch).every(([name, value]) => now[name as keyof PrivacyPatch] === value)
  // True ends the reading. After a conflict one reading is enough, and a failed reading ends it as
  // well. Otherwise the choice may still be on its way, so the server is asked again.
  const now = await readUntil(fetchPrivacyPreferences, (reading) => {
    return saved.isConflict || !reading.ok || isChosen(reading.data)
  })
  // The fresh reading is returned, not the patched old one, because the next save needs its
  // revision. If the choice isn't there, the first failure stands.
  return now.ok && isChosen(now.data) ? now : saved
}

/** How much is behind each entry. */
export type PrivacyCounts = Readonly<Record<'portrait' | 'interviews' | 'cast' | 'blacklist', string>>
const READING = '正在读取…'
/**
 * Lies beneath the real counts, so an entry shows this text until the first count is done.
 */
const UNREAD: PrivacyCounts = { portrait: READING, interviews: READING, cast: READING, blacklist: READING }

export function usePrivacySettings() {
  const page = usePage()
  const counts = shallowRef<Partial<PrivacyCounts>>({})
  const visit = usePageVisit(() => {
    counts.value = {}
  })
  // Comes before the state is handed out, so that nobody starts with another person's preferences.
  record.forgetOthers()

  async function count(): Promise<void> {
    const isCurrent = visit.begin()
    const [portraits, interviews, roles, blacklist] = await Promise.all([
      listPortraitAuthorizations(),
      listInterviewAuthorizations(),
      listMyCastInvitations(),
      listPrivacyBlacklist(),
    ])
    // Late answers are dropped, so they can't bring back counts that have been cleared.
    if (!isCurrent()) return
    // One that can't be counted keeps its last count.
    const told = (name: keyof PrivacyCounts, text: string | false): string =>
      text || (counts.value[name] ?? '暂不可读取，进入后重试')
    const confirmed = roles.ok ? roles.data.items.filter(hasConfirmedCastAuthorization).length : 0
    // A failed reading passes false to `told`. If the blacklist showed '3 人' before, it stays so;
    // if nothing was counted yet, the entry says that it can't be read. The blacklist's `total` is
    // used because only its first page was read.
    counts.value = {
      portrait: told('portrait', portraits.ok && `${portraits.data.length} 项 · 作品下授权设置`),
      interviews: told('interviews', interviews.ok && `${interviews.data.length} 条已确认采访记录`),
      cast: told('cast', roles.ok && `${confirmed} 个已接受角色`),
      blacklist: told('blacklist', blacklist.ok && `${blacklist.data.total} 人`),
    }
  }

  function refresh(isForced = false): void {
    void record.load(isForced)
    void count()
  }
  onShow(() => {
    if (requireConsumerSession(currentRouteForRedirect(page))) refresh()
  })

  return {
    preferences: record.state,
    counts: computed((): PrivacyCounts => ({ ...UNREAD, ...counts.value })),
    // Forced, unlike at a show, so that the preferences are read again even if the record already
    // holds some.
    retry: () => refresh(true),
    save: (patch: PrivacyPatch): Promise<void> => record.save('choice', (known) => saveChoice(known, patch)),
  }
}
