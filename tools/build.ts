import { buildProduction, type BuildName } from './production-preview.ts'

const NAMES: BuildName[] = ['phone', 'web']

/** Gives whether it worked. */
async function build(name: BuildName): Promise<boolean> {
  const startedAt = performance.now()
  const folder = `dist/${name}`
  try {
    await buildProduction(name, folder)
    console.log(`✓ ${folder} (${((performance.now() - startedAt) / 1000).toFixed(1)} s)`)
    return true
  } catch (error) {
    console.log(`✗ ${folder}\n${error instanceof Error ? error.message : String(error)}`)
    return false
  }
}

const outcomes = await Promise.all(NAMES.map(build))
process.exit(outcomes.every(Boolean) ? 0 : 1)
