/*
 * Provides preview props for the novel reading screen. A reader session is resolved and given a
 * theme, then placed in one page object with the chapter text, preferences and button flags. The
 * states copy that page and change little, so text and error can be varied separately.
 */
import { DEFAULT_READER_PREFS } from '@/features/consume/reader/reader-prefs'
import { resolveReaderSession, withSessionTheme } from '@/features/consume/reader/reader-session'
import { SAMPLE_CHAPTERS } from '../../reader/sample-chapters'
import { sampleOf } from '../screen-sample'

const FAILED = '章节读取失败，请检查网络'

/**
 * The session is resolved first because withSessionTheme takes a session. The own-manuscript state
 * applies the function again, to this day session, to get the night version.
 */
const session = withSessionTheme(
  resolveReaderSession({ novelId: 'sample-story', title: '末班轮渡', chapterTitle: '第一章 三号泊位' }),
  'day',
)
/**
 * canPrev is false and canNext true, as suits a first chapter. If the sample chapters were empty,
 * paragraphs would fall back to an empty array and the full state would match the empty one.
 */
const page = {
  session,
  loadError: '',
  overlayOpen: false,
  visualSeed: false,
  wished: true,
  wishBusy: false,
  favorited: false,
  favoriteBusy: false,
  adoptAvailable: false,
  adopting: false,
  paragraphs: SAMPLE_CHAPTERS[0]?.paragraphs ?? [],
  bodyRenderRevision: 1,
  emptyReason: '',
  canPrev: false,
  canNext: true,
  chromeOpen: true,
  prefs: DEFAULT_READER_PREFS,
}

/**
 * loadError alone does not mean a blank page: the half-read state keeps the paragraphs beside the
 * error, while the failed state removes them.
 */
export default {
  NovelReadContentScreen: sampleOf(() => import('@/features/consume/reader/screen/NovelReadContentScreen.vue'), {
    route: 'pages/consume/novel-read-content',
    shell: {
      insetTop: 'immersive',
      style: { '--reader-inset': 'calc(20 * var(--u))', '--reader-safe-top': 'var(--lumo-safe-top)' },
    },
    states: {
      full: page,
      'own manuscript': { ...page, session: withSessionTheme(session, 'night'), adoptAvailable: true },
      settings: { ...page, settingsOpen: true },
      'half read': { ...page, loadError: FAILED },
      loading: { ...page, paragraphs: [], openPending: true },
      failed: { ...page, paragraphs: [], loadError: FAILED },
      'format error': { ...page, contentState: 'format_error' },
      empty: { ...page, paragraphs: [] },
    },
  }),
}
