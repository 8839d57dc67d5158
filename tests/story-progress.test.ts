/*
 * Checks where the addresses of the story pages lead, forwards and back: guests are sent elsewhere
 * with the wanted page in the address, and a story's progress page leads to the reader and to the
 * list of stories.
 */
import { expect, it } from 'vitest'
import { openApp } from './support/app'

it('leads guests back to the very outline that they wanted to see', async () => {
  const { page } = await openApp({ path: '/pages/create/outline?outlineId=outline-sample-new' })
  await expect
    .poll(() => decodeURIComponent(page.url()))
    .toContain('redirect=/pages/create/outline?outlineId=outline-s')
})

it('follows a story from its outline to the reader, and lists the outlines among the stories', async () => {
  const { page } = await openApp({ as: 'heqingshan', path: '/pages/create/work-progress?novelId=novel-sample-new' })
  await page.getByRole('button', { name: '阅读：故事编辑' }).tap()
  await expect.poll(() => page.url()).toContain('novel-read-content?novelId=novel-sample-new')
  // Going back waits until the change of pages is over.
  await page.locator('.page-stack:not(.is-changing)').waitFor()
  await page.goBack()
  await page.getByText('故事后主链路').waitFor()
  await page.evaluate(() => (location.hash = '#/pages/create/outlines'))
  await expect.poll(() => page.url()).toContain('#/pages/create/my-stories')
  // One step back must skip the outlines address: had it stayed in the history, going back would
  // land on it instead.
  await page.goBack()
  await expect.poll(() => page.url()).toContain('#/pages/create/work-progress')
})
