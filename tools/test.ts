import { spawn } from 'node:child_process'
import { mkdir, readFile, rm } from 'node:fs/promises'

interface Step {
  name: string
  command: string
  /** Where the step writes its results when it runs tests. */
  report?: string
  /** Runs when all others are done: a browser that plays videos can't keep time on a busy machine. */
  isAlone?: true
}

interface Outcome {
  passed: number
  failed: number
  output: string
}

const CODE = 'src service dev tests tools bench'

const STEPS: Step[] = [
  { name: 'types', command: 'vue-tsc --noEmit' },
  { name: 'lint', command: 'oxlint --type-aware --deny-warnings' },
  { name: 'promises in components', command: 'node tools/run.mjs tools/lint-vue-scripts.ts' },
  { name: 'templates', command: 'eslint . --max-warnings 0 --cache --cache-location .cache/eslint' },
  { name: 'format', command: 'oxfmt --check' },
  { name: 'imports', command: `depcruise --config .dependency-cruiser.js ${CODE}` },
  { name: 'unit tests', command: 'vitest run', report: '.cache/unit-tests.json' },
  {
    name: 'production builds and browser tests',
    command: 'vitest run --config tests/vitest.config.ts',
    report: '.cache/browser-tests.json',
    isAlone: true,
  },
]

/** A step that isn't a test run counts only when it fails: as one failure. */
async function run(step: Step): Promise<Outcome> {
  const startedAt = performance.now()
  if (step.report) await rm(step.report, { force: true })
  const { isOk, output } = await execute(step)
  const { passed, failed } = step.report ? await readReport(step.report) : { passed: 0, failed: 0 }
  const outcome = { passed, failed: isOk ? failed : Math.max(failed, 1), output }
  const seconds = ((performance.now() - startedAt) / 1000).toFixed(1)
  const tests = passed ? `, ${passed} passed` : ''
  console.log(`${outcome.failed ? '✗' : '✓'} ${step.name} (${seconds} s${tests})`)
  return outcome
}

function execute({ command, report }: Step): Promise<{ isOk: boolean; output: string }> {
  const reporting = report ? ` --reporter=default --reporter=json --outputFile.json=${report}` : ''
  const colors = process.stdout.isTTY ? { FORCE_COLOR: '1' } : { NO_COLOR: '1' }
  // The type checker holds the whole app in memory.
  const env = { ...process.env, ...colors, NODE_OPTIONS: '--max-old-space-size=8192' }
  const child = spawn(command + reporting, { env, shell: true, stdio: ['ignore', 'pipe', 'pipe'] })
  let output = ''
  for (const stream of [child.stdout, child.stderr]) stream.on('data', (text) => (output += text))
  return new Promise((resolve) => {
    child.on('error', (error) => resolve({ isOk: false, output: String(error) }))
    child.on('close', (code) => resolve({ isOk: code === 0, output }))
  })
}

async function readReport(file: string): Promise<{ passed: number; failed: number }> {
  try {
    const report = JSON.parse(await readFile(file, 'utf8')) as { numPassedTests: number; numFailedTests: number }
    return { passed: report.numPassedTests, failed: report.numFailedTests }
  } catch {
    return { passed: 0, failed: 1 }
  }
}

// `npm run check` leaves out the tests. The word follows the name of the script which `tools/run.mjs` runs.
const isCheck = process.argv[3] === 'check'
const steps = isCheck ? STEPS.filter(({ report }) => !report) : STEPS

await mkdir('.cache', { recursive: true })
const outcomes = await Promise.all(steps.filter(({ isAlone }) => !isAlone).map(run))
for (const step of steps.filter(({ isAlone }) => isAlone)) outcomes.push(await run(step))
for (const { failed, output } of outcomes) if (failed) console.log(`\n${output.trim()}`)
const sum = (key: 'passed' | 'failed'): number => outcomes.reduce((total, outcome) => total + outcome[key], 0)
if (!isCheck) console.log(`\n${sum('passed')} passed, ${sum('failed')} failed`)
process.exit(sum('failed') ? 1 : 0)
