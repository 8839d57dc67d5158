/*
 * Wires the story editor page together. One visit and one core are shared by the cover, standing
 * and writing modules, and a computed view flattens their state for the page. onLoad must come
 * first: it fills the query, picks the server and asks for a session, without which onShow does
 * nothing. While work.loading is 'running', a show starts load(); after that it merges the local
 * draft and refreshes.
 */
import { computed, shallowRef } from 'vue'
import { showScopedToast } from '@/components/toast/scoped-toast'
import { requireConsumerSession } from '@/features/account/session-guard'
import { useImagePicker } from '@/features/images/use-image-picker'
import { withQuery } from '@/lib/query'
import { showToast } from '@/platform/messages'
import { goUp, onHide, onLoad, onShow, onUnload, openPage } from '@/platform/page-host'
import type { ReleasePreset } from '../release-presets'
import { validateTag } from '../work-tags'
import { findCoverUpload } from '../covers/uploads-under-way'
import { usePointsConfirmation } from '../covers/use-points-confirmation'
import { createNovelEditorCore } from './novel-editor-core'
import { createNovelEditorCover } from './novel-editor-cover'
import { hydrateNovelEditor } from './editor-loading'
import { createEditorStanding } from './editor-standing'
import { useEditorVisit } from './editor-visit'
import { createEditorWriting, REAL_SERVER, type EditorServer } from './editor-writing'
import { readNovelEditorDraft, updateNovelEditorDraft } from './novel-editor-draft'
import { NOVEL_EDITOR } from './novel-editor-routes'
import type { NovelEditorView } from './novel-editor-view'
import { SAMPLE_SERVER, SAMPLE_STANDING, withConflict } from './sample-server'

/** The page on which a creator edits how a story is presented, and publishes it. Call it in the page's setup. */
export function useNovelEditor() {
  const visit = useEditorVisit()
  const picker = useImagePicker()
  const core = createNovelEditorCore(visit)
  const { story, standing, work, gate, mayEdit } = core
  const points = usePointsConfirmation()
  const covers = createNovelEditorCover(core, { picker, askForPoints: points.ask })
  const { cover } = covers
  const publishState = createEditorStanding(core)
  // The server is handed over as a function because onLoad may replace it after this wiring.
  // Calling that function before the declaration of server below has run would throw.
  const writing = createEditorWriting(core, covers, { server: () => server, refresh })

  const query = { novelId: '', outlineId: '', storyId: '', visualSeed: false }
  const isAllowed = shallowRef(false)
  let server: EditorServer = REAL_SERVER

  // The upload is looked up before refresh() waits, so its promise is held even if it ends during
  // that read. If the visit ends on the way, work.loading isn't set to 'done', and the next show
  // can start again.
  async function load(): Promise<void> {
    const isCurrent = visit.capture()
    if (!(await hydrateNovelEditor(core, query))) return
    const upload = findCoverUpload(story.novelId)
    await refresh()
    if (!isCurrent()) return
    work.loading = 'done'
    if (upload) void covers.awaitUpload(upload)
  }

  /** The story may have changed while the page wasn't in front. */
  async function refresh(): Promise<void> {
    // The sample mode takes its standing from a constant and skips both the read and the search
    // for covers.
    if (query.visualSeed) return void Object.assign(standing, SAMPLE_STANDING)
    const isCurrent = visit.capture()
    const draft = await publishState.loadPublishState()
    if (draft) await covers.takeCover(draft, isCurrent)
    // This runs also when no draft came back, as long as the visit that began the refresh still
    // lasts.
    if (isCurrent()) void covers.findEarlierCover()
  }

  /** What was written on the pages for title and pen name. */
  function takeDraft(): void {
    // A draft of another story, or none, changes nothing. The revision never goes down: with the
    // story at 7, a draft at 5 leaves 7 and a draft at 9 makes it 9.
    const draft = readNovelEditorDraft()
    if (draft?.novelId !== story.novelId) return
    story.details = { ...story.details, ...draft.meta }
    story.revision = Math.max(story.revision, draft.serverVersion)
  }

  onLoad((options) => {
    const read = (key: string): string => options[key]?.trim() ?? ''
    const visualSeed = read('visualSeed') === '1'
    Object.assign(query, {
      novelId: read('novelId'),
      outlineId: read('outlineId'),
      storyId: read('storyId'),
      visualSeed,
    })
    if (visualSeed) server = SAMPLE_SERVER
    // This must follow the choice of the sample server, because it wraps whichever server has been
    // picked by then.
    if (read('conflict') === '1') server = withConflict(server)
    isAllowed.value = requireConsumerSession(withQuery(NOVEL_EDITOR, options))
  })
  onShow(() => {
    if (!isAllowed.value || work.loading === 'failed') return
    // A load that was cut off begins anew.
    if (work.loading === 'running') return void load()
    takeDraft()
    void refresh()
  })
  onHide(covers.stopWaiting)
  onUnload(covers.stopWaiting)

  // Both places are written because takeDraft() lays the draft over the details on the next show,
  // where an older tag list could undo the change.
  function changeTags(tags: readonly string[]): void {
    story.details = { ...story.details, tags }
    updateNovelEditorDraft({ tags })
  }

  // Gives a handler, so mayEdit() is asked at the moment of the tap and not during setup.
  const editOn = (page: string) => (): void => {
    if (mayEdit()) void openPage(page, { visualSeed: query.visualSeed && '1' })
  }

  const changeCover = (change: () => Promise<void>) => (): void => {
    if (query.visualSeed) showToast({ text: '演示模式不提交真实封面' })
    else void change()
  }

  // Work under way goes before the last result: while a second cover is uploaded after a drawn
  // one, the hint speaks of the upload.
  const coverHint = computed(() => {
    if (work.cover === 'generating' || cover.isAwaited) return '正在生成封面…'
    if (work.cover === 'uploading') return '正在上传封面…'
    if (cover.lastAction) return cover.lastAction === 'ai' ? '封面已生成' : '封面已上传'
    return '标准比例 3:4 · 推荐 900×1200px'
  })

  // The details are spread first, so a field named below wins over one of the same name. A gate
  // message that doesn't block publishing appears only as reviewMessage, while
  // publishBlockedMessage stays undefined.
  const view = computed<NovelEditorView>(() => {
    const { kind, publishBlocked, editsLocked, message } = gate.value
    return {
      ...story.details,
      receivedPreset: core.known.readers(),
      coverUrl: cover.url,
      coverSource: cover.source,
      coverCandidateUrl: cover.candidateUrl,
      coverHint: coverHint.value,
      candidateBusy: work.cover === 'deciding',
      generatingCover: work.cover === 'generating',
      uploadingCover: work.cover === 'uploading',
      saving: work.writing === 'saving',
      publishing: work.writing === 'publishing',
      hydrating: work.loading === 'running',
      hydrateFailed: work.loading === 'failed',
      conflict: story.hasConflict,
      editingLocked: editsLocked || story.hasConflict,
      publishBlockedMessage: publishBlocked ? message : undefined,
      titleUnfit: kind === 'profile_incomplete',
      reviewLocked: standing.isInReview,
      reviewMessage: message ?? '',
    }
  })

  return {
    view,
    isAllowed,
    picker,
    points,
    save: (): void => void writing.saveNovelMetadata(),
    publish: (): void => void writing.publishNovel(),
    editTitle: editOn('/pages/create/novel-title-edit'),
    editAuthor: editOn('/pages/create/novel-author-edit'),
    addTag(tag: string): void {
      if (!mayEdit()) return
      // The result carries either the whole new list or the message that explains the refusal, so
      // the details stay untouched on failure.
      const result = validateTag(story.details.tags, tag)
      if (result.ok) changeTags(result.tags)
      else showToast({ text: result.message })
    },
    removeTag(tag: string): void {
      if (mayEdit()) changeTags(story.details.tags.filter((other) => other !== tag))
    },
    chooseAudience: (releasePreset: ReleasePreset): void => void (story.details = { ...story.details, releasePreset }),
    uploadCover: changeCover(covers.uploadEditorCover),
    drawCover: changeCover(covers.generateEditorCover),
    confirmCover: changeCover(covers.confirmEditorCover),
    discardCover: changeCover(covers.discardEditorCover),
    reportCoverError: (): void => showScopedToast('封面图片暂时无法加载，请稍后重试', visit.isShown),
    async back(): Promise<void> {
      await goUp('/pages/create/work-progress', { visualSeed: query.visualSeed && '1' })
    },
  }
}
