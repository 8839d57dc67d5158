/*
 * Loads the signed-in account's public profile as an anonymous visitor and offers its works,
 * premieres and sharing. Each showing of the page checks the session and loads again. A load
 * carries a number and the scope of account and session, and its result counts only if both still
 * hold. A page already shown stays during a reload and through passing failures, but goes when the
 * scope changes or the profile can't be seen.
 */
import { onScopeDispose, ref, shallowRef } from 'vue'
import { getAccountState } from '@/features/account/account-state'
import { requireConsumerSession } from '@/features/account/session-guard'
import { isTransientFailure } from '@/features/consume/content/content-failure'
import type { ProfileWork, PublicProfilePage } from '@/features/consume/content/profile-page'
import { isContentCardAvailable } from '@/features/consume/content/public-content-card'
import { fetchPublicProfile } from '@/features/consume/content/public-profile'
import { useNativeSharePanel } from '@/features/share/panel/use-native-share-panel'
import { buildProfileLink } from '@/features/share/profile-link'
import { createPublicPremiereList, type PublicPremiereItem } from '@/features/social/profile/public-premieres'
import { goBackOr, onShow, openPage, relaunchPage } from '@/platform/page-host'

const OWN_PAGE = '/pages/me/self-profile-preview'
const SIGNED_OUT = '请登录后预览公开主页'
const FAILED = '公开主页暂时无法加载，请重试'
const HIDDEN = '该主页当前对公开访客不可见'

/**
 * Cards of a kind that isn't listed here open nothing.
 */
const WORK_PAGES = new Map([
  ['novel', '/pages/consume/novel-detail'],
  ['promo_video', '/pages/consume/promo-video-detail'],
  ['drama', '/pages/consume/drama-detail'],
])

/**
 * The same account in another session generation counts as another scope.
 */
function readScope(): string {
  const account = getAccountState()
  return JSON.stringify([account.getAccountId(), account.getSessionGeneration()])
}

/** One's own page as somebody sees it who isn't signed in. Call it in the page's setup. */
export function useSelfProfilePreview() {
  const premieres = createPublicPremiereList()
  const sharing = useNativeSharePanel()
  const profile = shallowRef<PublicProfilePage | null>(null)
  const isLoading = ref(true)
  const message = ref('')
  let loads = 0
  let scope = ''

  function clear(): void {
    profile.value = null
    sharing.close()
    premieres.reset()
  }

  function fail(why: string): void {
    clear()
    isLoading.value = false
    message.value = why
  }

  async function load(): Promise<void> {
    const own = ++loads
    // Has to come before `isLoading` is set, which depends on whether a page is left. A reload in
    // the same scope keeps the page and shows no loading.
    if (scope !== readScope()) clear()
    scope = readScope()
    isLoading.value = profile.value === null
    message.value = ''
    const accountId = getAccountState().getAccountId()
    if (!accountId) return fail(SIGNED_OUT)
    const result = await fetchPublicProfile(accountId, 'anonymous-preview')
    // A later load, a lost session or the end of the scope has raised the number, and this result
    // is dropped.
    if (own !== loads) return
    if (scope !== readScope()) {
      // Equals no scope that `readScope` gives, so the next load starts from a cleared page.
      scope = ''
      return fail(FAILED)
    }
    // A passing failure leaves a shown page alone, without a message. Otherwise the page goes: 403
    // and 404 say that it is hidden, and 503 or no status asks to try again.
    if (result.ok) show(result.data)
    else if (!profile.value || !isTransientFailure(result))
      fail([403, 404].includes(result.status ?? 0) ? HIDDEN : FAILED)
  }

  function show(page: PublicProfilePage): void {
    // Compared before the profile is replaced. Reading the same person again keeps the premieres
    // already loaded.
    if (profile.value?.userId !== page.userId) premieres.reset(page.userId)
    profile.value = page
    isLoading.value = false
  }

  onShow(() => {
    if (requireConsumerSession(OWN_PAGE)) return void load()
    // Keeps a load still under way from bringing the page back after signing out.
    loads += 1
    scope = ''
    fail(SIGNED_OUT)
  })
  onScopeDispose(() => {
    loads += 1
    premieres.reset()
  })

  return {
    profile,
    isLoading,
    message,
    sharing,
    load,
    premieres: premieres.state,
    back: () => void goBackOr(() => relaunchPage('/pages/me/mine-home')),
    openWork(card: ProfileWork): void {
      // Looks the card up in the page shown now, as the one passed in may come from an earlier
      // page.
      const isShown = profile.value?.cards.some(({ releaseId }) => releaseId === card.releaseId)
      const page = isShown && isContentCardAvailable(card) && WORK_PAGES.get(card.contentKind)
      if (page) void openPage(page, { releaseId: card.releaseId })
    },
    openPremiere({ premiereId }: PublicPremiereItem): void {
      const isListed = premieres.state.value.items.some((item) => item.premiereId === premiereId)
      if (isListed) void openPage('/pages/launch/premiere-drama-detail', { premiereId })
    },
    loadPremieres: (): Promise<void> => premieres.load(premieres.state.value.items.length > 0),
    share(): void {
      // Nothing can be shared before a page is there, or when no link can be built for it.
      if (!profile.value) return
      const { userId, displayName, bio: subtitle, avatarUrl } = profile.value
      const shareUrl = buildProfileLink(userId)
      if (!shareUrl) return
      const title = `${displayName}的主页`
      sharing.open({ kindLabel: '名片', title, subtitle, shareUrl, posterSource: avatarUrl ?? undefined })
    },
  }
}
