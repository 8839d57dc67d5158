import { CREATE_TAB } from '@/lib/routes/root-tabs'
import { relaunchPage } from '@/platform/page-host'
import { fetchTestScenario, fetchTestScenarioCapability } from '../../test-scenarios/scenario-calls'
import { clearScenarioSelection, readScenarioSelection } from '../../test-scenarios/scenario-selection'
import { testScenarioState } from '../../test-scenarios/test-scenario-state'
import { readLoginUserId, type Visit } from '../visit/visit'

const OF_OTHER_ACCOUNT = '测试场景属于另一个账号，请先切换回原账号或退出测试场景。'
const UNAVAILABLE = '测试场景当前不可用，请返回测试入口重试。'
const UNUSABLE = '测试批次不可用，请返回测试入口重新选择。'

interface ScenarioParts {
  /** The page turns to a test batch, or away from one. */
  onTurn(): void
  fail(text: string): void
}

/** Lets testers work on a batch that the server has prepared, in place of a chat. */
export function createScenarioMode(visit: Visit, { onTurn, fail }: ScenarioParts) {
  let running: { key: string; result: Promise<boolean> } | undefined

  async function readBatch(batchId: string): Promise<boolean> {
    try {
      return (await fetchTestScenario(batchId)).phase !== 'cleaned'
    } catch {
      return false
    }
  }

  /** What keeps the batch from being worked on; empty when nothing does. */
  async function findObstacle(batchId: string, isCurrent: () => boolean): Promise<string> {
    if (!(await fetchTestScenarioCapability())) return UNAVAILABLE
    return isCurrent() && (await readBatch(batchId)) ? '' : UNUSABLE
  }

  /** True when the page may begin. */
  async function checkTestScenario(): Promise<boolean> {
    const selection = readScenarioSelection()
    if (!selection) {
      if (testScenarioState.active) leave()
      return true
    }
    const { ownerId, batchId } = selection
    testScenarioState.setBlocked(ownerId, batchId)
    onTurn()
    const isCurrent = visit.captureVisit()
    const isOwn = readLoginUserId() === ownerId
    const obstacle = isOwn ? await findObstacle(batchId, isCurrent) : OF_OTHER_ACCOUNT
    if (!isCurrent()) return false
    if (obstacle) fail(obstacle)
    else testScenarioState.setScenario(ownerId, batchId)
    return !obstacle
  }

  function leave(): void {
    testScenarioState.clear()
    onTurn()
  }

  return {
    /** Calls during a check of the same selection share its answer. */
    resolveTestScenarioOnce(): Promise<boolean> {
      const key = JSON.stringify([visit.activity.epoch, readLoginUserId(), readScenarioSelection()])
      if (running?.key === key) return running.result
      const own = { key, result: checkTestScenario() }
      running = own
      void own.result.finally(() => {
        if (running === own) running = undefined
      })
      return own.result
    },
    exitTestScenario(): void {
      clearScenarioSelection()
      visit.activity.unload()
      testScenarioState.clear()
      void relaunchPage(CREATE_TAB)
    },
  }
}
