/*
 * Holds the state behind the page on which a user edits the own profile, or only its cover.
 * Loading sets the server's profile and lays kept changes over it; edits and picked pictures then
 * replace the draft and the picked paths, and a watcher stores them for a later visit. Saving
 * hands both to `saveProfileDraft`, which reports each stored picture back at once, and only a
 * full success drops the changes and closes the page. Reads share a counter, so an answer that has
 * been overtaken is ignored.
 */
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { getAccountState } from '@/features/account/account-state'
import type { ConsumerProfile } from '@/features/account/consumer-profile'
import { createRememberedWords } from '@/features/account/kept-words'
import { fetchConsumerProfile } from '@/features/account/fetch-consumer-profile'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { tellFailure } from '@/features/account/tell-failure'
import { useSignedInPage } from '@/features/account/use-signed-in-page'
import { useImagePicker } from '@/features/images/use-image-picker'
import { whileSame } from '@/lib/while-same'
import { removeCachedCover } from '@/platform/cover-file-cache'
import { showToast } from '@/platform/messages'
import { goBackOr, openPage, relaunchPage, usePage, usePageWays } from '@/platform/page-host'
import { findDraftFault } from './draft-fault'
import { readToday } from './fields/birthday'
import {
  changesOfProfile,
  draftOfProfile,
  EMPTY_PROFILE_DRAFT,
  forgetProfileChanges,
  keepProfileChanges,
  takeUpProfileChanges,
  type ProfileDraft,
} from './profile-draft'
import { saveProfileDraft, type PickedPictures, type ProfilePicture } from './save-profile-draft'

const OWN_PAGE = '/pages/me/profile-edit'
const NOTHING_PICKED: PickedPictures = { avatar: '', cover: '' }
/** Their addresses end with the app. */
const keptPictures = createRememberedWords<PickedPictures>()

/** One's own profile while it is changed. A page that was opened for the cover saves nothing else. */
export function useProfileEditor() {
  const ways = usePageWays()
  const { field } = usePage().options
  const isForCover = field === 'cover'
  const today = readToday()
  const picker = useImagePicker()
  /** As the server has it. */
  const profile = shallowRef<ConsumerProfile | null>(null)
  const draft = shallowRef<ProfileDraft>(EMPTY_PROFILE_DRAFT)
  const picked = shallowRef(NOTHING_PICKED)
  const status = ref<'loading' | 'ready' | 'failed'>('loading')
  const loadError = ref('')
  const hasChanges = ref(false)
  const isSaving = ref(false)
  // Set when the cover page is opened, so that the next showing of this page reads the cover
  // again.
  let mayHaveNewCover = false
  let owner = getAccountState().getAccountId()
  let reads = 0
  // The cover page and the full editor keep their pictures apart, so neither drops what the other
  // has picked.
  const place = isForCover ? 'cover' : 'all'
  // Runs after the code that changed the draft has finished, so it sees `hasChanges` although
  // `edit` sets that last. Once a save has reset the mark, nothing is stored any more.
  watch([draft, picked], () => {
    if (!hasChanges.value || !profile.value) return
    keptPictures.keep(picked.value, place)
    if (!isForCover) keepProfileChanges(draft.value, profile.value)
  })
  function forgetChanges(): void {
    keptPictures.forget(place)
    if (!isForCover) forgetProfileChanges()
  }
  onScopeDispose(() => {
    // Leaving the editor drops the changes, but not while they are being saved. When the session has ended, nobody is signed in
    // here, and they stay.
    if (!isSaving.value) forgetChanges()
  })

  /** Only the newest answer counts. */
  function beginRead(): () => boolean {
    reads += 1
    return whileSame(captureSessionCurrency(), () => reads)
  }

  async function load(): Promise<void> {
    // A reload would put the server's values over unsaved ones.
    if (hasChanges.value) return
    const isCurrent = beginRead()
    status.value = 'loading'
    const result = await fetchConsumerProfile()
    if (!isCurrent()) return
    status.value = result.ok ? 'ready' : 'failed'
    if (!result.ok) return void (loadError.value = result.message)
    profile.value = result.data
    picked.value = keptPictures.read(place) ?? NOTHING_PICKED
    // Compared by identity: only the shared constant counts as nothing picked.
    hasChanges.value = picked.value !== NOTHING_PICKED
    // The cover page saves no text, so it leaves the kept text changes to the full editor.
    if (isForCover) return void (draft.value = draftOfProfile(result.data))
    const written = takeUpProfileChanges(result.data)
    draft.value = written.draft
    hasChanges.value ||= written.hasChanges
    if (written.hasOverlap)
      ways.toast({ text: '个人信息已在其他位置更新，你的修改已保留，请核对后保存', durationMs: 3500 })
  }

  async function refreshCover(): Promise<void> {
    const isCurrent = beginRead()
    const result = await fetchConsumerProfile()
    // A failed read stays silent and leaves the flag set, so the next showing tries again.
    if (!isCurrent() || !result.ok || result.data.userId !== profile.value?.userId) return
    mayHaveNewCover = false
    const { coverUrl, coverMediaId } = result.data
    // Only the cover is replaced. The other fields stay as they were read, since the draft is
    // compared with them when it is saved.
    profile.value = { ...profile.value, coverUrl, coverMediaId }
  }

  /** What somebody wrote waits for them while they sign in anew. Nobody else sees it. */
  function forgetOthers(): void {
    const account = getAccountState().getAccountId()
    if (account === owner) return
    owner = account
    profile.value = null
    draft.value = EMPTY_PROFILE_DRAFT
    picked.value = NOTHING_PICKED
    hasChanges.value = false
  }

  const isAllowed = useSignedInPage(() => {
    // Has to come first: it empties the profile when the account has changed, and that is what
    // triggers loading.
    forgetOthers()
    if (!profile.value) void load()
    else if (mayHaveNewCover) void refreshCover()
  })

  function edit(next: ProfileDraft): void {
    // A successful save resets `hasChanges` and forgets what was kept, so an edit made meanwhile
    // would be lost.
    if (isSaving.value || !profile.value) return
    draft.value = next
    hasChanges.value = true
  }

  function choosePicture(kind: ProfilePicture): void {
    if (isSaving.value || !profile.value) return
    picker.chooseUploadImage({
      purpose: `profile-${kind}`,
      success(path) {
        picked.value = { ...picked.value, [kind]: path }
        hasChanges.value = true
      },
      fail({ errMsg, userMessage }) {
        // Closing the picker without a choice is no failure worth a toast.
        if (/cancel/i.test(errMsg)) return
        ways.toast({ text: userMessage || '无法打开相册或相机', durationMs: userMessage ? 3500 : 1500 })
      },
    })
  }

  function keepPicture(kind: ProfilePicture, { avatarUrl, coverUrl, coverMediaId }: ConsumerProfile): void {
    // A stored picture is no longer pending. With avatar and cover both picked and only the avatar
    // stored, a retry uploads just the cover.
    picked.value = { ...picked.value, [kind]: '' }
    const known = profile.value
    if (!known) return
    // The cached file belongs to the old media id, which is replaced just below.
    if (kind === 'cover' && known.coverMediaId) void removeCachedCover(known.coverMediaId)
    profile.value = {
      ...known,
      avatarUrl: avatarUrl || known.avatarUrl,
      coverUrl: coverUrl || known.coverUrl,
      coverMediaId: coverMediaId || known.coverMediaId,
    }
  }

  async function save(): Promise<void> {
    if (isSaving.value || !hasChanges.value || !profile.value?.userId) return
    const { userId } = profile.value
    const fault = isForCover ? null : findDraftFault(draft.value, today)
    if (fault) return void showToast({ text: fault })
    const isCurrent = captureSessionCurrency()
    const changes = isForCover ? null : changesOfProfile(draft.value, profile.value)
    isSaving.value = true
    // `keepPicture` replaces the picked object and never alters it, so the running save goes on
    // with the paths it was given.
    const saving = saveProfileDraft({ userId, pictures: picked.value, changes, isCurrent, keep: keepPicture })
    const result = await tellFailure('个人信息', saving)
    isSaving.value = false
    // After a failure, or when the account is no longer current, draft and remaining pictures stay
    // marked as changed for another attempt.
    if (!result?.ok) return
    hasChanges.value = false
    forgetChanges()
    ways.toast({ text: isForCover ? '主页背景已更新' : '个人信息已更新' })
    void ways.close(closeEditor)
  }

  const closeEditor = () => goBackOr(() => relaunchPage('/pages/me/mine-home'))
  // Leaving waits for a running save.
  const leave = (): void => void (isSaving.value || closeEditor())

  async function openCover(): Promise<void> {
    if (isSaving.value || !profile.value) return
    // An answer that is on its way may still tell of the old one.
    reads += 1
    mayHaveNewCover = true
    const { ok } = await openPage(OWN_PAGE, { field: 'cover' })
    // The page never opened, so there is no new cover to look for.
    if (!ok) mayHaveNewCover = false
  }

  return {
    isForCover,
    opensTags: field === 'tags',
    today,
    picker,
    isAllowed,
    profile,
    draft,
    status,
    loadError,
    hasChanges,
    isSaving,
    avatarUrl: computed(() => picked.value.avatar || profile.value?.avatarUrl || ''),
    coverUrl: computed(() => picked.value.cover || profile.value?.coverUrl || ''),
    hasPicked: computed(() => Boolean(picked.value.avatar || picked.value.cover)),
    load,
    edit,
    choosePicture,
    save,
    leave,
    openCover,
  }
}
