/*
 * Moves between several chats in the create tab and checks that a begun text stays with its chat
 * and that a message reaches the server once, also without a network or with a slow server.
 * openWithChats combines the opened app with the chat helpers and adds two ways through the list,
 * to an earlier chat or to a new one. The tests then compare the last rows, the input field and
 * the server's own count.
 */
import { expect, it } from 'vitest'
import { openApp } from './support/app'
import { chatOn, CREATE_TAB } from './support/create-tab'

async function openWithChats() {
  const app = await openApp({ as: 'linwan', path: CREATE_TAB })
  const { page } = app
  const list = page.getByRole('dialog', { name: '采访列表' })
  // Comes back when the list has gone, which doesn't mean that the chat has loaded. Callers
  // therefore poll for its rows or its text.
  const openChat = async (title: string): Promise<void> => {
    await page.getByRole('button', { name: '打开采访列表' }).tap()
    await list.getByText(`《${title}》`).tap()
    await list.waitFor({ state: 'detached' })
  }
  const beginChat = async (): Promise<void> => {
    await page.getByRole('button', { name: '打开采访列表' }).tap()
    await page.getByRole('button', { name: '新聊天' }).tap()
    await list.waitFor({ state: 'detached' })
  }
  const chat = chatOn(app)
  await chat.chooseKeyboard()
  return { ...app, ...chat, list, openChat, beginChat }
}

it('opens earlier chats, each with the text that was begun in it, and closes one layer at a time', async () => {
  const { page, service, field, rows, say, list, openChat } = await openWithChats()
  await service.call('POST', '/dev/interviewer', { pace: 0 })
  await expect.poll(() => rows(1)).toEqual([expect.stringContaining('红豆')])
  await field.fill('写给铺子的')
  await openChat('外婆的红伞')
  await expect.poll(() => rows(2)).toEqual([expect.stringContaining('今天不下雨'), expect.anything()])
  // The text begun in the other chat must not come along; it is back in the field when that chat
  // is opened again below.
  expect(await field.inputValue()).toBe('')
  await say('伞是我后来撑坏的。')
  await expect.poll(() => rows(2)).toEqual(['我：伞是我后来撑坏的。', expect.stringMatching(/^记者：.{6}/)])
  await openChat('修伞铺里的人')
  await expect.poll(() => field.inputValue()).toBe('写给铺子的')

  await page.getByRole('button', { name: '打开采访列表' }).tap()
  await list.getByRole('button', { name: '语音与文字设置' }).tap()
  const settings = page.getByRole('dialog', { name: '语音与文字设置' })
  await settings.getByRole('button', { name: '大号' }).tap()
  // Each step back takes one layer: first the settings, then the list, and only the third leaves
  // the tab for the home page.
  await page.goBack()
  await settings.waitFor({ state: 'detached' })
  expect(await list.isVisible()).toBe(true)
  await page.goBack()
  await list.waitFor({ state: 'detached' })
  expect(page.url()).toContain(CREATE_TAB)
  await page.goBack()
  await expect.poll(() => page.url()).toContain('/pages/consume/home')
})

it('keeps each text with its chat while no chat can be opened', async () => {
  const { context, field, openChat, beginChat } = await openWithChats()
  await openChat('外婆的红伞')
  await field.fill('写给外婆的')
  // From here on no chat can be loaded, so the texts must be kept apart by the phone alone.
  await context.setOffline(true)
  await openChat('修伞铺里的人')
  await field.fill('写给铺子的')
  await openChat('外婆的红伞')
  await expect.poll(() => field.inputValue()).toBe('写给外婆的')
  await beginChat()
  await expect.poll(() => field.inputValue()).toBe('')
  await field.fill('写给新的')
  await openChat('修伞铺里的人')
  await expect.poll(() => field.inputValue()).toBe('写给铺子的')
  // The new chat counts as a chat of its own, even with nothing sent in it: beginning one again
  // brings back the text left there.
  await beginChat()
  await expect.poll(() => field.inputValue()).toBe('写给新的')
})

it('takes the first words of a new chat without a network, shows them at once after a restart, and sends them once', async () => {
  const { page, context, service, list, rows, field, say, countOnServer, chooseKeyboard } = await openWithChats()
  await service.call('POST', '/dev/interviewer', { pace: 0 })
  await page.locator('.chat-row').last().waitFor()
  await page.getByRole('button', { name: '打开采访列表' }).tap()
  // The list is opened first and the network cut afterwards, so beginning the chat itself has to
  // work offline.
  await context.setOffline(true)
  await page.getByRole('button', { name: '新聊天' }).tap()
  await list.waitFor({ state: 'detached' })
  await page.getByText('从一句想法开始就行').waitFor()
  await chooseKeyboard()
  await field.fill('从前有个修伞的人。')
  await page.getByRole('button', { name: '发送', exact: true }).tap()
  // Two rows are asked for and one comes back, as the new chat holds nothing but this message.
  await expect.poll(() => rows(2)).toEqual(['我：从前有个修伞的人。 [未发送，点击重试]'])

  // Set before the network returns. The app itself can load again, but no chat request is
  // answered, so the message shown after the reload comes from the phone.
  await service.fail({ path: '/api/v1/creation/*', does: 'hang' })
  await context.setOffline(false)
  await page.reload()
  await expect.poll(() => rows(2)).toEqual(['我：从前有个修伞的人。 [未发送，内容已保留]'])
  await service.clearFaults()
  // Loads again so that the page no longer waits for the requests that hang, and can offer the
  // retry.
  await page.reload()
  await page.getByRole('button', { name: '未发送，点击重试' }).tap()
  await expect.poll(() => rows(2)).toEqual(['我：从前有个修伞的人。', expect.stringMatching(/^记者：.{6}/)])
  // A second message shows that the chat goes on normally after the retry; the first is counted
  // only after that, when a late double would show too.
  await say('他不爱说话。')
  await expect.poll(() => countOnServer('他不爱说话。')).toBe(1)
  expect(await countOnServer('从前有个修伞的人。')).toBe(1)
})

it('loses no letter of what somebody types on after "发送", and sends none twice, however slow the server is', async () => {
  const { page, service, field, rows, say, countOnServer } = await openWithChats()
  await service.call('POST', '/dev/interviewer', { pace: 0.3 })
  await page.locator('.chat-row').last().waitFor()
  // Typing the 12 characters below at 200 ms each takes about 2.4 seconds, so an answer that is
  // 1.5 seconds late arrives in the middle of it. It must not clear or shorten the field.
  await service.fail({ path: '/api/v1/creation/*', method: 'POST', does: 'answer-late', delayMs: 1500 })
  await say('伞骨是竹子的。')
  const more = '他说竹子会记得手的温度。'
  await field.pressSequentially(more, { delay: 200 })
  expect(await field.inputValue()).toBe(more)
  await service.clearFaults()
  // It waits for the reply, and then leaves as it was typed.
  const sendButton = page.getByRole('button', { name: '发送', exact: true })
  await expect.poll(() => sendButton.getAttribute('aria-disabled')).toBe('false')
  await field.press('Enter')
  await expect.poll(() => field.inputValue()).toBe('')
  // Four rows in this order show that the second message waited for the reply to the first.
  await expect
    .poll(() => rows(4))
    .toEqual([
      '我：伞骨是竹子的。',
      expect.stringMatching(/^记者：.{6}/),
      `我：${more}`,
      expect.stringMatching(/^记者：.{6}/),
    ])
  expect([await countOnServer('伞骨是竹子的。'), await countOnServer(more)]).toEqual([1, 1])
})
