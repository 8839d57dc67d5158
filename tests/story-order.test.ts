/*
 * Checks that opening the address of the writing page starts nothing, and that an order from the
 * outline page starts exactly one writing. The test moves between pages by the hash alone and
 * counts the writings of its story at the back end.
 */
import { expect, it } from 'vitest'
import { openApp } from './support/app'
import { CREATE_TAB } from './support/create-tab'
import { tellPastPage } from './support/told-in-chat'

it('writes a story that was ordered from its outline once it was asked for, and not by an address', async () => {
  const app = await openApp({ as: 'linwan', path: CREATE_TAB })
  const { page, service } = app
  const storyId = await tellPastPage(app, 'buttons')
  await service.call('POST', '/dev/interviewer', { pace: 3 })
  // Comes after the chat, so by default the road to the outline runs without these faults. The
  // seed decides what happens, and without REAL_LIFE it is 1.
  await service.call('PUT', '/dev/faults', { mood: 'real-life', seed: Number(process.env.REAL_LIFE ?? 1) })
  const open = (path: string) =>
    page.evaluate((route) => void (location.hash = `#${route}`), `${path}?storyId=${storyId}`)
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const countWritings = async (): Promise<number> => {
    const { writings } = (await service.call('GET', '/dev/interviewer')) as { writings: { storyId: string }[] }
    return writings.filter((writing) => writing.storyId === storyId).length
  }

  await open('/pages/create/novel-generating')
  await button('确认并开始写故事').waitFor()
  expect(await countWritings()).toBe(0)

  await open('/pages/create/outline')
  await button('生成故事').tap()
  await page.getByText('本次最高应付 1200 积分').last().waitFor()
  await service.fail({ path: `/api/v1/creation/stories/${storyId}/generate`, does: 'drop-answer' })
  await button('开始写').tap()
  await page.getByRole('dialog', { name: '故事生成进度' }).waitFor()
  // Only the answer to the order was lost: one writing and no approval button show that it counted
  // once and isn't asked for again.
  expect([await countWritings(), await button('确认并开始写故事').count()]).toEqual([1, 0])
})
