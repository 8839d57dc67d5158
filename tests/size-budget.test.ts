import { expect, it } from 'vitest'
import { WELCOMED_TODAY } from '../bench/first-page'
import { measureFirstScripts } from '../bench/first-scripts'
import { LIMITS } from '../bench/limits'
import { openContext, originOf } from './support/app'

it.each([
  ['phone', 'page', LIMITS.firstPageKilobytes],
  ['phone', 'video', LIMITS.firstVideoKilobytes],
  ['web', 'page', LIMITS.firstPageKilobytes],
] as const)('asks for little before the first %s %s', async (build, until, limit) => {
  const context = await openContext()
  if (until === 'video') await context.addInitScript(WELCOMED_TODAY)
  const kilobytes = await measureFirstScripts(context, originOf(build), until)
  expect(kilobytes).toBeGreaterThan(0)
  expect(kilobytes).toBeLessThanOrEqual(limit)
})
