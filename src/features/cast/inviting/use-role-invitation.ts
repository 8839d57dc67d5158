/*
 * Holds the selection behind an invitation: a promo video, picked directly or by way of its story,
 * then one of its roles. Each step clears what was picked after it and reports through
 * selectionChanged. Ids are looked up in the loaded lists, so an unlisted id selects nothing, and
 * the select methods do nothing while an invitation is being sent. Answers that arrive late are
 * recognised by the selections counter, and creation itself goes through the guard.
 */
import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import type { CastInvitationReceipt } from '../records'
import { useCastSession } from '../cast-session'
import { createInvitationGuard } from './creation-guard'
import { listInvitationRoles, type InvitePhase, type InviteRoleOption, type InviteWorkKind } from './invite-options'
import { useFriendOptions, usePromoOptions, useStoryOptions } from './use-invite-lists'

/**
 * Compared with `length`, which counts UTF-16 units, so an emoji outside the basic plane takes two
 * of the 40.
 */
const LONGEST_ROLE_NAME = 40
/**
 * A space is U+0020, so this catches U+0000 to U+001F, tabs and line breaks among them, but not
 * U+007F.
 */
const isControl = (character: string): boolean => character < ' '

/**
 * For whom, in what and by whom a role is to be played. `selectionChanged` is called whenever what was prepared for the
 * role before counts no more.
 */
export function useRoleInvitation(selectionChanged: () => void) {
  const kind = ref<InviteWorkKind>('story')
  const [storyId, assetId, roleId, friendId, message] = [ref(''), ref(''), ref(''), ref(''), ref('')]
  const roles = shallowRef<InviteRoleOption[]>([])
  const rolePhase = ref<InvitePhase>('idle')
  const guard = createInvitationGuard()
  const session = useCastSession(reset)
  const { load: fetchPromos, reset: resetPromos, promos, promoPhase } = usePromoOptions(session)
  const { load: loadStories, reset: resetStories, ...storyList } = useStoryOptions()
  const { load: loadFriends, reset: resetFriends, ...friendList } = useFriendOptions()
  const { stories, storyPhase } = storyList
  const { sending } = guard
  // Goes up with each clearSelection. An async step remembers the value it started with and drops
  // its answer when the two differ.
  let selections = 0

  const promo = computed(() => promos.value.find((video) => video.assetId === assetId.value) ?? null)
  const story = computed(() => stories.value.find((one) => one.assetId === storyId.value) ?? null)
  const role = computed(() => roles.value.find((one) => one.roleId === roleId.value) ?? null)
  const videos = computed(() => {
    if (kind.value === 'promo') return promos.value
    // A story without a versionId gives no videos at all rather than the unfiltered list, since
    // nothing could be matched.
    const versionId = story.value?.versionId
    return versionId ? promos.value.filter(({ novelVersionId }) => novelVersionId === versionId) : []
  })
  const canInvite = computed(
    () => promo.value?.canInvite === true && role.value !== null && rolePhase.value === 'ready' && !sending.value,
  )

  // Leaves kind and storyId alone. The callers that change those set them after this call.
  function clearSelection(): void {
    selections += 1
    for (const field of [assetId, roleId, friendId, message]) field.value = ''
    roles.value = []
    rolePhase.value = 'idle'
    selectionChanged()
  }

  // Handed to useCastSession before the three list resets it uses are defined, so it must not run
  // until setup has got past them.
  function reset(): void {
    guard.reset()
    clearSelection()
    storyId.value = ''
    for (const resetList of [resetPromos, resetStories, resetFriends]) resetList()
  }
  onScopeDispose(() => {
    guard.reset()
    selectionChanged()
  })

  async function loadPromos(preselected = ''): Promise<void> {
    // The videos are shown from the start, also when they can't be read.
    if (preselected) selectKind('promo')
    // Also stops here when another read was already running, since fetchPromos answers false then
    // too.
    if (!(await fetchPromos())) return
    // The kind is tested again because it may have been switched while the videos were read.
    // Otherwise a picked video that is missing from the new list takes its whole selection with
    // it.
    if (preselected && kind.value === 'promo') await selectPromo(preselected)
    else if (assetId.value && !promo.value) clearSelection()
  }

  function selectKind(next: InviteWorkKind): void {
    // Choosing the present kind again is ignored, so that it doesn't wipe the selection.
    if (sending.value || next === kind.value) return
    clearSelection()
    storyId.value = ''
    kind.value = next
    if (next === 'story' && storyPhase.value === 'idle') void loadStories()
  }

  function selectStory(id: string): void {
    if (sending.value || !stories.value.some((one) => one.assetId === id)) return
    clearSelection()
    storyId.value = id
  }

  async function selectPromo(id: string): Promise<void> {
    if (sending.value || !videos.value.some((video) => video.assetId === id)) return
    // Has to come before assetId is set, because it empties that field. It also raises the
    // counter, which discards a role read still running for the former video. Picking the same
    // video again therefore reads its roles afresh.
    clearSelection()
    assetId.value = id
    if (promo.value?.canInvite) await loadRoles(id)
  }

  async function loadRoles(id: string): Promise<void> {
    const [own, isCurrent] = [selections, session.capture()]
    // Both parts are needed: the session can end without a new pick, and another video can be
    // picked within the same session.
    const isWanted = (): boolean => isCurrent() && own === selections
    rolePhase.value = 'loading'
    try {
      const listed = await listInvitationRoles(id)
      if (!isWanted()) return
      roles.value = listed
      rolePhase.value = 'ready'
    } catch {
      if (isWanted()) rolePhase.value = 'error'
    }
  }

  /** A video is picked by way of its story, or directly. */
  async function selectWork(work: { storyId: string | null; assetId: string }): Promise<void> {
    const video = promos.value.find((one) => one.assetId === work.assetId)
    if (sending.value || !video) return
    if (kind.value === 'story') {
      const from = stories.value.find((one) => one.assetId === work.storyId)
      if (!from?.versionId || from.versionId !== video.novelVersionId) return
      // Must be set before selectPromo, which checks the id against `videos`; in story mode that
      // list depends on the chosen story.
      storyId.value = from.assetId
    } else if (work.storyId !== null) return
    await selectPromo(video.assetId)
  }

  function selectRole(id: string): void {
    if (sending.value || !roles.value.some((one) => one.roleId === id)) return
    roleId.value = id
    friendId.value = ''
    message.value = ''
    selectionChanged()
  }

  /** A new role is known by its name. */
  function addRole(text: string): void {
    const name = text.trim()
    const isOpen = !sending.value && promo.value?.canInvite && rolePhase.value === 'ready'
    if (!isOpen || !name || name.length > LONGEST_ROLE_NAME || Array.from(name).some(isControl)) return
    // The name serves as the id of a new role. Typing " 小满 " adds { roleId: '小满', name: '小满' };
    // typing it again finds that entry and only selects it.
    const isNew = !roles.value.some((one) => one.roleId === name)
    if (isNew) roles.value = [...roles.value, { roleId: name, name, description: '' }]
    selectRole(name)
  }

  async function create(friend?: string): Promise<CastInvitationReceipt | null> {
    // Without a friend the invitation isn't directed at anyone. With one, the id must be among the
    // friends loaded so far.
    const isKnown = !friend || friendList.friends.value.some((one) => one.friendId === friend)
    if (!canInvite.value || !role.value || !isKnown || !session.isOpen()) return null
    message.value = ''
    const own = selections
    const { roleId: chosen, name: roleName } = role.value
    const result = await guard.create({ assetId: assetId.value, roleId: chosen, roleName, friendId: friend })
    // The selection was cleared while the request ran, so neither the receipt nor an error message
    // belongs to what is shown now.
    if (own !== selections) return null
    if (result.ok) return result.receipt
    // A refusal gets a fixed text; for other reasons the guard's own message is shown.
    message.value = result.reason === 'refused' ? '邀请创建失败，请核对视频状态后重试。' : result.message
    return null
  }

  return {
    kind,
    storyId,
    assetId,
    roleId,
    friendId,
    message,
    sending,
    promos,
    promoPhase,
    ...storyList,
    ...friendList,
    roles,
    rolePhase,
    promo,
    story,
    role,
    videos,
    canInvite,
    loadPromos,
    loadStories,
    loadFriends,
    create,
    selectKind,
    selectStory,
    selectPromo,
    selectWork,
    selectRole,
    addRole,
  }
}
