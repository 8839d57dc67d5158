/*
 * Follows a ticket from the reservation to the hall, each test with its own premiere made through
 * the service. They cover the reservation and a later start without an answer from the hub, the
 * way to a film that begins unasked, the souvenirs of the red carpet, and a friend who comes by a
 * ticket's link. Where the premiere is made behind an open page, the page is reloaded so that it
 * reads the new state.
 */
import { expect, it } from 'vitest'
import { tapAfterSheet } from './support/after-sheet'
import { openApp } from './support/app'
import { signIn } from './support/create-tab'
import { seeInPassing, untilShown } from './support/passing-words'
import { beginEvening } from './support/premiere-room'

const TAB = '/pages/launch/conference'

/**
 * Runs in the page and asks what lies at the middle of the element's lowest row of pixels. The 1
 * is needed because y + height is already outside the box. On a screen 640 high, a button at y 600
 * with a height of 48 is probed at 647; nothing is found there, and `contains(null)` is false.
 * Something that covers the button makes it false as well.
 */
function isInSight(element: Element): boolean {
  const { x, y, width, height } = element.getBoundingClientRect()
  return element.contains(document.elementFromPoint(x + width / 2, y + height - 1))
}

it('leads from a premiere to its ticket, and keeps the ticket in sight without a network', async () => {
  const app = await openApp({ as: 'xiaoman', path: TAB })
  const { page, service } = app
  await service.call('POST', '/dev/premieres', { tickets: 'none', inSeconds: 3600, dramaId: 'drama-night-train' })
  await page.reload()
  await page.getByText('还没有待开始的首映礼').waitFor()
  await page.getByRole('button', { name: /夜车开往海边/ }).tap()
  await page.getByRole('button', { name: '预约观礼' }).tap()
  await page.getByRole('button', { name: '待开始(1)' }).waitFor()
  await page.getByRole('button', { name: '等待检票' }).waitFor()

  // The fault is in place before the second start, so the hub cannot answer that one. What the new
  // page shows of the ticket has to come from what the first visit left behind.
  await service.fail({ path: '/api/v1/premiere-hub', does: 'hang' })
  await page.close()
  const { page: again } = await openApp({ sameAs: app, path: TAB })
  await again.getByRole('button', { name: '夜车开往海边', exact: true }).waitFor()
  // The ticket may be looked at in this state, but its button must not take a tap.
  expect(await again.getByRole('button', { name: '等待检票' }).isDisabled()).toBe(true)
})

it('leads from the ticket over the hall to the seat, and the film begins by itself', async () => {
  const app = await openApp({ as: 'linwan', path: TAB, size: { width: 360, height: 640 } })
  const { page } = app
  const begin = { tickets: 'issued', inSeconds: 600, pace: 0.5, dramaId: 'drama-night-train' }
  const evening = await beginEvening(app, begin)
  await page.reload()
  const checkIn = page.getByRole('button', { name: '检票入场' })
  // Nobody has to look for it, on a short phone either.
  expect(await checkIn.evaluate(isInSight)).toBe(true)
  await checkIn.tap()
  const enter = page.getByRole('button', { name: '签到进入首映礼放映厅' })
  // The tap is handed over as a function, because words that are shown only briefly could be gone
  // if it were awaited first.
  await seeInPassing(page, '检票成功，即将入场', () => enter.tap())
  await page.getByRole('button', { name: '跳过红毯，进入放映厅' }).tap()
  await page.getByRole('heading', { name: '首映礼放映厅' }).waitFor()
  // Brings the beginning from ten minutes away to five seconds. No tap comes after this, so the
  // room has to open by itself.
  await evening.change({ inSeconds: 5 })
  await page.getByText('首映礼现场').waitFor({ timeout: 60_000 })
  expect(page.url()).toContain('/pages/launch/conference-room?')
})

it('takes souvenirs of a guest on the red carpet, also while its answer is lost, and saves them', async () => {
  const { page, service } = await openApp({ as: 'linwan', path: TAB })
  await service.call('POST', '/dev/premieres', { tickets: 'issued', inSeconds: 600, dramaId: 'drama-night-train' })
  await page.reload()
  await page.getByRole('button', { name: '检票入场' }).tap()
  await page.getByRole('button', { name: '签到进入首映礼放映厅' }).tap()
  await page.getByRole('checkbox').tap()
  // The wait begins before the tap that opens the chooser; begun after it, it could miss the
  // event.
  const chooser = page.waitForEvent('filechooser')
  await page.getByRole('button', { name: '从相册选择' }).tap()
  await (await chooser).setFiles('service/films/stills/lake-cover-2.jpg')
  // Only one POST loses its answer. The job may exist on the server by then, and the app has to
  // find its way to the finished pictures without help from the test.
  await service.fail({ path: '/api/v1/premiere/red-carpet/jobs', does: 'drop-answer', method: 'POST', times: 1 })
  // The watch for the words is started first in the list, so it already runs when the carpet is
  // entered.
  await Promise.all([untilShown(page, '左侧记者', 40_000), page.getByRole('button', { name: '踏上红毯' }).tap()])
  await page.getByText('所有镜头，都在看你').waitFor({ timeout: 20_000 })

  await page.getByRole('button', { name: '查看第3张红毯照片大图' }).tap()
  await page.getByRole('button', { name: '下一张' }).tap()
  // The pictures go round: after the third comes the first.
  await page.getByText('1 / 3').waitFor()
  await page.goBack()
  await page.getByRole('button', { name: '分享大片' }).tap()
  await page.getByText('保存三张纪念照').tap()
  const allow = page.getByRole('button', { name: '继续' })
  await seeInPassing(page, '三张红毯纪念照已保存到相册', () => allow.tap())
  // Counts what has arrived in the posed phone's album, since the message alone would not prove
  // that three pictures were saved.
  expect(await page.evaluate(() => window.posedPhone?.album)).toHaveLength(3)
  await page.getByRole('button', { name: '进入放映厅', exact: true }).tap()
  await page.getByRole('heading', { name: '首映礼放映厅' }).waitFor()
})

it('lets a friend without an account in, from the link of their ticket, and to the film once they sign in', async () => {
  const app = await openApp({ build: 'web', path: '/pages/h5/premiere-live-share' })
  const { premiereId } = await beginEvening(app, { tickets: 'issued', inSeconds: 600 })
  const phone = '13900005555'
  const query = new URLSearchParams({ premiereId, phone })
  const link = (await app.service.call('GET', `/dev/premiere-ticket?${query}`)) as { page: string }

  // The friend's app has no `as`, so nobody is named as signed in; the link has to be enough up to
  // the seat.
  const friend = await openApp({ build: 'web', sameAs: app, path: link.page })
  const { page, service } = friend
  await page.getByRole('textbox', { name: '手机号' }).fill(phone)
  await page.getByRole('button', { name: '发送验证码' }).tap()
  await page.getByRole('textbox', { name: '验证码' }).waitFor()
  await page.getByRole('textbox', { name: '验证码' }).fill(await service.readSmsCode(phone))
  await tapAfterSheet(page.getByRole('button', { name: '验证并读取票券' }))
  await tapAfterSheet(page.getByRole('button', { name: '检票入场' }))
  await tapAfterSheet(page.getByRole('button', { name: '确认落座' }))
  await page.getByText('已完成入场').waitFor()
  // Reading the ticket, checking in and taking the seat must get by with one code. It is counted
  // before the sign-in, which is a matter of its own.
  expect(await service.call('GET', '/dev/sms-codes')).toHaveLength(1)

  await tapAfterSheet(page.getByRole('button', { name: '登录并进入放映厅' }))
  // The number proved for the ticket is carried over to the sign-in form, so the friend need not
  // type it again.
  expect(await page.getByLabel('手机号', { exact: true }).inputValue()).toBe(phone)
  await signIn(friend, phone)
  await page.getByRole('dialog', { name: '欢迎积分' }).getByRole('button', { name: '知道了' }).tap()
  await page.getByRole('button', { name: '签到进入首映礼放映厅' }).tap()
  await page.getByRole('heading', { name: '首映礼放映厅' }).waitFor()
})
