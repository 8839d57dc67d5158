import { expect, it } from 'vitest'
import { developmentOrigin, openApp } from './support/app'
import { openFeed, waitForSecond } from './support/watching'

const A_DAY = 24 * 60

it('plays films on a phone that is a day ahead, and asks for each address once', async () => {
  const { page } = await openFeed({ clockAhead: A_DAY })
  let feedCalls = 0
  page.on('request', (request) => void (feedCalls += /\/api\/v1\/feed\b/.test(request.url()) ? 1 : 0))
  await waitForSecond(page, 3)
  await page.keyboard.press('ArrowDown')
  await waitForSecond(page, 1)
  expect(feedCalls).toBeLessThanOrEqual(2)
  await page.evaluate(`location.hash = '/pages/consume/player?releaseId=drama-umbrella'`)
  await page.waitForFunction(() =>
    [...document.querySelectorAll<HTMLVideoElement>('.page:not([inert]) video')].some(
      ({ paused, currentTime }) => !paused && currentTime > 1,
    ),
  )
})

it('signs somebody in who agrees to new texts there', async () => {
  const path = `/pages/auth/login?gate=1&redirect=${encodeURIComponent('/pages/me/settings-about')}`
  const { page, service } = await openApp({ clockAhead: A_DAY, path })
  await page.getByLabel('手机号', { exact: true }).fill('13900001234')
  await page.getByRole('button', { name: '获取验证码' }).tap()
  await page.getByRole('button', { name: '同意并获取验证码' }).tap()
  await page.getByText('秒后可重发').waitFor()
  await page.getByLabel('验证码', { exact: true }).fill(await service.readSmsCode('13900001234'))
  await page.locator('button[type=submit]').tap()
  await expect.poll(() => page.url()).toContain('#/pages/me/settings-about')
})

it('pays by WeChat there', async () => {
  const path = '/pages/consume/novel-detail?releaseId=told-sewing-machine'
  const { page, service } = await openApp({ clockAhead: A_DAY, as: 'heqingshan', path, pose: { wallet: 'pays' } })
  await service.call('POST', '/dev/finance', { funding: 'multi' })
  await page.getByRole('button', { name: '做成视频', exact: true }).tap()
  await page.getByRole('radio', { name: '标准定制，预计7集' }).tap()
  await page.getByRole('radio', { name: '微信支付' }).tap()
  await page.getByRole('button', { name: '立即购买', exact: true }).tap()
  await expect.poll(() => page.getByText('已付款').count()).toBeGreaterThan(0)
})

it('sends what is spoken there, with one renewal of the token at most', async () => {
  const file = 'dev/voice/index.html'
  const { page, service } = await openApp({ clockAhead: A_DAY, origin: developmentOrigin(), file, as: 'linwan' })
  let renewals = 0
  page.on('request', (request) => void (renewals += request.url().endsWith('/auth/refresh') ? 1 : 0))
  await page.getByRole('button', { name: '开始讲述' }).click()
  await page.getByRole('button', { name: '继续' }).click()
  await expect.poll(() => page.getByRole('timer').textContent()).toBe('2 秒')
  await page.getByRole('button', { name: '说完了' }).click()
  const readMessages = async () =>
    ((await service.call('GET', '/dev/voice')) as { messages: { state: string }[] }).messages.map(({ state }) => state)
  await expect.poll(readMessages, { timeout: 20_000 }).toEqual(['delivered'])
  expect(renewals).toBeLessThanOrEqual(1)
})
