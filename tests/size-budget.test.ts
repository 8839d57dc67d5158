import { expect, it } from 'vitest'
import { measureFirstScripts } from '../bench/first-scripts'
import { LIMITS } from '../bench/limits'
import { openContext, originOf } from './support/app'

it.each(['phone', 'web'] as const)('loads little before the first page of the %s build', async (build) => {
  const kilobytes = await measureFirstScripts(await openContext(), originOf(build))
  expect(kilobytes).toBeGreaterThan(0)
  expect(kilobytes).toBeLessThanOrEqual(LIMITS.firstScriptKilobytes)
})
