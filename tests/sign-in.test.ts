/*
 * Walks through the sign-in by SMS code as a person would, on a small screen with the touch
 * keyboard up, and checks where it leads and what it keeps. The helpers build on one another: the
 * login page is opened with the wanted page in its address, a code is asked for, then read from
 * the test service and typed, and the form is sent. The service that belongs to an opened app also
 * injects faults, which hold until they are cleared. Most checks poll, since the page answers in
 * its own time.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { openApp, type OpenAppOptions, type OpenedApp } from './support/app'

const PHONE = '13900001234'
const SMALL = { width: 360, height: 640 }
const KEYBOARD_HEIGHT = 300
const ABOUT = '/pages/me/settings-about'
const CHAT = '/pages/create/create-entry?chatId=42'
/**
 * The route is encoded so that its own query stays inside the redirect: the ?chatId=42 of a chat
 * becomes %3FchatId%3D42 and isn't taken for a parameter of the login page.
 */
const loginFor = (route: string): string => `/pages/auth/login?gate=1&redirect=${encodeURIComponent(route)}`

/**
 * Options may replace the path and the size, but the pose is set last, so the touch keyboard
 * stays.
 */
const openLogin = (options: OpenAppOptions = {}) =>
  openApp({ path: loginFor(ABOUT), size: SMALL, ...options, pose: { keyboard: 'touch' } })

const phoneField = (page: Page) => page.getByLabel('手机号', { exact: true })
const codeField = (page: Page) => page.getByLabel('验证码', { exact: true })
const submitButton = (page: Page) => page.locator('button[type=submit]')
/**
 * Gives back a polling expectation, so callers have to await the matcher that they add to it.
 */
const message = ({ page }: OpenedApp) => expect.poll(() => page.locator('.login__hint').textContent())

/**
 * Types at the end of what the field holds, so a field that is already filled has to be emptied
 * first.
 */
async function askForCode({ page }: OpenedApp, phone = PHONE): Promise<void> {
  await phoneField(page).tap()
  await page.keyboard.type(phone)
  await page.getByRole('button', { name: '获取验证码' }).tap()
  const confirm = page.getByRole('button', { name: '同意并获取验证码' })
  // Without a tick the button first asks for agreement, and that question has to be confirmed.
  // With a tick there is no such question, and waiting for it would time out.
  if (!(await page.getByRole('checkbox', { checked: true }).count())) await confirm.tap()
}

async function signIn(app: OpenedApp): Promise<void> {
  await askForCode(app)
  await app.page.getByText('秒后可重发').waitFor()
  // Typed without a tap on the code field: this relies on the page moving the cursor there once
  // the code is sent. The countdown before it shows that there is a code to read.
  await app.page.keyboard.type(await app.service.readSmsCode(PHONE))
  await submitButton(app.page).tap()
}

it('signs a new user in on a small phone with its keyboard open, and leads on to the wanted page', async () => {
  const app = await openLogin()
  const { page } = app
  await askForCode(app)
  await page.getByText('秒后可重发').waitFor()
  // The cursor waits for the code, above the keyboard like everything that is needed.
  await expect.poll(() => codeField(page).evaluate((field) => field === document.activeElement)).toBe(true)
  for (const element of [phoneField(page), codeField(page), submitButton(page)]) {
    const isInSight = async (): Promise<boolean> => {
      // An element without a box gives NaN, for which both comparisons are false, so the poll goes
      // on.
      const { y, height } = (await element.boundingBox()) ?? { y: NaN, height: NaN }
      // In sight means between 32 px and the top of the keyboard at 640 - 300 = 340.
      return y >= 32 && y + height <= SMALL.height - KEYBOARD_HEIGHT
    }
    // The form moves up as the keyboard rises.
    await expect.poll(isInSight).toBe(true)
  }
  await page.keyboard.type(await app.service.readSmsCode(PHONE))
  await submitButton(page).tap()
  await expect.poll(() => page.url()).toContain(`#${ABOUT}`)
})

it('takes the code of the last message from whoever stepped back to look for it', async () => {
  const app = await openLogin()
  const { page, service } = app
  await askForCode(app)
  await page.getByText('秒后可重发').waitFor()
  await page.getByRole('button', { name: '返回', exact: true }).tap()
  // The login page has to be left first, or the next step would not be a fresh visit to it.
  await expect.poll(() => page.url()).not.toContain('/auth/login')
  await page.evaluate((hash) => (location.hash = hash), loginFor(ABOUT))
  await expect.poll(() => phoneField(page).inputValue()).toBe(PHONE)
  // The whole message is pasted, with a 5 in its text besides the code, and the field has to find
  // the code in it.
  await codeField(page).fill(`【Tavlo】验证码 ${await service.readSmsCode(PHONE)}，5 分钟内有效。`)
  // The agreement given on the first visit still counts on the second.
  expect(await page.getByRole('checkbox', { checked: true }).count()).toBe(1)
  await submitButton(page).tap()
  await expect.poll(() => page.url()).toContain(`#${ABOUT}`)
})

// The two ways of leaving differ in what is left: a reload keeps the page, while closing it calls
// for a new one.
it.each([
  ['a phone’s browser loads the sign-in anew', 'web', ({ page }: OpenedApp) => page.reload()],
  ['a phone ends the app', 'phone', ({ page }: OpenedApp) => page.close()],
] as const)(
  'gives guests back what they have written, and their code, when %s meanwhile',
  async (_how, build, leave) => {
    const drama = '/pages/consume/drama-detail?releaseId=drama-stage-at-sixty'
    const app = await openApp({ build, path: drama })
    await app.page.getByRole('tab', { name: '剧评' }).tap()
    await app.page.getByRole('button', { name: '写剧评' }).tap()
    await app.page.getByLabel('剧评内容').fill('伞下的那场戏，我看了三遍。')
    await app.page.getByRole('button', { name: '发表剧评' }).tap()
    await app.page.getByRole('button', { name: '去登录' }).tap()
    await askForCode(app)
    await app.page.getByText('秒后可重发').waitFor()
    await leave(app)
    // A closed page is replaced by one that shares the state of the first app and starts at the
    // login for the same drama. After a reload the old page goes on as it is.
    const { page, service } = app.page.isClosed() ? await openApp({ sameAs: app, path: loginFor(drama) }) : app
    expect(await phoneField(page).inputValue()).toBe(PHONE)
    // The code from before the break is used; no second one is asked for.
    await codeField(page).fill(await service.readSmsCode(PHONE))
    await submitButton(page).tap()
    await expect.poll(() => page.url()).toContain('#/pages/consume/drama-detail')
    await page.getByRole('button', { name: '知道了' }).tap()
    // The draft was written before the sign-in and has to be in the editor again after it.
    expect(await page.getByLabel('剧评内容').inputValue()).toBe('伞下的那场戏，我看了三遍。')
  },
)

it('says at the field what went wrong, and keeps what was typed', async () => {
  const app = await openLogin()
  const { page, service } = app
  // Too short a number, but the agreement is confirmed on the way, so the later requests in this
  // test meet no question.
  await askForCode(app, '123')
  await message(app).toBe('请输入 11 位大陆手机号')
  expect(await phoneField(page).getAttribute('aria-invalid')).toBe('true')

  await phoneField(page).fill(PHONE)
  // The fault stays until it is cleared, so the message is sure to come from this refusal and the
  // next request can succeed.
  await service.fail({ path: '/api/v1/auth/challenges', does: 'refuse', status: 429, code: 'daily_limit_exceeded' })
  await page.getByRole('button', { name: '获取验证码' }).tap()
  await message(app).toBe('24 小时内验证码获取次数已达上限，请稍后再试。')
  await service.clearFaults()
  await page.getByRole('button', { name: '获取验证码' }).tap()
  await page.getByText('秒后可重发').waitFor()

  await codeField(page).fill('000000')
  await submitButton(page).tap()
  await message(app).toBe('验证码不对，请核对或重新获取')
  expect(await codeField(page).getAttribute('aria-invalid')).toBe('true')
  // One change to the field takes the error mark away, before anything is sent again. The digit
  // typed next makes the code six digits long once more.
  await codeField(page).press('Backspace')
  expect(await codeField(page).getAttribute('aria-invalid')).toBe('false')
  await codeField(page).press('0')

  await service.fail({ path: '/api/v1/auth/login/code', does: 'drop-request' })
  await submitButton(page).tap()
  await message(app).toBe('网络异常，请检查网络连接后重试')
  // A failed connection must cost nobody their typing: both fields hold what they held before.
  expect([await phoneField(page).inputValue(), await codeField(page).inputValue()]).toEqual([PHONE, '000000'])
})

// The service may have used up the code although the phone heard nothing, so sending the same one
// again has to succeed rather than be refused as spent.
it('finishes with the same code when the answer was lost', async () => {
  const app = await openLogin()
  await app.service.fail({ path: '/api/v1/auth/login/code', does: 'drop-answer' })
  await signIn(app)
  await message(app).toBe('网络异常，请检查网络连接后重试')
  await app.service.clearFaults()
  // No new code is asked for between the two attempts.
  await submitButton(app.page).tap()
  await expect.poll(() => app.page.url()).toContain(`#${ABOUT}`)
  await app.page.getByRole('dialog', { name: '欢迎积分' }).waitFor()
})

it('does not tear anybody away from the agreement that they are reading', async () => {
  const app = await openLogin()
  const { page, service } = app
  await service.fail({ path: '/api/v1/auth/login/code', does: 'answer-late', delayMs: 600 })
  await signIn(app)
  await page.getByRole('button', { name: '《用户协议》' }).tap()
  await expect.poll(() => page.url()).toContain('user-agreement')
  // Twice the delay of the answer, so a move to the wanted page would have happened by now.
  await page.waitForTimeout(1200)
  expect(page.url()).toContain('user-agreement')
  await page.goBack()
  // Going back lets the finished sign-in lead on, without another tap on the button.
  await expect.poll(() => page.url()).toContain(`#${ABOUT}`)
})

it('opens the link that has waited for the sign-in rather than the page that asked for it', async () => {
  const app = await openLogin({ path: '/pages/consume/search' })
  const { page } = app
  await page.locator('[data-route="pages/consume/search"]').waitFor()
  await page.evaluate((link) => window.posedPhone?.openLink?.(link), `lumo:/${CHAT}`)
  // A guest is shown the home page while the link waits for the sign-in.
  await expect.poll(() => page.url()).toContain('#/pages/consume/home')
  await page.evaluate((route) => (location.hash = route), loginFor(ABOUT))
  await signIn(app)
  // The login page was opened for another page, so arriving at the chat shows that the waiting
  // link has precedence.
  await expect.poll(() => page.url()).toContain(`#${CHAT}`)
})

it('lets a new agreement be confirmed on the way to the wanted page', async () => {
  const app = await openLogin()
  // It has to be there before the reload, so that the page starts with the new agreement in force.
  await app.service.call('POST', '/dev/new-agreement')
  // The documents hold from November 2026 on, and the test may run earlier.
  await app.page.clock.setFixedTime('2026-12-24T12:00:00Z')
  await app.page.reload()
  await signIn(app)
  await app.page.getByRole('button', { name: '同意并继续' }).tap()
  await expect.poll(() => app.page.url()).toContain(`#${ABOUT}`)
})

it('asks on iOS for the AI consent before anything else, and then only once', async () => {
  // Replaces the first match alone, which turns gate=1 into expired=1 and leaves the redirect as
  // it is.
  const path = loginFor('/pages/create/create-entry').replace('gate', 'expired')
  const app = await openLogin({ phone: 'ios', path })
  const { page } = app
  // Why they are asked to sign in is said first of all.
  await page.getByText('登录已失效，请重新登录。').waitFor()
  await page.getByRole('button', { name: '同意并继续登录' }).tap()
  // Taking the tick away takes the consent back; the statement has to be read again.
  await page.getByRole('checkbox').tap()
  await page.getByRole('checkbox').tap()
  // Leaves the statement without agreeing, so the box must count as not ticked.
  await page.getByRole('button', { name: '返回', exact: true }).tap()
  await phoneField(page).fill(PHONE)
  await page.getByRole('button', { name: '获取验证码' }).tap()
  await message(app).toBe('请先勾选同意用户协议和隐私政策')
  // The missing tick has to stop the request before it reaches the service: not one message was
  // sent.
  expect(await app.service.call('GET', '/dev/sms-codes')).toEqual([])

  await page.getByRole('checkbox').tap()
  await page.getByRole('button', { name: '同意并继续登录' }).tap()
  // Signing in types the number again, and would otherwise add it to the one that is there.
  await phoneField(page).fill('')
  await signIn(app)
  await expect.poll(() => page.url()).toContain('#/pages/create/create-entry')
})
