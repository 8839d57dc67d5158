/*
 * Changes the person within one browser and checks that the next one sees nothing of the talk
 * before, while an unsent text is back for its owner. The first test ends the session on the
 * server and signs somebody else in, with a watcher in the page in between; the second changes the
 * person through the address.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { openApp } from './support/app'
import { ASKS_TO_SIGN_IN, chatOn, CREATE_TAB, signIn } from './support/create-tab'

/** She has talked about her grandmother's umbrella for months; he has never opened the tab. */
const [LINWAN, SUYE] = ['13800010001', '13800010005']
const SECRET = '这句话我还没想好要不要说'

/** Notes whether words of the first person's talk are in the page at any time from now on. */
const watchForUmbrellas = (page: Page): Promise<void> =>
  page.evaluate(() => {
    // What is typed into a textarea isn't part of textContent, so the values are read separately.
    // A changed value alone doesn't wake the observer; it is seen at the next change in the body.
    const look = (): void => {
      const fields = [...document.querySelectorAll('textarea')].map(({ value }) => value)
      // The title serves as a flag that stays up even if the words vanish at once. It lies outside
      // the body, so setting it doesn't wake the observer again.
      if (/伞|还没想好/.test(document.body.textContent + fields.join(''))) document.title = '看见了'
    }
    new MutationObserver(look).observe(document.body, { subtree: true, childList: true, characterData: true })
  })

it.each(['phone', 'web'] as const)('shows nobody else what was said in this window (%s build)', async (build) => {
  const app = await openApp({ build, path: build === 'phone' ? CREATE_TAB : ASKS_TO_SIGN_IN })
  const { page, service } = app
  const { field, rows, chooseKeyboard } = chatOn(app)
  if (build === 'phone') await page.getByRole('button', { name: '去登录' }).tap()
  await signIn(app, LINWAN)
  await page.evaluate((hash) => (location.hash = hash), CREATE_TAB)
  await expect.poll(() => rows(1)).toEqual([expect.stringContaining('记者')])
  await chooseKeyboard()
  await field.fill(SECRET)
  // The page doesn't know yet that its session is gone. Opening the list is what leads it to the
  // sign-in form.
  await service.call('DELETE', '/dev/sessions')
  await page.getByRole('button', { name: '打开采访列表' }).tap()
  await page.getByLabel('手机号', { exact: true }).waitFor()

  // Has to start after the first person's talk has left the screen and before the second signs in.
  // A reload would end the watch.
  await watchForUmbrellas(page)
  await signIn(app, SUYE)
  await expect.poll(() => rows(1)).toEqual([expect.stringContaining('你好，我是 Miroo')])
  expect(await field.inputValue()).toBe('')
  await page.waitForLoadState('networkidle')
  expect(await page.title()).not.toBe('看见了')
})

it('keeps what somebody was writing until they are back', async () => {
  const app = await openApp({ as: 'linwan', path: CREATE_TAB })
  const { page } = app
  const { field, chooseKeyboard } = chatOn(app)
  const enter = async (name: string): Promise<void> => {
    await page.goto(page.url().replace(/as=\w+/, `as=${name}`))
    await page.locator('.chat-row').last().waitFor()
  }
  await page.locator('.chat-row').last().waitFor()
  await chooseKeyboard()
  await field.fill(SECRET)
  await enter('suye')
  expect(await field.inputValue()).toBe('')
  await enter('linwan')
  await expect.poll(() => field.inputValue()).toBe(SECRET)
})
