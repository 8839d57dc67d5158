/*
 * Walks through the test scenarios in a real page, once with a batch of the user's own and once
 * with a selection that names another owner. The first test judges by the requests the page posts,
 * the second by what the page shows. Both end by leaving the scenario and waiting for chat rows to
 * come back.
 */
import { expect, it } from 'vitest'
import { openApp } from './support/app'
import { CREATE_TAB } from './support/create-tab'

const SELECTION = 'lumo.creation.storyTestScenario.selection.v1'

it('has a test batch written in place of a chat, says nothing to the interviewer, and gives the chat back', async () => {
  const { page, service } = await openApp({ as: 'linwan', path: '/pages/create/story-test-scenarios' })
  await service.call('POST', '/dev/interviewer', { pace: 0.1 })
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await button('新建成功场景').tap()
  await button('已选择').waitFor()
  const posted: string[] = []
  // Listens only after the batch is made, so the requests that made it aren't counted below.
  page.on('request', (request) => {
    if (request.method() === 'POST') posted.push(new URL(request.url()).pathname)
  })
  await button('进入正式创作页').tap()
  await page.getByText('测试素材，无需消耗积分').waitFor()
  expect(await button('录音讲述').getAttribute('aria-disabled')).toBe('true')
  await button('确认并开始写故事').tap()
  await page.getByRole('dialog', { name: '故事生成进度' }).waitFor()
  await button('关闭').tap()
  expect(posted.filter((path) => /\/chats|\/commands|\/loops/.test(path))).toEqual([])
  // Exactly one, so a second start of the writing would fail the test as well.
  expect(posted.filter((path) => path.endsWith('/generate'))).toHaveLength(1)

  await button('退出测试场景').tap()
  await page.locator('.chat-row').last().waitFor()
  expect(await page.getByText('测试素材').count()).toBe(0)
})

it('keeps a batch from whoever has not chosen it, and offers the way out', async () => {
  const { page } = await openApp({ as: 'linwan', path: '/pages/create/story-test-scenarios' })
  await page.getByText('还没有测试批次').waitFor()
  const selection = JSON.stringify({ ownerId: 'somebody-else', batchId: 'scenario-1' })
  await page.evaluate(([key = '', value = '']) => window.localStorage.setItem(key, value), [SELECTION, selection])
  await page.goto(page.url().replace(/#.*/, `#${CREATE_TAB}`))
  // A change of the hash alone doesn't load the document again. The reload makes the app start
  // with the selection that was just stored.
  await page.reload()
  const refusal = page.getByText('测试场景属于另一个账号，请先切换回原账号或退出测试场景。')
  await refusal.waitFor()
  expect(await page.locator('.chat-row').count()).toBe(0)
  await page.getByRole('button', { name: '退出测试场景' }).tap()
  await page.locator('.chat-row').last().waitFor()
  expect(await refusal.count()).toBe(0)
})
