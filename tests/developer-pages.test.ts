/*
 * Guards the line between developing and releasing. One test starts a Vite server and reads its
 * watch list, since a watched cache folder would reload pages at every write. The others open
 * preview and debug addresses in a released app and expect a redirect or a short notice, or search
 * the built scripts for words that belong to developer pages. Where something must be absent,
 * several tests also check that something else is present, so that an empty result can't pass by
 * accident.
 */
import { mkdir, mkdtemp, readdir, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createServer } from 'vite'
import { expect, inject, it, onTestFinished } from 'vitest'
import { openApp } from './support/app'
import { seeInPassing } from './support/passing-words'

it('loads no page anew because of what builds and checks write', async () => {
  // The folder must exist, or its absence from the watch list would prove nothing.
  await mkdir('.cache', { recursive: true })
  // A cache of its own keeps this server from disturbing the project's, and it is removed when the
  // test ends.
  const cacheDir = await mkdtemp(join(tmpdir(), 'tavlo-vite-'))
  // In middleware mode Vite opens no port of its own, so it can't collide with another server.
  const server = await createServer({ mode: 'phone', logLevel: 'warn', cacheDir, server: { middlewareMode: true } })
  onTestFinished(async () => {
    await server.close()
    await rm(cacheDir, { recursive: true })
  })
  // The watcher lists entries by absolute folder. One that it hasn't reached yet counts as empty,
  // which lets the poll go on.
  const watchedIn = (folder: string) => server.watcher.getWatched()[join(process.cwd(), folder)] ?? []
  // The folders are found in one go, and then what is in them.
  await expect.poll(() => watchedIn('src/pages')).toContain('create')
  // The empty name stands for the project root. This is asked after src/pages has been filled,
  // because an unfinished scan would lack .cache in any case.
  expect(watchedIn('')).not.toContain('.cache')
})

it.each(['owned-drama-detail-preview', 'promo-publication-preview'])(
  'leads from %s to the me tab in a released app',
  async (name) => {
    const { page } = await openApp({ as: 'linwan', path: `/pages/_preview/${name}` })
    await expect.poll(() => page.url()).toContain('/pages/me/mine-home')
    expect(await page.getByText('状态预览').count()).toBe(0)
  },
)

it('interviews without a server in the preview of the creation chat', async () => {
  const { page } = await openApp({ as: 'linwan', path: '/pages/_preview/create-chat-preview?turn=2' })
  await page.getByText('那天电话响起前，你在做什么？').waitFor()
  await page.getByRole('button', { name: '切换到文本输入' }).click()
  await page.getByRole('textbox', { name: '输入消息' }).fill('我在帮外婆穿针。')
  await page.getByRole('button', { name: '发送' }).click()
  await page.getByText('她的视角会让故事更完整。').waitFor()
  // The browser's own record of loaded resources, which also covers what was fetched before this
  // line.
  const asked = await page.evaluate(() => performance.getEntriesByType('resource').map(({ name }) => name))
  // Shows that calls to the server do appear in this record; without it the empty list below could
  // mean that nothing was recorded.
  expect(asked.filter((url) => url.includes('/api/'))).not.toEqual([])
  expect(asked.filter((url) => url.includes('/api/v1/creation/chats'))).toEqual([])
})

it('leads from the player probe to the home tab in a released app, and says why', async () => {
  const { page } = await openApp({ as: 'linwan', path: '/pages/me/settings' })
  await page.getByRole('heading', { name: '设置' }).waitFor()
  // The move happens inside the callback, so the watching can begin before the message comes and
  // goes.
  await seeInPassing(page, '播放器诊断仅在 debug 构建开放', () =>
    page.evaluate(() => void (location.hash = '#/pages/_preview/video-player-probe')),
  )
  await expect.poll(() => page.url()).toContain('/pages/consume/home')
})

it('shows two lines in place of the premiere lab in a released app', async () => {
  const { page } = await openApp({ path: '/pages/debug/premiere-v3-lab?scene=carpet&carpetView=finale' })
  const lab = page.locator('[data-route="pages/debug/premiere-v3-lab"]')
  // Anchored at both ends: any further text in the lab's page fails the match.
  await expect.poll(() => lab.innerText()).toMatch(/^V3 Lab 仅用于开发调试\s+Production 构建不会加载模拟首映页面。$/)
})

it.each(['phone', 'web'] as const)('keeps what only developers see out of the released %s build', async (build) => {
  const folder = inject('folders')[build]
  // With recursive the names are paths relative to the folder, so they can be joined to it again.
  const names = (await readdir(folder, { recursive: true })).filter((name) => name.endsWith('.js'))
  const scripts = (await Promise.all(names.map((name) => readFile(join(folder, name), 'utf8')))).join('\n')
  // If no script had been read, every sample would be missing. The first sample, which has to be
  // found, would then fail the test.
  const isBuilt = (sample: string): boolean => scripts.includes(sample)
  // The first one is of a page that every build has.
  expect(['preview-asset-2', 'preview-owned-video', 'preview-final', 'premiere-v3-lab-ticket'].map(isBuilt)).toEqual([
    true,
    false,
    false,
    false,
  ])
})
