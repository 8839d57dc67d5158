/*
 * Keeps the list of test batches, the chosen one, and the orders that create, generate and hide
 * them. `show` has to come first: it takes the owner from the login, and without an owner the
 * orders do nothing. Orders pass through `run`, one at a time, while polling calls `load` beside
 * it as long as a batch is running. An answer counts only if the visit, the owner and the login
 * are still those of its start.
 */
import { computed, shallowRef } from 'vue'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { chineseTextOr } from '@/lib/chinese-text'
import { showToast } from '@/platform/messages'
import { usePolling } from '../tab/story/use-polling'
import {
  createTestScenario,
  generateTestScenario,
  hideTestScenario,
  listTestScenarios,
  newScenarioRequestId,
  type TestScenarioBatch,
  type TestScenarioKind,
} from './scenario-calls'
import { clearScenarioSelection, readScenarioSelection, saveScenarioSelection } from './scenario-selection'

const POLL_PAUSE_MS = 2000
const UNREADABLE = '测试场景暂时无法读取'
const CREATED: Record<TestScenarioKind, string> = { success: '成功场景已创建', fail_once: '失败一次场景已创建' }

const readUserId = (): string => getConsumerLoginIdentity()?.userId.trim() ?? ''
const messageOf = (failure: unknown, fallback: string): string =>
  chineseTextOr(failure instanceof Error ? failure.message : '', fallback)

/** The test batches of the signed-in person. Answers that come after the page was left are dropped. */
export function useScenarioBatches() {
  /** Empty while the page may show nothing. */
  const ownerId = shallowRef('')
  const isShown = shallowRef(false)
  const isEnabled = shallowRef(false)
  const isBusy = shallowRef(false)
  const error = shallowRef('')
  // Replaced as a whole with each list; a change inside the array would go unnoticed by a shallow
  // ref.
  const all = shallowRef<readonly TestScenarioBatch[]>([])
  const selectedId = shallowRef('')
  let visit = 0
  // Polling and an order can load at the same time. The number lets the load that started last
  // win, whichever answer comes first.
  let latestLoad = 0
  /** An order that failed keeps its id, so that a second try makes no second batch. */
  let order: { kind: TestScenarioKind; requestId: string } | undefined

  // A selected batch that turns "cleaned" drops out here, so the next load unselects it as well.
  const batches = computed(() => all.value.filter(({ phase }) => phase !== 'cleaned'))
  const isSelectionListed = computed(() => batches.value.some(({ batchId }) => batchId === selectedId.value))

  // Compares the login too, because a person can sign out or change accounts without the page
  // being left. With an empty owner the check is false from the start.
  function capture(): () => boolean {
    const [own, owner] = [visit, ownerId.value]
    return () => own === visit && owner !== '' && ownerId.value === owner && readUserId() === owner
  }

  async function load(): Promise<void> {
    const own = (latestLoad += 1)
    const isSameVisit = capture()
    const isCurrent = (): boolean => own === latestLoad && isSameVisit()
    error.value = ''
    try {
      const listed = await listTestScenarios(isCurrent)
      if (!listed || !isCurrent()) return
      isEnabled.value = listed.enabled
      // Where scenarios are switched off, the earlier list and selection stay untouched: no list
      // came that could disprove them.
      if (!listed.enabled) return
      all.value = listed.batches
      // Has to follow the new list, from which `isSelectionListed` is derived.
      if (selectedId.value && !isSelectionListed.value) unselect(selectedId.value)
    } catch (failure) {
      // The failure ends here as the page's error text, so an order that calls `load` still counts
      // as done.
      if (isCurrent()) error.value = messageOf(failure, UNREADABLE)
    }
  }
  usePolling({
    pauseMs: POLL_PAUSE_MS,
    isNeeded: () => isShown.value && isEnabled.value && batches.value.some(({ phase }) => phase === 'running'),
    read: load,
  })

  function select(batchId: string): void {
    // If the login has changed since `show`, the choice would be stored under the wrong person.
    if (!ownerId.value || readUserId() !== ownerId.value) return
    selectedId.value = batchId
    saveScenarioSelection({ ownerId: ownerId.value, batchId })
  }
  function unselect(batchId: string): void {
    if (selectedId.value === batchId) selectedId.value = ''
    clearScenarioSelection(batchId)
  }

  /** One thing at a time. The work gives what is said at its end. */
  async function run(work: (isCurrent: () => boolean) => Promise<string | void>, fallback = UNREADABLE): Promise<void> {
    // A second order is dropped, not queued.
    if (isBusy.value || !ownerId.value) return
    const isCurrent = capture()
    isBusy.value = true
    try {
      const text = await work(isCurrent)
      if (text && isCurrent()) showToast({ text })
    } catch (failure) {
      if (isCurrent()) showToast({ text: messageOf(failure, fallback) })
    } finally {
      // Work from an earlier visit must not free the page while a newer visit's work is running.
      // `show` resets the flag for that reason.
      if (isCurrent()) isBusy.value = false
    }
  }

  /** What is listed stays in sight while the page moves away. */
  function leave(): void {
    visit += 1
    isShown.value = false
  }

  return {
    isEnabled,
    isBusy,
    error,
    batches,
    selectedId,
    isSelectionListed,
    select,
    leave,
    isAllowed: computed(() => ownerId.value !== ''),
    refuse(): void {
      leave()
      ownerId.value = ''
    },
    show(): void {
      // Makes answers of the previous visit stale. The flag must then be lowered and the owner set
      // before `run`, which would otherwise return at once.
      leave()
      isBusy.value = false
      const userId = readUserId()
      // The same person sees the old list until the new one arrives; another person must not.
      if (userId !== ownerId.value) all.value = []
      ownerId.value = userId
      isShown.value = true
      selectedId.value = readScenarioSelection(ownerId.value)?.batchId ?? ''
      void run(load)
    },
    reload: (): Promise<void> => run(load),
    create: (kind: TestScenarioKind): Promise<void> =>
      run(async (isCurrent) => {
        // If a "success" order with id "r1" fails, the next "success" order sends "r1" again,
        // while "fail_once" gets a new id.
        if (order?.kind !== kind) order = { kind, requestId: newScenarioRequestId() }
        const { batchId } = await createTestScenario(order.requestId, kind)
        if (!isCurrent()) return
        // Forgotten only once the server has answered, so that the next order of this kind makes a
        // new batch.
        order = undefined
        select(batchId)
        await load()
        return CREATED[kind]
      }, '创建测试批次失败'),
    generate: (batchId: string): Promise<void> =>
      run(async (isCurrent) => {
        // Chosen before the request, so the batch stays selected even if the generation can't be
        // started.
        select(batchId)
        await generateTestScenario(batchId)
        if (isCurrent()) await load()
        return '已开始测试生成，可返回创作页查看'
      }, '启动测试生成失败'),
    hide: (batchId: string): Promise<void> =>
      run(async (isCurrent) => {
        await hideTestScenario(batchId)
        // After the page was left, the stored selection stays; the next visit's load drops it if
        // the batch is no longer listed.
        if (!isCurrent()) return
        unselect(batchId)
        await load()
        return '测试批次已隐藏'
      }, '清理测试批次失败'),
  }
}
