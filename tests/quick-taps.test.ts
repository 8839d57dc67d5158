/*
 * Checks what taps do when they come fast, last long or meet a page that is still changing. The
 * first test sends two taps 60 ms apart to pairs of links, while scripts are slowed down, and then
 * walks back through the history. The others use a finger from the support code on places measured
 * beforehand, because the point is what lies there when the finger comes down. Most of them first
 * wait until the page minds its taps; one holds that script back on purpose.
 */
import { setTimeout as pause } from 'node:timers/promises'
import type { Locator, Page, Route } from 'playwright-core'
import { expect, it } from 'vitest'
import { openApp } from './support/app'
import { createFinger } from './support/finger'
import { seeInPassing } from './support/passing-words'
import { findFaults } from './support/sight'

/** A control by its words, and the page to which it leads. */
type Way = readonly [control: string, route: string]

/** Pages that are full of controls, and two of them. */
const PAIRS: [path: string, first: Way, second: Way][] = [
  [
    'consume/drama-detail?releaseId=drama-umbrella',
    // An older address, which leads on.
    ['查看作者主页', 'consume/user-profile'],
    ['查看原著故事', 'consume/novel-detail'],
  ],
  [
    'consume/user-profile?userId=6f1d2c3e-8a41-4b7c-9d20-5e1f0a7b3c01',
    ['查看关注列表', 'social/relationship-center'],
    ['雨停之前别回头', 'consume/novel-detail'],
  ],
  ['me/mine-home', ['订单', 'me/my-orders'], ['资产库', 'me/my-assets']],
  ['me/settings', ['账号与安全', 'me/account-security'], ['隐私设置', 'me/privacy-settings']],
  ['me/account-security', ['更换手机号', 'me/change-phone-verify'], ['密码', 'me/reset-password']],
  ['me/privacy-settings', ['黑名单', 'me/privacy-blacklist'], ['我的采访授权', 'me/privacy-my-interviews']],
  ['me/settings-about', ['用户协议', 'me/user-agreement'], ['隐私政策简明版', 'me/settings-privacy-brief']],
  ['me/points-center', ['激励任务', 'me/points-tasks'], ['查看购买积分详情', 'me/points-success']],
  ['me/help-feedback', ['我的反馈', 'me/support-tickets'], ['如何修改昵称和头像', 'me/help-faq-detail']],
  ['social/messages', ['打开我的朋友', 'social/add-friend'], ['与顾云舒聊天', 'social/chat-thread']],
]
/**
 * The ten pairs run in groups of 4, 4 and 2, and a group starts only when the one before has
 * finished.
 */
const AT_ONCE = 4
/** The code of a page comes after the second tap. */
const SCRIPT_MS = 300

/** Runs in the page. Gives the controls with these words, once they are there. */
function findControls(names: string[]): HTMLElement[] | undefined {
  // Several pages can be in the document at once; the last one that is not inert is taken for the
  // one in use.
  const page = [...document.querySelectorAll('[data-route]:not([inert])')].at(-1)
  const all = [...(page?.querySelectorAll<HTMLElement>('button, a[href], [role=button], [role=link]') ?? [])]
  const found = names.map((name) => all.find((one) => `${one.ariaLabel ?? ''} ${one.innerText}`.includes(name)))
  // One missing control makes the whole result undefined, which keeps waitForFunction trying until
  // all are there.
  return found.every((one) => one !== undefined) ? found : undefined
}

/** Runs in the page. A finger hits what lies at the place of a control by then. */
async function tapQuickly(controls: HTMLElement[] = []): Promise<void> {
  // Without animation, so that the places measured next do not move any more.
  controls.at(-1)?.scrollIntoView({ block: 'center', behavior: 'instant' })
  for (const control of controls) {
    const { x, y, width, height } = control.getBoundingClientRect()
    const [clientX, clientY] = [x + width / 2, y + height / 2]
    // The hit may be an icon or a text inside the control, hence contains. Outside the window it
    // is null, which contains answers with false, so that case throws as well.
    const hit = document.elementFromPoint(clientX, clientY)
    if (!control.contains(hit)) throw new Error(`Something lies over ${control.innerText}`)
    const press = { clientX, clientY, bubbles: true, cancelable: true, detail: 1 }
    hit?.dispatchEvent(new PointerEvent('pointerdown', press))
    hit?.dispatchEvent(new MouseEvent('click', press))
    // Far shorter than the 300 ms by which scripts are delayed, so the second tap comes before the
    // code of the first page can have arrived.
    await new Promise((resolve) => setTimeout(resolve, 60))
  }
}

async function tapTwo([path, first, second]: (typeof PAIRS)[number]): Promise<void> {
  const { page } = await openApp({ as: 'linwan', path: `/pages/${path}` })
  /** The page is there, with all that it has to show. */
  async function see(route: string): Promise<void> {
    await page.waitForURL((url) => url.hash.split('?')[0] === `#/pages/${route}`)
    // An address alone does not show that a page was drawn; the faults found in it must have come
    // down to none.
    await expect.poll(() => page.evaluate(findFaults), { timeout: 30_000, message: route }).toEqual([])
  }
  const start = path.split('?')[0] ?? ''
  const names = [first[0], second[0]]
  await page.waitForFunction(findControls, names)
  await see(start)
  // Set up only now, so that the start page loads at full speed and just the pages behind the taps
  // are slow.
  await page.route('**/*.js', async (script) => {
    await pause(SCRIPT_MS)
    await script.continue()
  })
  // Elements cannot be sent out of the browser as data. The handle leaves them there and passes
  // them on to tapQuickly.
  await (await page.evaluateHandle(findControls, names)).evaluate(tapQuickly)
  await see(second[1])
  // Both taps must have left an entry in the history. From me/settings the way leads to
  // me/privacy-settings, then back to me/account-security and to me/settings, and each of them
  // must be complete.
  for (const route of [first[1], start]) {
    await page.evaluate(() => history.back())
    await see(route)
  }
  await page.close()
}

it('leads whoever taps twice in quick succession to the second page, and back past none that is empty', async () => {
  for (let next = 0; next < PAIRS.length; next += AT_ONCE)
    await Promise.all(PAIRS.slice(next, next + AT_ONCE).map(tapTwo))
}, 600_000)

/** The page gets the focus from the script that also minds the taps, which comes after the first picture. */
const untilTapsAreMinded = (page: Page) => page.waitForFunction(() => document.activeElement !== document.body)

async function openDevices() {
  const { page } = await openApp({ as: 'linwan', path: '/pages/me/device-sessions' })
  const buttons = page.getByRole('button', { name: '撤销此设备' })
  await untilTapsAreMinded(page)
  // Measured once and used for all taps: when a row goes, the next one moves up to this same
  // place.
  const place = await middleOf(buttons.first())
  // The button of a device that is being signed out says something else, and still lies there.
  const rows = page.getByRole('listitem')
  const count = await rows.count()
  // The number counts from the opening, not from the last check: after two devices it is 2.
  const expectSignedOut = (devices: number) => expect.poll(() => rows.count()).toBe(count - devices)
  return { page, place, expectSignedOut, finger: await createFinger(page) }
}

async function middleOf(control: Locator): Promise<{ x: number; y: number }> {
  const box = await control.boundingBox()
  if (!box) throw new Error('It is out of sight')
  return { x: box.x + box.width / 2, y: box.y + box.height / 2 }
}

it('signs out one device with two quick taps, though the next one has come to the same place', async () => {
  const { page, place, expectSignedOut, finger } = await openDevices()
  const asked: string[] = []
  page.on('request', (request) => request.method() === 'DELETE' && asked.push(request.url()))
  const atMs = Date.now()
  await finger.tap(place, atMs)
  await expectSignedOut(1)
  // The time handed over is 250 ms after the first tap, however long the signing out took. So the
  // tap meets the next device's button and still has to count as part of a double tap.
  await finger.tap(place, atMs + 250)
  // A round trip to the page gives it a chance to act on the tap before the requests are counted.
  await page.evaluate(() => undefined)
  expect(asked).toHaveLength(1)
  // A full second after the first tap this is a new one, and it must work.
  await finger.tap(place, atMs + 1000)
  await expectSignedOut(2)
})

it('takes a long press on a button for a tap, and leaves a text field its menu', async () => {
  const { page, place, expectSignedOut, finger } = await openDevices()
  // The answer of rest tells the two cases apart: false on a button, where the press acts as a
  // tap, and true on a text field, which keeps its menu.
  expect(await finger.rest(place)).toBe(false)
  await expectSignedOut(1)
  await page.evaluate(() => void (location.hash = '/pages/me/help-feedback'))
  expect(await finger.rest(await middleOf(page.getByRole('textbox').last()))).toBe(true)
})

it('takes a finger that rests on a ticket and then turns to the next one for no tap', async () => {
  const { page } = await openApp({ as: 'linwan', path: '/pages/launch/conference' })
  const ticket = page.locator('.ticket--current')
  const { x, y } = await middleOf(ticket)
  await untilTapsAreMinded(page)
  const title = await ticket.getAttribute('aria-label')
  // The finger starts 40 px right of the middle and moves 90 px to the left after resting. Another
  // label on the current ticket shows that it was turned and not opened.
  await (await createFinger(page)).rest({ x: x + 40, y }, -90)
  await expect.poll(() => ticket.getAttribute('aria-label')).not.toBe(title)
})

const SMALL = { size: { width: 360, height: 640 }, pose: { keyboard: 'touch' } }

it('sends what somebody has written when they press long above the open keyboard', async () => {
  const { page } = await openApp({ ...SMALL, as: 'suye', path: '/pages/consume/reviews-list?releaseId=drama-umbrella' })
  // On a slow line the keyboard is open before the script comes that minds the taps.
  const script = new Promise<Route>((resolve) => void page.route('**/between-pages*', resolve))
  // The page has loaded once already. The reload asks for the script again, and this time the
  // route above holds it until it is told to continue.
  await page.reload()
  await page.getByRole('button', { name: '写剧评' }).tap()
  await page.getByLabel('剧评内容').tap()
  await page.keyboard.type('伞下的那场戏，我看了三遍。')
  const send = page.getByRole('button', { name: '发表剧评', exact: true })
  // The keyboard lifts it.
  await expect.poll(async () => (await middleOf(send)).y).toBeLessThan(SMALL.size.height - 300)
  await (await script).continue()
  await page.waitForLoadState('networkidle')
  // A trial run checks that the button can be tapped, without tapping it, so the long press is the
  // first touch it gets.
  await send.tap({ trial: true })
  const finger = await createFinger(page)
  // The place is measured right before the press, as the keyboard has moved the button.
  await seeInPassing(page, '剧评已发布', async () => finger.rest(await middleOf(send)))
})

it('leaves a keyboard closed when somebody presses long after they have closed it', async () => {
  const { page } = await openApp({ ...SMALL, path: '/pages/auth/login?gate=1' })
  await untilTapsAreMinded(page)
  const ask = page.getByRole('button', { name: '获取验证码' })
  const place = await middleOf(ask)
  await page.getByLabel('手机号', { exact: true }).tap()
  await page.keyboard.type('13900001234')
  // The button has to leave its place and come back to it. Otherwise the press could happen before
  // the keyboard opened or while it was still closing, and would prove nothing.
  await expect.poll(() => middleOf(ask)).not.toEqual(place)
  await page.evaluate(() => window.posedPhone?.closeKeyboard?.())
  await expect.poll(() => middleOf(ask)).toEqual(place)
  await (await createFinger(page)).rest(place)
  await page.getByRole('button', { name: '同意并获取验证码' }).waitFor()
})
