/*
 * Measures the rows named on the command line, or all of them when none is named, one after
 * another on one shared stage. Each prints a line with its outcome. The exit code is 1 if a name
 * is unknown or a row exceeds its limit, throws or runs out of time.
 */
import { ROWS, type Row } from './rows'
import { openStage, type Stage } from './stage'

/** Gives whether the row stayed within its limit. */
async function run(name: string, row: Row, stage: Stage): Promise<boolean> {
  const { says, limit, unit = '', seconds } = row
  let timer: ReturnType<typeof setTimeout> | undefined
  const tooLong = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(`did not end within ${seconds} s`)), seconds * 1000)
  })
  try {
    const value = await Promise.race([row.measure(stage), tooLong])
    const isWithin = value <= limit
    console.log(`${isWithin ? '✓' : '✗'} ${says}: ${value.toFixed(2)}${unit} (limit ${limit}${unit}) · ${name}`)
    return isWithin
  } catch (error) {
    console.log(`✗ ${says}: ${error instanceof Error ? error.message : String(error)} · ${name}`)
    return false
  } finally {
    clearTimeout(timer)
    // Losing the race doesn't stop `measure`, so its browsers are taken away here before the next
    // row begins.
    await stage.closeBrowsers()
  }
}

// The name follows that of the script which `tools/run.mjs` runs.
const names = process.argv.slice(3)
const unknown = names.filter((name) => !(name in ROWS))
if (unknown.length > 0) {
  console.log(`There is no row ${unknown.join(', ')}. These are there:\n${Object.keys(ROWS).join('\n')}`)
  process.exit(1)
}
const stage = await openStage()
let hasPassed = true
for (const [name, row] of Object.entries(ROWS)) {
  // `run` stands before `&&`, so a failed row doesn't keep later ones from being measured.
  if (names.length === 0 || names.includes(name)) hasPassed = (await run(name, row, stage)) && hasPassed
}
await stage.close()
process.exit(hasPassed ? 0 : 1)
