/*
 * Puts the owner's page of one promo video together from parts that read, share, watch and delete
 * it. Admission hands over the query and starts the first load; each answer then passes through
 * the listeners to the story lookup and the deletion, and the view is computed from what the parts
 * hold. Hiding the page ends what is under way, and showing it again loads anew. Most actions are
 * checked again when they are called, since a button may be older than the state behind it.
 */
import { computed, onScopeDispose, shallowRef } from 'vue'
import { usePageVisit } from '@/features/account/page-visit'
import { hasConsumerSession } from '@/features/account/session-guard'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { coverReplacementCandidates } from '@/features/consume/detail/detail-prefetch'
import { getMineResources, prefetchMineResources } from '@/features/create/works/mine/mine-resources'
import { promoReviewOf } from '@/features/create/works/promo-states'
import { showToast } from '@/platform/messages'
import { goBackOrSwitchTab, onHide, onShow, openPage, switchTab } from '@/platform/page-host'
import { promoVideoActions, type StoryPromoAction } from '../../creations/list/promo-video-actions'
import { usePromoSharing } from '../use-promo-sharing'
import { useResultAdmission } from '../use-result-admission'
import { useFollowedVideo } from './use-followed-video'
import { useOriginalStory } from './use-original-story'
import { usePromoDeletion } from './use-promo-deletion'
import { useWatching } from './use-watching'

const ME_TAB = '/pages/me/mine-home'
/**
 * Gives the actions something to be computed from until the first answer is there.
 */
const UNKNOWN_VIDEO: Parameters<typeof promoVideoActions>[0] = {
  reviewStatus: 'unknown',
  vodState: 'none',
  finalCutState: 'unknown',
  finalCutMediaId: null,
  published: false,
  releaseId: null,
}

/** The name under which the signed-in owner is known on the me tab. */
function useOwnName(ownerUserId: () => string | null | undefined) {
  // The count itself means nothing. It moves with every notice from the resources, and reading it
  // below makes the computed name run again.
  const changes = shallowRef(0)
  const stop = getMineResources()?.subscribe(() => void (changes.value += 1))
  if (stop) onScopeDispose(stop)
  return computed(() => {
    void changes.value
    const profile = getMineResources()?.state('profile').data
    // The profile belongs to whoever is signed in, so its name is used only if that is also the
    // video's owner.
    return profile && profile.userId === ownerUserId() ? profile.defaultNickname : ''
  })
}

/** The owner's page of one promo video. Call it in the page's setup. */
export function useShareCenter() {
  const assetId = shallowRef('')
  const isActive = shallowRef(false)

  const visit = usePageVisit(takeSessionChange)
  const original = useOriginalStory()
  const sharing = usePromoSharing()
  // The listeners name `deletion`, which is declared further down. That works because nothing
  // loads before the setup has got past it.
  const followed = useFollowedVideo(assetId, visit, {
    shown(video, isNews) {
      assetId.value = video.assetId
      // What is read again while the server works on the video needn't be looked for again.
      if (video.originalStory || !isNews) void original.showFor(video)
    },
    forbidden(kind) {
      // The story goes with every forbidden kind, but only 'not_found' can mean that an earlier
      // deletion did succeed.
      original.drop()
      if (kind === 'not_found') deletion.takeMissing()
    },
  })
  const { video, status } = followed
  const leave = (): void => void goBackOrSwitchTab(ME_TAB)
  const watching = useWatching(() => video.value?.assetUrl, leave)
  const review = computed(() => promoReviewOf(video.value?.reviewStatus ?? 'unknown'))
  // Without the check on `status`, the answer would rest on a review state that is only a default.
  const canDelete = computed(() => status.value === 'ready' && review.value.offers === 'publishing')
  const deletion = usePromoDeletion(
    {
      assetId: () => assetId.value,
      title: () => video.value?.title || '宣发视频',
      mayBeDeleted: () => canDelete.value,
      isOnShow: () => isActive.value,
    },
    visit,
  )

  const ownerDisplayName = useOwnName(() => video.value?.ownerUserId)
  const actions = computed(() => promoVideoActions(video.value ?? UNKNOWN_VIDEO))
  const isReady = (): boolean => isActive.value && status.value === 'ready' && !deletion.isPending.value
  const canShare = (): boolean => actions.value.some(({ kind, disabled }) => kind === 'share' && !disabled)

  // The id and the wish to play are set before `load`, which reads the one and, once answered,
  // uses up the other.
  const isAllowed = useResultAdmission((query) => {
    assetId.value = query.assetId?.trim() ?? ''
    watching.begin(query.play === '1')
    isActive.value = true
    prefetchMineResources()
    void load()
  })
  onShow(() => {
    // The first load belongs to admission. A show that comes while the page is already active
    // would only load a second time.
    if (!isAllowed.value || isActive.value) return
    original.dropForeign()
    isActive.value = true
    void load()
  })
  // The polling isn't stopped here, since `useFollowedVideo` listens for the hiding itself.
  onHide(() => {
    isActive.value = false
    watching.pageHidden()
    original.stopLookup()
    sharing.close()
  })

  function takeSessionChange(): void {
    original.dropForeign()
    sharing.close()
    // An answer from before the session changed may have been discarded, which leaves the status
    // at 'loading'. Only then is another load needed; a video already shown stays.
    if (isActive.value && status.value === 'loading' && hasConsumerSession()) void load()
  }

  async function load(): Promise<void> {
    const isRead = await followed.load()
    if (isRead) deletion.forgetFailure()
    // `false` still counts as an answer, so whoever came to watch is told and led back.
    // `undefined` means that the answer came too late, and the wish to play is kept.
    if (isRead !== undefined) watching.takeAnswer()
  }

  function edit(): void {
    // An action of kind 'status' only tells how things stand, and while there is one the video
    // can't be edited.
    const isLocked = actions.value.some(({ kind }) => kind === 'status')
    if (isReady() && !isLocked) void openPage('/pages/trailer/trailer-share', { assetId: assetId.value })
  }

  async function share(): Promise<void> {
    const { ownerUserId, releaseId } = video.value ?? {}
    if (!isReady() || !releaseId || !canShare()) return
    // The login is looked up at this moment, because somebody else may have signed in since the
    // video was read. For them nothing happens.
    if (ownerUserId && getConsumerLoginIdentity()?.userId === ownerUserId) await sharing.share(releaseId)
  }

  return {
    isAllowed,
    video,
    sharing,
    watching,
    edit,
    view: computed(() => ({
      title: video.value?.title || '宣发视频',
      coverMediaId: video.value?.coverMediaId,
      coverUrl: video.value?.coverUrl,
      coverSource: video.value?.coverSource,
      ownerDisplayName: ownerDisplayName.value,
      originalStory: original.story.value,
      published: review.value.phase === 'published',
      reviewStatus: video.value?.reviewStatus ?? 'unknown',
      reviewReason: video.value?.reviewReason,
      hydrating: status.value === 'loading',
      hydrateFailed: status.value === 'failed',
      missingAsset: !assetId.value,
      canDeletePromo: canDelete.value,
      deletePending: deletion.isPending.value,
      vodState: video.value?.vodState ?? 'none',
      assetUrl: video.value?.assetUrl,
      actions: actions.value,
      sharePending: sharing.pendingId.value !== '',
      deletionFailure: deletion.failure.value,
      statusMessage: followed.isAddressMissing.value ? '成片暂不可用，请稍后刷新' : '',
    })),
    coverAlternates: computed(() => coverReplacementCandidates(sharing.card.value, video.value)),
    load,
    deletePromo: deletion.remove,
    back(): void {
      // Without an id no video was ever asked for, so this goes straight to the tab. Otherwise an
      // open preview is closed first, which by itself leaves the page if the owner came to watch.
      if (!assetId.value) void switchTab(ME_TAB)
      else if (watching.previewUrl.value) watching.close()
      else leave()
    },
    act({ kind, disabled }: StoryPromoAction): void {
      if (disabled || !isReady()) return
      if (kind === 'publish') edit()
      else if (kind === 'share') void share()
    },
    shareFromPreview(): void {
      if (canShare()) void share()
      else showToast({ text: video.value?.published ? '分享暂不可用，请稍后重试' : '发布后可分享' })
    },
    openOriginalStory(): void {
      // `current` checks again whether the story may be seen, while the one in the view may date
      // from before a change of login.
      const story = isActive.value ? original.current() : undefined
      if (story?.state === 'ready') void openPage('/pages/consume/novel-detail', { releaseId: story.card.releaseId })
      // Also ends the call for a ready story, whose page was opened just above. A private one is
      // opened by its asset id, as its preview has no release to go by.
      if (story?.state !== 'private') return
      void openPage('/pages/consume/novel-read-content', { novelId: story.preview.assetId, promoId: assetId.value })
    },
    showProgress: () => void openPage('/pages/trailer/trailer-generating', { assetId: assetId.value }),
    openCasting(page: 'role-invite' | 'role-versions'): void {
      // Needs the video's own `published` flag; the actions have no part in it.
      if (isReady() && video.value?.published) void openPage(`/pages/cast/${page}`, { assetId: assetId.value })
    },
  }
}
