/*
 * Reads the cast invitations behind a page of roles and gives the page its state and actions.
 * Showing the page checks the session first; load() then asks find() for either a context or a
 * failure, and context or error takes the result. UNREAD_ROLES is compared by identity and marks
 * that nothing was read yet, which decides between loading, error text and another read.
 */
import { ref, shallowRef } from 'vue'
import { usePageVisit } from '@/features/account/page-visit'
import { requireConsumerSession } from '@/features/account/session-guard'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { onShow, openPage, switchTab, usePage } from '@/platform/page-host'
import { listMyCastInvitations, listSentCastInvitations, type CastFailure } from '../invitations'
import {
  MESSAGES_TAB,
  readActionTarget,
  roleVersionsOf,
  SAMPLE_ROLE_VERSIONS,
  UNREAD_ROLES,
  type RoleVersionsContext,
} from './role-versions'

const hasNoVideo = ({ kind }: CastFailure): boolean => kind === 'forbidden' || kind === 'not_found'

/** The roles of a promo video, or all that somebody was invited to. Call it in the page's setup. */
export function useRoleVersionsPage() {
  const page = usePage()
  const assetId = (page.options.assetId ?? '').trim()
  const isSample = page.options.visualSeed === '1'
  const isAdmitted = shallowRef(false)
  const context = shallowRef<RoleVersionsContext>(UNREAD_ROLES)
  const isLoading = ref(true)
  const error = ref('')
  const visit = usePageVisit(forget)
  /** Friends answer while their author looks elsewhere. */
  let isAuthors = false

  function forget(): void {
    context.value = UNREAD_ROLES
    isLoading.value = true
    error.value = ''
    isAuthors = false
  }

  async function load(): Promise<void> {
    if (isSample) {
      context.value = SAMPLE_ROLE_VERSIONS
      isLoading.value = false
      return
    }
    const isCurrent = visit.begin()
    isLoading.value = context.value === UNREAD_ROLES
    error.value = ''
    const found = await find()
    // An answer whose visit is no longer current is dropped before it can touch loading, roles or
    // error.
    if (!isCurrent()) return
    isLoading.value = false
    // A failed second read stays silent: roles that are on show are worth more than an error text.
    if (!('message' in found)) context.value = found
    else if (context.value === UNREAD_ROLES) error.value = found.message || '角色记录读取失败'
  }

  async function find(): Promise<RoleVersionsContext | CastFailure> {
    const received = await listMyCastInvitations()
    if (!received.ok) return received
    const own = roleVersionsOf(received.data.items, { assetId, direction: 'received' })
    // Received invitations win. The sent list is asked for only when there is an assetId and
    // nothing received matches it.
    if (!assetId || own.roles.length > 0) return own
    const sent = await listSentCastInvitations(assetId)
    // For somebody who may not see the video, or when it is not found, the empty received context
    // stands in place of an error.
    if (!sent.ok) return hasNoVideo(sent) ? own : sent
    isAuthors = true
    return roleVersionsOf(sent.data.items, { assetId, direction: 'sent' })
  }

  onShow(() => {
    const wasAdmitted = isAdmitted.value
    isAdmitted.value = requireConsumerSession(currentRouteForRedirect(page))
    const isUnread = !wasAdmitted || context.value === UNREAD_ROLES
    // Invitees keep the roles they have when they come back; an author's are read again on each
    // return.
    if (isAdmitted.value && (isUnread || isAuthors)) void load()
  })

  const visualSeed = isSample && '1'
  return {
    isAdmitted,
    context,
    isLoading,
    error,
    load,
    follow(target: string): void {
      const { path, query } = readActionTarget(target)
      if (path === MESSAGES_TAB) void switchTab(path)
      else void openPage(path, { visualSeed, ...query })
    },
    invite: () => void openPage('/pages/cast/role-invite', { visualSeed }),
  }
}
