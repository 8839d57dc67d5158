import { shallowReactive } from 'vue'
import { requireConsumerSession } from '@/features/account/session-guard'
import { fetchTestScenarioCapability } from '@/features/create/test-scenarios/scenario-calls'
import { whileSame } from '@/lib/while-same'
import { goBackOrSwitchTab, onBackRequest, onHide, onShow, onUnload } from '@/platform/page-host'
import { INSPECTOR_ROUTES, type InspectorFilter, type PageInspectorRoute } from './inspector-routes'
import { fetchInspectorSamples, sampleFitsPage, type InspectorSample, type SampleKind } from './inspector-samples'
import type { ParameterValues } from './inspector-url'
import type { LabScene } from './lab-scenes'
import { currentTesterId, INSPECTOR_ROUTE, LAB_ROUTE } from './tester'
import { visitPage } from './visit-page'

const NOTHING_FITS = '当前账号暂无匹配本页参数的数据（检票大厅需要本人票券）。可手动填写，或先从业务入口准备数据。'

interface SavedInspector {
  owner: string
  tab: InspectorFilter
  search: string
  route: string
  values: ParameterValues
  /** How far the list and the chosen page were scrolled: each check of the access takes them away for a moment. */
  listTop: number
  pageTop: number
}

const emptySaved = (owner = ''): SavedInspector => ({
  owner,
  tab: 'home',
  search: '',
  route: '',
  values: {},
  listTop: 0,
  pageTop: 0,
})

/** Outlives the page, which is closed whenever an opened page leads to another tab. */
let saved = emptySaved()

interface InspectorState {
  access: 'checking' | 'refused' | 'granted'
  filter: InspectorFilter
  search: string
  selected: PageInspectorRoute | null
  /** In the order of the query. */
  values: ParameterValues
  extraKey: string
  samples: readonly InspectorSample[]
  isLoadingSamples: boolean
  message: string
  isOpening: boolean
}

const NOTHING_SELECTED = { selected: null, values: {}, samples: [], message: '', extraKey: '' }

/** Which pages there are, and what the chosen one is opened with. */
export function usePageInspector() {
  const state = shallowReactive<InspectorState>({
    ...NOTHING_SELECTED,
    access: 'checking',
    filter: saved.tab,
    search: saved.search,
    isLoadingSamples: false,
    isOpening: false,
  })
  let owner = ''
  // What was begun before one of these has changed is dropped.
  const rounds = { check: 0, load: 0, opening: 0 }
  const captureCheck = () =>
    whileSame(
      () => rounds.check,
      () => owner === currentTesterId(),
    )

  onShow(() => void verifyAccess())
  onHide(suspend)
  onUnload(suspend)
  onBackRequest((origin) => origin === 'user' && closePage())

  async function verifyAccess(): Promise<void> {
    rounds.check += 1
    state.access = 'checking'
    if (!requireConsumerSession(`/${INSPECTOR_ROUTE}`)) return refuse()
    owner = currentTesterId()
    if (saved.owner !== owner) {
      saved = emptySaved(owner)
      Object.assign(state, NOTHING_SELECTED, { filter: saved.tab, search: saved.search })
    }
    const isCurrent = captureCheck()
    const isAllowed = await fetchTestScenarioCapability()
    if (!isCurrent()) return
    if (!isAllowed) return refuse()
    const selected = INSPECTOR_ROUTES.find(({ route }) => route === saved.route) ?? null
    Object.assign(state, { access: 'granted', selected, values: saved.values })
  }

  /** What was chosen and filled in comes back with the access. */
  function refuse(): void {
    save()
    Object.assign(state, NOTHING_SELECTED, { access: 'refused' })
  }

  /** Only what a tester with access sees is worth keeping: a refusal empties the page. */
  function save(): void {
    if (state.access !== 'granted' || !owner || owner !== currentTesterId()) return
    const { filter: tab, search, selected, values } = state
    saved = { ...saved, tab, search, route: selected?.route ?? '', values }
  }

  /** The page stays as it is until it is shown again, since it can be seen while another one slides over it. */
  function suspend(): void {
    save()
    rounds.check += 1
    stopWork()
  }

  function stopWork(): void {
    rounds.load += 1
    rounds.opening += 1
    state.isOpening = false
    state.isLoadingSamples = false
  }

  function select(page: PageInspectorRoute): void {
    stopWork()
    Object.assign(state, NOTHING_SELECTED, { selected: page })
    saved.pageTop = 0
  }

  /** Back to the list. False when it is there already. */
  function closePage(): boolean {
    stopWork()
    if (!state.selected) return false
    // A check that is under way would choose it again.
    saved.route = ''
    Object.assign(state, { selected: null, samples: [], message: '' })
    return true
  }

  function back(): void {
    if (!closePage()) void goBackOrSwitchTab('/pages/me/mine-home')
  }

  /** While the access is checked there is nothing to scroll. */
  function keepPlace(topPx: number): void {
    if (state.access === 'granted') saved[state.selected ? 'pageTop' : 'listTop'] = topPx
  }

  async function loadSamples(kind: SampleKind): Promise<void> {
    const page = state.selected
    if (!page) return
    rounds.load += 1
    const isCurrent = whileSame(captureCheck(), () => rounds.load)
    Object.assign(state, { isLoadingSamples: true, message: '', samples: [] })
    try {
      const samples = await fetchInspectorSamples(kind)
      if (!isCurrent()) return
      state.samples = samples.filter((sample) => sampleFitsPage(sample, page))
      if (state.samples.length === 0) state.message = NOTHING_FITS
    } catch (error) {
      if (isCurrent()) state.message = messageOf(error, '读取失败，请重试')
    }
    if (isCurrent()) state.isLoadingSamples = false
  }

  function chooseSample({ values }: InspectorSample): void {
    const keys = state.selected?.parameters ?? []
    state.values = Object.fromEntries(Object.entries(values).filter(([key]) => keys.includes(key)))
    Object.assign(state, { samples: [], message: '' })
  }

  function addParameter(): void {
    const key = state.extraKey.trim()
    if (!/^[a-z]\w*$/i.test(key)) {
      state.message = '请输入参数名，例如 premiereId'
      return
    }
    state.values = { ...state.values, [key]: '' }
    Object.assign(state, { extraKey: '', message: '' })
  }

  async function open(): Promise<void> {
    const page = state.selected
    if (!page || state.access !== 'granted' || state.isOpening) return
    const { values } = state
    rounds.opening += 1
    const isCurrent = whileSame(captureCheck(), () => rounds.opening)
    Object.assign(state, { isOpening: true, message: '' })
    const isAllowed = await fetchTestScenarioCapability()
    if (!isCurrent()) return
    state.isOpening = false
    if (!isAllowed) return refuse()
    const message = await visitPage(page.route, values)
    if (isCurrent()) state.message = message
  }

  function openLabScene(scene: LabScene): void {
    const lab = INSPECTOR_ROUTES.find(({ route }) => route === LAB_ROUTE)
    if (!lab) return
    select(lab)
    state.values = { scene }
    void open()
  }

  return {
    state: state as Readonly<InspectorState>,
    verifyAccess,
    setFilter: (filter: InspectorFilter) => void (state.filter = filter),
    setSearch: (text: string) => void (state.search = text),
    setValue: (key: string, value: string) => void (state.values = { ...state.values, [key]: value }),
    setExtraKey: (text: string) => void (state.extraKey = text),
    clearValues: () => void (state.values = {}),
    keepPlace,
    readPlace: (): number => saved[state.selected ? 'pageTop' : 'listTop'],
    select,
    back,
    loadSamples,
    chooseSample,
    addParameter,
    open,
    openLabScene,
  }
}

function messageOf(error: unknown, otherwise: string): string {
  return (error instanceof Error && error.message) || otherwise
}
