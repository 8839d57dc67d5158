/*
 * Sends feedback with a screenshot and checks that the picture is drawn both in the form and in
 * the ticket.
 */
import { expect, it } from 'vitest'
import { openApp } from './support/app'

it('sends a screenshot along with what somebody tells the support, and shows it with their ticket', async () => {
  const { page } = await openApp({ as: 'xiaoman', path: '/pages/me/help-feedback?compose=1' })
  const tap = (name: string) => page.getByRole('button', { name, exact: true }).tap()
  await page.getByPlaceholder('请填写问题描述').fill('夜里看故事的时候背景太亮了')
  await page.getByPlaceholder('手机号或微信号').fill('13800010003')
  await tap('添加图片')
  const [album] = await Promise.all([page.waitForEvent('filechooser'), tap('从相册选择')])
  await album.setFiles('public/static/lumo-logo.png')
  await tap('确认上传截图')
  // `naturalWidth` stays 0 while a picture is loading or if it is broken, so an image that is
  // merely present isn't enough. The inner function lets the poll look again.
  const isDrawn = (name: string) => async () =>
    page.getByRole('img', { name }).evaluate((picture) => (picture as HTMLImageElement).naturalWidth > 0)
  await expect.poll(isDrawn('反馈截图')).toBe(true)
  await page.getByRole('button', { name: '移除截图', disabled: false }).waitFor()
  await tap('提交反馈')
  await tap('查看这条反馈')
  await expect.poll(isDrawn('提交的截图')).toBe(true)
})
