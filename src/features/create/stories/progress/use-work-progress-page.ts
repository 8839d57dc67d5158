/*
 * Holds the state of the page that follows one story, and the navigation behind its buttons.
 * `begin` stores the query, the first show starts `load`, and a story that is found leads on to
 * `readReview`, which fills `reviewState` separately so that the progress needn't wait for it.
 * Answers are checked against the current visit before they touch the state. The trailer and a
 * first production order go through `withVersion`, which has to resolve a version of the text
 * before there is a route to open.
 */
import { computed, shallowRef } from 'vue'
import { usePageVisit } from '@/features/account/page-visit'
import { promoCreationRouteWithKey } from '@/features/consume/detail/work-routes'
import { openWorkPicker } from '@/features/launch/open-work-picker'
import { productionOrderUrl } from '@/features/wallet/production/story-production'
import { useStoryFilms } from '@/features/wallet/production/use-story-films'
import { chineseTextOr } from '@/lib/chinese-text'
import { showToast } from '@/platform/messages'
import { goUp, onShow, openPage } from '@/platform/page-host'
import { novelEditorRoute } from '../../publishing/novel-editor/novel-editor-routes'
import { productionPurchaseUrl } from '../../works/production-source'
import { createStoryInboxApi } from '../inbox/story-inbox-api'
import { fetchNovelProgress } from '../novel/novel-client'
import type { NovelProgress } from '../novel/novel-records'
import { useProductionVersion } from './production-version'

/**
 * 'error' is a network or decoding failure, 'unknown' another refusal, and 'empty' an answer whose
 * id or title is blank.
 */
type WorkProgressView =
  | { kind: 'loading' }
  | { kind: 'ready'; progress: NovelProgress }
  | { kind: 'error' | 'unknown' | 'empty'; message: string }

const OUTLINES = '/pages/create/outlines'

/** The page that follows a story from its text to its premiere. Call it in the page's setup. */
export function useWorkProgressPage(isAdmitted: () => boolean) {
  // Not reactive: `begin` writes into it, and the next `load` reads it.
  const source = { novelId: '', visualSeed: false }
  const view = shallowRef<WorkProgressView>({ kind: 'loading' })
  const visit = usePageVisit()
  // With `visit.capture` it can tell that the page was left, and then doesn't navigate on a late
  // answer.
  const version = useProductionVersion(visit.capture)
  const filmOf = useStoryFilms(isAdmitted)
  // `shownNovelId` is declared further down. That works because a computed value is evaluated on
  // first read, so nothing may read `film.value` before the setup gets there.
  const film = computed(() => filmOf(shownNovelId(), null))
  /** Null until it is read. */
  const reviewState = shallowRef<string | null>(null)
  const resolving = shallowRef<'open-trailer' | 'open-production' | null>(null)

  async function load(): Promise<void> {
    const isCurrent = visit.begin()
    view.value = { kind: 'loading' }
    const result = await fetchNovelProgress(source)
    if (!isCurrent()) return
    if (!result.ok) {
      const kind = ['network', 'decode'].includes(result.kind) ? 'error' : 'unknown'
      view.value = { kind, message: chineseTextOr(result.message, '作品进度未知') }
      return
    }
    const { novelId, title } = result.data
    const isThere = Boolean(novelId.trim() && title.trim())
    view.value = isThere ? { kind: 'ready', progress: result.data } : { kind: 'empty', message: '暂无作品进度' }
    // Must follow the assignment to `view`, from which `readReview` takes the id.
    if (isThere) void readReview()
  }

  /** Its teller comes from where it was submitted, perhaps without having heard whether that has arrived. */
  async function readReview(): Promise<void> {
    const isCurrent = visit.capture()
    const review = await createStoryInboxApi().getConfirmation(shownNovelId())
    if (!isCurrent()) return
    // '' means that it was read and there is no review. A failed read turns just null into '', so
    // a known 'rejected' survives it, while a first failure still replaces the blank caption by
    // the request to submit.
    if (review.ok) reviewState.value = review.data.reviewState ?? ''
    else reviewState.value ??= ''
  }

  // A load that was cut short starts again, and a ready page refreshes its review alone. After a
  // failure, nothing is retried here.
  onShow(() => {
    if (isAdmitted() && view.value.kind === 'loading') void load()
    else if (view.value.kind === 'ready') void readReview()
  })

  const shownNovelId = (): string => (view.value.kind === 'ready' ? view.value.progress.novelId : '')

  async function withVersion(
    intent: 'open-trailer' | 'open-production',
    routeOf: (novelId: string, versionId: string) => string | null,
  ): Promise<void> {
    // Taken before waiting, so the route belongs to the story that was shown at the tap.
    const novelId = shownNovelId()
    // A second tap ends here, before it could overwrite `resolving` with its own intent or clear
    // it too early.
    if (version.isResolving.value) return
    resolving.value = intent
    await version.resolve(novelId, (versionId) => {
      const route = routeOf(novelId, versionId)
      // A null route means that there is nothing to open.
      if (route) void openPage(route)
    })
    resolving.value = null
  }

  return {
    view,
    resolving,
    film,
    reviewState,
    load,
    begin(query: Readonly<Record<string, string>>): void {
      source.novelId = query.novelId?.trim() ?? ''
      source.visualSeed = query.visualSeed === '1'
    },
    async back(): Promise<void> {
      await goUp(OUTLINES)
    },
    editNovel: () => void openPage(novelEditorRoute(shownNovelId(), source.visualSeed)),
    openTrailer: () =>
      withVersion('open-trailer', (workId, versionId) =>
        promoCreationRouteWithKey({ workId, versionId, origin: 'create' }),
      ),
    async openProduction(): Promise<void> {
      // A story with a film goes straight to its order and needs no version.
      if (film.value) await openPage(productionOrderUrl(film.value.orderId))
      else {
        await withVersion('open-production', (_id, confirmedVersionId) => productionPurchaseUrl({ confirmedVersionId }))
      }
    },
    openPc: () => showToast({ text: '请前往 PC 创作站继续编辑' }),
    read: () => void openPage('/pages/consume/novel-read-content', { novelId: shownNovelId() }),
    /** There the author picks the story and its video. */
    invite: () => void openPage('/pages/cast/role-invite'),
    openPremieres: () => void openWorkPicker(),
  }
}
