import { expect } from 'vitest'
import { openApp, type OpenedApp } from './app'

export const CREATE_TAB = '/pages/create/create-entry'
/** On the web nothing leads a guest to the create tab by itself. */
export const ASKS_TO_SIGN_IN = '/pages/me/points-tasks'

export async function signIn({ page, service }: OpenedApp, phone: string): Promise<void> {
  await page.getByLabel('手机号', { exact: true }).fill(phone)
  await page.getByRole('button', { name: '获取验证码' }).tap()
  if (!(await page.getByRole('checkbox', { checked: true }).count())) {
    await page.getByRole('button', { name: '同意并获取验证码' }).tap()
  }
  await page.getByText('秒后可重发').waitFor()
  await page.getByLabel('验证码', { exact: true }).fill(await service.readSmsCode(phone))
  await page.locator('.page:not([inert]) button[type=submit]').tap()
  await expect.poll(() => page.url()).not.toContain('/auth/login')
}

/** A story can be told to its end with either: `it.each(SERVERS)('… with a server $server', …)`. */
export const SERVERS: readonly { server: string; realLife?: number }[] = [
  { server: 'at its best' },
  { server: 'far away', realLife: 7 },
]

interface ToldChat {
  chatId: string
  messages: { role: string; text: string }[]
}

/** The create tab of somebody who has talked to the interviewer before, once it can be written in. */
export async function openCreateTab(phone: 'ios' | 'android', as = 'linwan', realLife?: number) {
  const app = await openApp({
    phone,
    as,
    realLife,
    isHurried: true,
    pose: { keyboard: 'touch' },
    path: CREATE_TAB,
  })
  const { page, service } = app
  await service.call('POST', '/dev/interviewer', { pace: 0.1 })
  if (phone === 'ios') await page.getByRole('button', { name: '同意并继续' }).tap()
  const chat = chatOn(app)
  await chat.chooseKeyboard()
  return { ...app, ...chat }
}

/** A chat that is new, whose interviewer does as they are told (`service/creation/interviewer-tools.ts`). */
export async function openNewTalk(order: object, phone: 'ios' | 'android' = 'android', realLife?: number) {
  const app = await openCreateTab(phone, 'linwan', realLife)
  const { page, service } = app
  await service.call('POST', '/dev/interviewer', order)
  await page.locator('.chat-row').last().waitFor()
  await page.getByRole('button', { name: '打开采访列表' }).tap()
  await page.getByRole('button', { name: '新聊天' }).tap()
  await page.getByRole('dialog', { name: '采访列表' }).waitFor({ state: 'hidden' })
  return app
}

export type OpenedChat = Awaited<ReturnType<typeof openCreateTab>>

export function chatOn({ page, service }: Pick<OpenedApp, 'page' | 'service'>) {
  const field = page.getByLabel('输入消息', { exact: true })
  const sendButton = page.getByRole('button', { name: '发送', exact: true })

  /** People who haven't begun a text are asked to talk. */
  async function chooseKeyboard(): Promise<void> {
    const keyboard = page.getByRole('button', { name: '切换到文本输入' })
    await keyboard.or(field).first().waitFor()
    if (await keyboard.isVisible()) await keyboard.tap()
    else if (await field.evaluate((element) => element === document.activeElement)) return
    else await field.focus()
    // It comes a moment after the focus, and moves what somebody is about to tap.
    await page.waitForTimeout(200)
  }

  return {
    field,
    chooseKeyboard,
    /** Writes a text and taps on send, as soon as the chat lets one. */
    async say(text: string): Promise<void> {
      const row = page.locator('.chat-row').last()
      // A new chat whose greeting was lost can be written in all the same.
      const beginning = row.or(page.getByText('跟Miroo说说你的故事')).first()
      await row.waitFor({ timeout: 10_000 }).catch(() => beginning.waitFor())
      // A page that is just opening takes no touches.
      await page.waitForSelector('.page-stack:not(.is-changing)')
      await chooseKeyboard()
      await field.fill(text)
      await expect.poll(() => sendButton.getAttribute('aria-disabled')).toBe('false')
      await sendButton.tap()
    },
    /** The newest rows, each with what stands beside it. */
    rows: (count: number): Promise<string[]> =>
      page.locator('.chat-row').evaluateAll(
        (rows, newest) =>
          rows.slice(rows.length - newest).map((row) => {
            const isOwn = row.classList.contains('chat-row--user')
            const mark = row.querySelector('.outgoing')?.getAttribute('aria-label')
            const text = row.querySelector('.message-text')?.textContent ?? '…'
            return `${isOwn ? '我' : '记者'}：${text}${mark ? ` [${mark}]` : ''}`
          }),
        count,
      ),
    /** How often the server holds a message. */
    async countOnServer(text: string): Promise<number> {
      const { chats } = (await service.call('GET', '/dev/interviewer')) as { chats: ToldChat[] }
      return chats.flatMap(({ messages }) => messages).filter((one) => one.role === 'user' && one.text === text).length
    },
  }
}
