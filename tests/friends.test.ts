/*
 * Takes two people from strangers to friends over three pages that share one back end through
 * `sameAs`. One saves her code as a picture, the other reads it from a file and asks, and the
 * first then finds and adds the other.
 */
import { expect, it } from 'vitest'
import { openApp } from './support/app'

const ADD_FRIEND = '/pages/social/add-friend'

it('makes friends of two people, one of whom finds the code of the other in an album', async () => {
  const linwan = await openApp({ as: 'linwan', path: '/pages/social/my-qr-code' })
  await linwan.page.getByRole('button', { name: '保存' }).tap()
  await linwan.page.getByRole('button', { name: '继续' }).tap()
  await linwan.page.getByText('二维码已保存到相册').first().waitFor()
  // The picture leaves the page as a plain list of numbers, from which `Buffer.from` makes the
  // same bytes again for the file chooser.
  const saved = await linwan.page.evaluate(async () => {
    const picture = await fetch(window.posedPhone?.album?.[0] ?? '')
    return [...new Uint8Array(await picture.arrayBuffer())]
  })
  await linwan.page.close()

  const { page } = await openApp({ sameAs: linwan, as: 'xiaoman', path: ADD_FRIEND })
  await page.getByRole('button', { name: '扫一扫' }).tap()
  // Waiting starts before the tap that opens the chooser, or the event could be missed.
  const album = page.waitForEvent('filechooser')
  await page.getByRole('button', { name: '继续' }).tap()
  await (await album).setFiles({ name: 'code.png', mimeType: 'image/png', buffer: Buffer.from(saved) })
  await page.getByRole('heading', { name: '林晚' }).waitFor()
  await page.getByRole('button', { name: '加为好友' }).tap()
  await page.getByText('好友申请已发送，等待对方确认').waitFor()
  await page.close()

  const { page: later } = await openApp({ sameAs: linwan, as: 'linwan', path: ADD_FRIEND })
  await later.getByLabel('搜索用户名或Tavlo号').fill('小满不加糖')
  await later.getByRole('button', { name: '搜索', exact: true }).tap()
  // The other has already asked, so adding them back completes the friendship without a separate
  // consent.
  await later.getByRole('button', { name: '加朋友' }).tap()
  await later.getByText('你们已经是好友').waitFor()
  await later.getByRole('tab', { name: '朋友', exact: true }).tap()
  const friends = later.getByRole('tabpanel', { name: '朋友', exact: true })
  await friends.getByRole('button', { name: '查看小满不加糖主页' }).waitFor()
  expect(await friends.getByText('28 人').isVisible()).toBe(true)
})
