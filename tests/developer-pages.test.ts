import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, inject, it } from 'vitest'
import { openApp } from './support/app'

it.each(['owned-drama-detail-preview', 'promo-publication-preview'])(
  'leads from %s to the me tab in a released app',
  async (name) => {
    const { page } = await openApp({ as: 'linwan', path: `/pages/_preview/${name}` })
    await expect.poll(() => page.url()).toContain('/pages/me/mine-home')
    expect(await page.getByText('状态预览').count()).toBe(0)
  },
)

it.each(['phone', 'web'] as const)('keeps what only developers see out of the released %s build', async (build) => {
  const folder = inject('folders')[build]
  const names = (await readdir(folder, { recursive: true })).filter((name) => name.endsWith('.js'))
  const scripts = (await Promise.all(names.map((name) => readFile(join(folder, name), 'utf8')))).join('\n')
  const isBuilt = (sample: string): boolean => scripts.includes(sample)
  // The first one is of a page that every build has.
  expect(['preview-asset-2', 'preview-owned-video', 'preview-final', 'premiere-v3-lab-ticket'].map(isBuilt)).toEqual([
    true,
    false,
    false,
    false,
  ])
})
