import { onTestFinished } from 'vitest'
import type { BuildName } from '../../tools/production-preview'
import { startDevelopmentServer } from './development-server'

/** For a test that needs other settings than `developmentOrigin` has. Gives its origin, and ends with the test. */
export async function startOwnServer(mode: BuildName): Promise<string> {
  const { origin, close } = await startDevelopmentServer(mode)
  onTestFinished(close)
  return origin
}
