import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import { getAccountState } from '@/features/account/account-state'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { chineseTextOr } from '@/lib/chinese-text'
import { fetchNovelReleaseDetail } from '../content/fetch-novel-release-detail'
import { loadNovelDetail, type NovelDetailOutcome, type NovelDetailSnapshot } from '../content/load-novel-detail'
import type { NovelReleaseDetail } from '../content/novel-release-detail'
import type { PublicContentCard } from '../content/public-content-card'
import type { NovelInteraction } from './novel-display-values'

interface StoryDetail {
  card: PublicContentCard | null
  /** The card's own; "empty" or "unavailable" without one. */
  availability: string
  detail: NovelReleaseDetail | null
  /** What the phone remembers of the story. */
  snapshot: Partial<NovelDetailSnapshot>
  interaction: NovelInteraction
  /** "guest": the server told no state because nobody is signed in. */
  interactionState: 'ready' | 'guest' | 'unknown'
  message: string
}

const NOTHING: StoryDetail = {
  card: null,
  availability: 'empty',
  detail: null,
  snapshot: {},
  interaction: { wished: false, favorited: false, wishCount: 0 },
  interactionState: 'unknown',
  message: '',
}
const GONE = ['unavailable', 'private', 'deleted']

export interface StorySource {
  releaseId: string
  /** Comes with a shared link. */
  shareToken: string
}

/** One story, from the first glimpse of it to the server's answer. It ends with the scope that it is made in. */
export function useStoryDetail(source: () => StorySource) {
  const story = shallowRef(NOTHING)
  const isLoading = ref(false)
  const creatorEdition = ref<NovelReleaseDetail['creatorEdition']>()
  let isRefreshOwed = false
  /** Only the newest load counts. */
  let loads = 0
  let isOver = false

  const phase = computed(() => {
    const { card, availability, message } = story.value
    if (card && availability === 'available') return 'ready'
    if (isLoading.value) return 'loading'
    return (availability === 'empty' && !message) || GONE.includes(availability) ? 'empty' : 'error'
  })

  const change = (changes: Partial<StoryDetail>): void => void (story.value = { ...story.value, ...changes })
  const showCard = (card: PublicContentCard): void => change(faceOf(card))

  /** A quiet load leaves what is shown alone until the server has answered, and says nothing when it fails. */
  async function load({ quiet = false } = {}): Promise<void> {
    const { releaseId, shareToken } = source()
    if (!releaseId || isLoading.value || isOver) return
    const isQuiet = quiet && phase.value === 'ready'
    const own = ++loads
    const isSameSession = captureSessionCurrency()
    const isCurrent = (): boolean => own === loads && isSameSession()
    isLoading.value = true
    const outcome = await loadNovelDetail({
      releaseId,
      fetchDetail: (id) => fetchNovelReleaseDetail(id, shareToken),
      paintStatic: (snapshot) => !isQuiet && isCurrent() && change({ snapshot, ...faceOf(snapshot.card) }),
    }).catch(() => undefined)
    if (!isCurrent()) return
    isLoading.value = false
    if (outcome?.kind === 'network') showDetail(outcome.detail)
    else if (!isQuiet || outcome?.kind === 'unavailable') explain(outcome)
    if (isRefreshOwed) refresh()
  }

  function showDetail(detail: NovelReleaseDetail): void {
    const { viewer, wishCount } = detail.engagement
    const isSignedIn = getAccountState().getMode() === 'authenticated'
    creatorEdition.value = isSignedIn ? detail.creatorEdition : undefined
    change({
      detail,
      ...faceOf(detail.card),
      interaction: { wished: false, favorited: false, ...viewer, wishCount },
      interactionState: viewer ? 'ready' : 'guest',
      message: '',
    })
  }

  /** The client's own words are for engineers. */
  function explain(outcome?: Exclude<NovelDetailOutcome, { kind: 'network' }>): void {
    const told = chineseTextOr(outcome?.message, '')
    if (outcome?.kind !== 'unavailable') {
      return change({ interactionState: 'unknown', message: told || '详情暂时无法加载，请重试' })
    }
    creatorEdition.value = undefined
    story.value = { ...NOTHING, availability: 'unavailable', message: told }
  }

  /** Several wishes for new counts become one load. */
  function refresh(): void {
    isRefreshOwed = isLoading.value
    if (!isRefreshOwed) void load({ quiet: true })
  }

  /** Drops what is on its way. */
  function stop(): void {
    loads += 1
    isLoading.value = isRefreshOwed = false
  }

  onScopeDispose(() => {
    isOver = true
    stop()
  })

  return {
    story,
    phase,
    isLoading,
    creatorEdition,
    change,
    showCard,
    load,
    refresh,
    /** Instead of what is on its way. */
    reload(): void {
      stop()
      void load({ quiet: true })
    },
    clear(): void {
      stop()
      creatorEdition.value = undefined
      story.value = NOTHING
    },
  }
}

const faceOf = (card: PublicContentCard) => ({ card, availability: card.availability })
